// What the crops of SimpleMesh do.
#include "core/geometry/MeshCrop.h"

#include "core/geometry/SimpleMesh.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>
#include <unordered_map>

using Eigen::Vector3d;
using Eigen::Vector3f;

void keepFaces(SimpleObjMesh& mesh, const std::vector<uint8_t>& stays) {
    constexpr uint32_t unused = ~0u;
    const bool textured = mesh.isTextured();
    const size_t before = mesh.numVertices();
    std::vector<uint32_t> numbers(before, unused);
    size_t kept = 0;
    for (size_t face = 0; face < stays.size(); ++face) {
        if (!stays[face]) continue;
        for (size_t k = 0; k < 3; ++k) numbers[mesh.indices[3 * kept + k] = mesh.indices[3 * face + k]] = 0;
        ++kept;
    }
    mesh.indices.resize(3 * kept);
    uint32_t next = 0;
    for (size_t vertex = 0; vertex < before; ++vertex) {
        if (numbers[vertex] == unused) continue;
        std::copy_n(&mesh.positions[3 * vertex], 3, &mesh.positions[3 * next]);
        if (textured) std::copy_n(&mesh.texcoords[2 * vertex], 2, &mesh.texcoords[2 * next]);
        numbers[vertex] = next++;
    }
    parallelFor(mesh.indices.size(), [&](size_t i) { mesh.indices[i] = numbers[mesh.indices[i]]; }, 65536);
    mesh.positions.resize(3 * size_t(next));
    mesh.texcoords.resize(textured ? 2 * size_t(next) : 0);
    logFormat(" Keeping verts: %u   old num verts:  %zu ", next, before);
}

namespace {
Vector3f position(const SimpleObjMesh& mesh, size_t vertex) { return Vector3f::Map(&mesh.positions[3 * vertex]); }

// --- boxes ---

/// The six planes of a box. Distances are positive outside; what lies nearly on a plane lies on it.
struct Planes {
    Vector3d origin, axes[3];
    double lengths[3], tolerance;

    explicit Planes(const std::array<Vector3f, 8>& corners) : origin(corners[0].cast<double>()) {
        const size_t ends[] = {1, 4, 3};
        for (int k = 0; k < 3; ++k) {
            axes[k] = corners[ends[k]].cast<double>() - origin;
            lengths[k] = axes[k].norm();
            axes[k] /= lengths[k];
        }
        tolerance = 1e-6 * std::max({lengths[0], lengths[1], lengths[2]});
    }
    bool isBox() const {
        const double least = std::min({lengths[0], lengths[1], lengths[2]}), volume = std::abs(axes[0].cross(axes[1]).dot(axes[2]));
        return std::isfinite(tolerance) && origin.allFinite() && least > tolerance && volume > 0.01;
    }
    double distance(int plane, const Vector3d& point) const {
        const double along = (point - origin).dot(axes[plane / 2]);
        const double away = plane % 2 ? along - lengths[plane / 2] : -along;
        return std::abs(away) < tolerance ? 0 : away;
    }
    /// One bit for each plane that the point lies beyond.
    uint8_t beyond(const Vector3d& point) const {
        uint8_t bits = 0;
        for (int plane = 0; plane < 6; ++plane) bits |= uint8_t((distance(plane, point) > 0) << plane);
        return bits;
    }
};

/// A corner of a piece. Corners of the mesh have their number, new ones get theirs when all pieces come together.
struct Corner {
    Vector3d point;
    Eigen::Vector2d texcoord;
    uint32_t vertex;
    int edge;        ///< what the edge to the next corner runs along: a plane, or ~k for the face's own side k

    bool operator==(const Corner& other) const { return point == other.point && texcoord == other.texcoord; }
};
constexpr uint32_t fresh = ~0u;
using Piece = std::vector<Corner>;
using Triangles = std::vector<std::array<Corner, 3>>;

bool precedes(const Corner& a, const Corner& b) {
    return std::lexicographical_compare(a.point.begin(), a.point.end(), b.point.begin(), b.point.end());
}

/// The faces on both sides of an edge get the same point, to the last bit: it is computed from the same end.
Corner crossing(const Corner& from, double fromDistance, const Corner& to, double toDistance, int edge) {
    const bool swapped = precedes(to, from);
    const Corner &a = swapped ? to : from, &b = swapped ? from : to;
    const double atA = swapped ? toDistance : fromDistance, atB = swapped ? fromDistance : toDistance, t = atA / (atA - atB);
    return {a.point + t * (b.point - a.point), a.texcoord + t * (b.texcoord - a.texcoord), fresh, edge};
}

/// The part of a face that lies in the box: the planes cut in turn. Empty when there is none.
Piece insideBox(const Piece& face, const Planes& planes) {
    Piece piece = face, next;
    std::vector<double> distances;
    for (int plane = 0; plane < 6 && piece.size() > 2; ++plane) {
        distances.clear();
        for (const Corner& corner : piece) distances.push_back(planes.distance(plane, corner.point));
        next.clear();
        for (size_t i = 0; i < piece.size(); ++i) {
            const size_t after = (i + 1) % piece.size();
            const double here = distances[i], there = distances[after];
            if (here <= 0) {
                next.push_back(piece[i]);
                if (here == 0 && there > 0) next.back().edge = plane;
            }
            if (here * there < 0) next.push_back(crossing(piece[i], here, piece[after], there, here < 0 ? plane : piece[i].edge));
        }
        piece.swap(next);
    }
    if (piece.size() < 3) piece.clear();
    return piece;
}

void fill(const Piece& piece, Triangles& triangles) {
    for (size_t i = 2; i < piece.size(); ++i) triangles.push_back({piece[0], piece[i - 1], piece[i]});
}

/// Fills what remains of a face around a hole. New points lie only on those of its sides that the box cuts, where the
/// face beside it has them too. Both outlines are convex and run the same way: the walk goes round them together and
/// joins each outer corner to the inner edges that it sees.
void fillAround(const Piece& face, const Piece& hole, const Planes& planes, Triangles& triangles) {
    struct Outer {
        Corner corner;
        uint8_t beyond;   ///< the planes; 0 for the hole's own corners
    };
    std::vector<Outer> outline;
    auto inner = [&](size_t i) -> const Corner& { return hole[i % hole.size()]; };
    for (size_t side = 0; side < 3; ++side) {
        outline.push_back({face[side], planes.beyond(face[side].point)});
        for (size_t i = 0; i < hole.size(); ++i)
            if (hole[i].edge == ~int(side))
                for (const Corner& end : {hole[i], inner(i + 1)})
                    if (end.vertex == fresh) outline.push_back({end, 0});
    }
    auto outer = [&](size_t i) -> const Outer& { return outline[i % outline.size()]; };
    auto sees = [&](const Outer& from, size_t edge) { return inner(edge).edge >= 0 && (from.beyond >> inner(edge).edge & 1); };

    // Begins where both meet, else where the first corner sees no further.
    size_t o = 0, h = 0;
    bool meets = false;
    for (size_t i = 0; i < outline.size() && !meets; ++i)
        for (size_t k = 0; k < hole.size() && !meets; ++k)
            if (outline[i].corner == hole[k]) o = i, h = k, meets = true;
    for (size_t k = 0; k < hole.size() && !meets; ++k)
        if (sees(outline[0], k) && !sees(outline[0], k + 1)) h = k + 1, meets = true;

    auto add = [&](const Corner& a, const Corner& b, const Corner& c) {
        if (!(a == b) && !(b == c) && !(c == a)) triangles.push_back({a, b, c});
    };
    for (size_t outerLeft = outline.size(), innerLeft = hole.size(); outerLeft || innerLeft;) {
        if (innerLeft && (!outerLeft || sees(outer(o), h) || outer(o).corner == inner(h + 1)))
            add(outer(o).corner, inner(h + 1), inner(h)), ++h, --innerLeft;
        else
            add(outer(o).corner, outer(o + 1).corner, inner(h)), ++o, --outerLeft;
    }
}

/// Appends triangles to the mesh; new corners at the same place become one vertex.
class Joiner {
public:
    explicit Joiner(SimpleObjMesh& mesh, bool textured) : mesh_(mesh), textured_(textured) {}

    void add(const Triangles& triangles) {
        for (const auto& triangle : triangles)
            for (const Corner& corner : triangle) mesh_.indices.push_back(corner.vertex == fresh ? number(corner) : corner.vertex);
    }

private:
    using Key = std::array<float, 5>;
    struct Hash {
        size_t operator()(const Key& key) const {
            uint64_t hash = 0;
            for (float value : key) hash = (hash ^ std::bit_cast<uint32_t>(value)) * 0x9E3779B97F4A7C15u, hash ^= hash >> 32;
            return hash;
        }
    };
    uint32_t number(const Corner& corner) {
        const Vector3f p = corner.point.cast<float>();
        const Eigen::Vector2f t = corner.texcoord.cast<float>();
        const auto [known, added] = numbers_.try_emplace({p.x(), p.y(), p.z(), t.x(), t.y()}, uint32_t(mesh_.numVertices()));
        if (added) {
            mesh_.positions.insert(mesh_.positions.end(), p.begin(), p.end());
            if (textured_) mesh_.texcoords.insert(mesh_.texcoords.end(), t.begin(), t.end());
        }
        return known->second;
    }

    SimpleObjMesh& mesh_;
    bool textured_;
    std::unordered_map<Key, uint32_t, Hash> numbers_;
};

Piece pieceOf(const SimpleObjMesh& mesh, size_t face) {
    Piece piece;
    for (size_t k = 0; k < 3; ++k) {
        const uint32_t v = mesh.indices[3 * face + k];
        Eigen::Vector2d texcoord(0, 0);
        if (mesh.isTextured()) texcoord = {mesh.texcoords[2 * v], mesh.texcoords[2 * v + 1]};
        piece.push_back({position(mesh, v).cast<double>(), texcoord, v, ~int(k)});
    }
    return piece;
}

// --- planes and spheres ---

/// Cuts the surface where `distance` changes its sign, and drops what has a positive one. False, and no change, when nothing has.
template <class Distance>
bool cutAlong(SimpleObjMesh& mesh, Distance distance) {
    const bool textured = mesh.isTextured();
    if (!textured) mesh.texcoords.clear();
    std::vector<double> away(mesh.numVertices());
    parallelFor(away.size(), [&](size_t i) {
        away[i] = distance(position(mesh, i).cast<double>());
        if (std::abs(away[i]) < 1e-6) away[i] = 0;   // nearly on the cut is on it
    }, 16384);
    std::vector<uint8_t> stays(mesh.numFaces());
    std::vector<size_t> crossed;
    for (size_t face = 0; face < stays.size(); ++face) {
        const uint32_t* v = &mesh.indices[3 * face];
        const auto [least, most] = std::minmax({away[v[0]], away[v[1]], away[v[2]]});
        stays[face] = most <= 0;
        if (least < 0 && most > 0) crossed.push_back(face);
    }
    if (std::find(stays.begin(), stays.end(), 0) == stays.end()) return false;

    std::vector<Triangles> pieces(crossed.size());
    parallelFor(crossed.size(), [&](size_t i) {
        const Piece face = pieceOf(mesh, crossed[i]);
        Piece left;
        for (size_t k = 0; k < 3; ++k) {
            const Corner &here = face[k], &next = face[(k + 1) % 3];
            const double atHere = away[here.vertex], atNext = away[next.vertex];
            if (atHere <= 0) left.push_back(here);
            if (atHere * atNext >= 0) continue;
            // Halving finds the place on a sphere, too. Both faces of a side go from the same end.
            double before = 0, after = 1;
            const bool swapped = precedes(next, here);
            const Corner &a = swapped ? next : here, &b = swapped ? here : next;
            for (int step = 0; step < 40; ++step) {
                const double middle = (before + after) / 2;
                const bool beyond = distance(a.point + middle * (b.point - a.point)) > 0;
                (beyond == (away[a.vertex] > 0) ? before : after) = middle;
            }
            left.push_back({a.point + before * (b.point - a.point), a.texcoord + before * (b.texcoord - a.texcoord), fresh, 0});
        }
        fill(left, pieces[i]);
    }, 64);
    Joiner joiner(mesh, textured);
    for (const Triangles& triangles : pieces) joiner.add(triangles);
    stays.resize(mesh.numFaces(), 1);
    keepFaces(mesh, stays);
    return true;
}

/// Halves long sides near a sphere until its cut is round. Whether a side is halved depends on itself alone, so the faces
/// on both sides of it agree.
void refineNearSphere(SimpleObjMesh& mesh, const Vector3f& center, float radius) {
    const float longest = radius / 10;   // the cut then lies within a thousandth of the radius
    const bool textured = mesh.isTextured();
    auto halved = [&](uint32_t a, uint32_t b) {
        const Vector3f p = position(mesh, a), q = position(mesh, b);
        const float length = (q - p).norm();
        return length > longest && std::abs(((p + q) / 2 - center).norm() - radius) < length;   // else no face at this side is touched
    };
    std::vector<size_t> faces(mesh.numFaces());
    std::iota(faces.begin(), faces.end(), size_t(0));
    constexpr int enough = 20;   // from a kilometre to a millimetre
    for (int round = 0; round < enough && !faces.empty(); ++round) {
        std::unordered_map<uint64_t, uint32_t> middles;
        auto middle = [&](uint32_t a, uint32_t b) {
            const auto [known, added] = middles.try_emplace(uint64_t(std::min(a, b)) << 32 | std::max(a, b), uint32_t(mesh.numVertices()));
            if (added) {
                const Vector3f point = (position(mesh, a) + position(mesh, b)) / 2;
                mesh.positions.insert(mesh.positions.end(), point.begin(), point.end());
                for (size_t i = 0; textured && i < 2; ++i)
                    mesh.texcoords.push_back((mesh.texcoords[2 * a + i] + mesh.texcoords[2 * b + i]) / 2);
            }
            return known->second;
        };
        std::vector<size_t> changed;
        for (const size_t face : faces) {
            std::array<uint32_t, 3> v{mesh.indices[3 * face], mesh.indices[3 * face + 1], mesh.indices[3 * face + 2]};
            std::array<bool, 3> halves{halved(v[0], v[1]), halved(v[1], v[2]), halved(v[2], v[0])};
            const int count = halves[0] + halves[1] + halves[2];
            if (!count) continue;
            // Turned so that side 0 is halved, of two also side 1.
            while (!halves[0] || (count == 2 && !halves[1])) {
                std::rotate(v.begin(), v.begin() + 1, v.end());
                std::rotate(halves.begin(), halves.begin() + 1, halves.end());
            }
            const uint32_t ab = middle(v[0], v[1]), bc = count > 1 ? middle(v[1], v[2]) : v[2], ca = count > 2 ? middle(v[2], v[0]) : v[0];
            std::vector<std::array<uint32_t, 3>> parts{{ab, v[1], bc}};
            if (count == 1) parts.push_back({v[0], ab, v[2]});
            else parts.insert(parts.end(), {{ca, ab, bc}, {ca, bc, v[2]}});
            if (count == 3) parts.push_back({v[0], ab, ca});
            for (size_t i = 0; i < parts.size(); ++i) {
                changed.push_back(i ? mesh.numFaces() : face);
                if (i) mesh.indices.insert(mesh.indices.end(), parts[i].begin(), parts[i].end());
                else std::copy(parts[i].begin(), parts[i].end(), &mesh.indices[3 * face]);
            }
        }
        faces = std::move(changed);
    }
}
}

void SimpleMesh::deleteVertsInSphere(const Vector3f& center, float radius, bool deleteInside) {
    const Vector3d middle = center.cast<double>();
    auto beyond = [=](const Vector3d& p) { return ((p - middle).norm() - double(radius)) * (deleteInside ? -1 : 1); };
    SimpleObjMesh refined = mesh;
    if (radius > 0) refineNearSphere(refined, center, radius);
    if (cutAlong(refined, beyond)) mesh = std::move(refined);
}

void SimpleMesh::deleteVertsBelowAxisPlane(float position, int axis, bool isGreaterThan) {
    logFormat(" Delete verts pos: %.2f   axis:  %i  is greater:  %s  ", double(position), axis, isGreaterThan ? "Greater" : "Less");
    if (axis < 0 || axis > 2) return;
    cutAlong(mesh, [=](const Vector3d& p) { return (p[axis] - double(position)) * (isGreaterThan ? 1 : -1); });
}

void SimpleMesh::deleteVertsForOBB(const std::array<Vector3f, 8>& corners, bool deleteInside) {
    const Planes planes(corners);
    if (!planes.isBox()) return;
    const bool textured = mesh.isTextured();
    if (!textured) mesh.texcoords.clear();

    std::vector<uint8_t> beyond(mesh.numVertices()), stays(mesh.numFaces());
    parallelFor(beyond.size(), [&](size_t i) { beyond[i] = planes.beyond(position(mesh, i).cast<double>()); }, 16384);
    constexpr uint8_t cut = 2;
    parallelFor(stays.size(), [&](size_t face) {
        const uint32_t* v = &mesh.indices[3 * face];
        const uint8_t a = beyond[v[0]], b = beyond[v[1]], c = beyond[v[2]];
        stays[face] = (a & b & c) ? deleteInside : (a | b | c) ? cut : !deleteInside;
    }, 16384);
    std::vector<size_t> crossed;
    for (size_t face = 0; face < stays.size(); ++face) if (stays[face] == cut) crossed.push_back(face);

    std::vector<Triangles> pieces(crossed.size());
    parallelFor(crossed.size(), [&](size_t i) {
        const Piece face = pieceOf(mesh, crossed[i]);
        const Piece part = insideBox(face, planes);
        stays[crossed[i]] = part.empty() && deleteInside;
        if (part.empty()) return;
        if (deleteInside) fillAround(face, part, planes, pieces[i]);
        else fill(part, pieces[i]);
    }, 64);
    if (std::find(stays.begin(), stays.end(), 0) == stays.end()) return;   // renumbered vertices would look like a cut

    Joiner joiner(mesh, textured);
    for (const Triangles& triangles : pieces) joiner.add(triangles);
    stays.resize(mesh.numFaces(), 1);
    keepFaces(mesh, stays);
}
