#include "core/meshing/FastSimplify.h"

#include "core/base/Parallel.h"
#include "core/meshing/Chunks.h"
#include "core/meshing/FarthestMove.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <numeric>
#include <span>
#include <utility>

using Eigen::Vector3d, Eigen::Vector3f;

namespace {
constexpr size_t facesPerPiece = 32'768;   // they fit a core's cache
constexpr int mostRounds = 4;              // each cuts elsewhere
constexpr double boundaryWeight = 0.5;
constexpr double goodQuality = 0.4;        // better triangles earn nothing more; 0.87 is equilateral
constexpr double towardsMiddle = 1e-3;     // where planes leave the place open, the edge's middle decides
constexpr double patience = 2;             // edges may cost so much more than their pass allows for the triangles' shape
constexpr uint32_t none = ~0u;
constexpr float never = std::numeric_limits<float>::infinity();

/// The sum of areas times squared distances to their planes. It counts from a place nearby, so that it loses nothing in floats.
template <class Number>
struct Planes {
    Eigen::Matrix<Number, 3, 1> diagonal = {0, 0, 0}, mixed = {0, 0, 0}, linear = {0, 0, 0};   ///< mixed: yz, xz, xy
    Number constant = 0;

    template <class Other> Planes<Other> as() const { return {diagonal.template cast<Other>(), mixed.template cast<Other>(), linear.template cast<Other>(), Other(constant)}; }
    void add(const Eigen::Matrix<Number, 3, 1>& n, Number weight) {   // a plane through the origin
        diagonal += weight * n.cwiseProduct(n);
        mixed += weight * Eigen::Matrix<Number, 3, 1>(n.y() * n.z(), n.x() * n.z(), n.x() * n.y());
    }
    Eigen::Matrix<Number, 3, 1> times(const Eigen::Matrix<Number, 3, 1>& p) const {
        return {diagonal.x() * p.x() + mixed.z() * p.y() + mixed.y() * p.z(), mixed.z() * p.x() + diagonal.y() * p.y() + mixed.x() * p.z(),
                mixed.y() * p.x() + mixed.x() * p.y() + diagonal.z() * p.z()};
    }
    Number error(const Eigen::Matrix<Number, 3, 1>& p) const { return p.dot(times(p) + 2 * linear) + constant; }
    /// The same sum counted from `p`.
    void moveOrigin(const Eigen::Matrix<Number, 3, 1>& p) {
        const auto moved = times(p);
        constant += p.dot(moved + 2 * linear);
        linear += moved;
    }
    void operator+=(const Planes& other) { diagonal += other.diagonal, mixed += other.mixed, linear += other.linear, constant += other.constant; }
};

struct Vertex {
    Vector3f position;
    Planes<float> planes;   ///< from its position
    uint32_t first = none;  ///< of its corners
    uint32_t mark = 0;
    bool border = false, fixed = false;
    bool held = false;      ///< it has the planes that hold a border, if it lies on one
};

/// What the rounds so far know of the vertices; nothing before the first.
struct Gathered {
    std::vector<Planes<float>> planes;
    std::vector<uint8_t> neverFree;   ///< of the first vertices: 1 for those that lay at a cut in every round
};

struct Triangle {
    uint32_t vertices[3];
    uint32_t next[3];       ///< the next corner of the same vertex
    float costs[3];         ///< of the edges that begin at each corner; each edge has its cost in one of its triangles
    uint32_t touched = 0;   ///< the pass that changed it
};

/// The faces in an order in which neighbours lie close together.
std::vector<uint32_t> nearInMemory(const SimpleObjMesh& mesh, std::span<const uint32_t> faces) {
    const size_t count = faces.size();
    constexpr uint32_t bits = 5;   // cells along a side
    auto centre = [&](size_t i) {
        auto corner = [&](size_t k) { return Vector3f::Map(&mesh.positions[3 * size_t(mesh.indices[3 * size_t(faces[i]) + k])]); };
        return Vector3f(corner(0) + corner(1) + corner(2));
    };
    Eigen::AlignedBox3f box;
    for (size_t i = 0; i < count; ++i) box.extend(centre(i));
    const float scale = float((1 << bits) - 1) / std::max(box.sizes().maxCoeff(), std::numeric_limits<float>::min());
    std::vector<uint16_t> cells(count);
    std::vector<uint32_t> places(size_t(1) << 3 * bits), sorted(count);
    for (size_t i = 0; i < count; ++i) {
        const Eigen::Vector3i at = ((centre(i) - box.min()) * scale).cast<int>();
        for (uint32_t bit = 0; bit < bits; ++bit)
            for (uint32_t axis = 0; axis < 3; ++axis) cells[i] = uint16_t(cells[i] | (uint32_t(at[axis]) >> bit & 1) << (3 * bit + axis));
        ++places[cells[i]];
    }
    std::exclusive_scan(places.begin(), places.end(), places.begin(), 0u);
    for (size_t i = 0; i < count; ++i) sorted[places[cells[i]]++] = faces[i];
    return sorted;
}

/// One piece of a surface, from which edges collapse. Corners have numbers: four times the triangle's, and 0 to 2.
class Piece {
public:
    Piece() = default;
    /// Of some faces of a mesh. Vertices that are `shared` with other pieces stay where they are.
    Piece(const ObjText& content, std::span<const uint32_t> faces, const std::vector<uint8_t>& shared, const Gathered& gathered,
          bool keepBorder, double farthest) : farthest_(farthest) {
        const auto& [planes, neverFree] = gathered;
        const SimpleObjMesh& mesh = content.mesh;
        const size_t count = faces.size();
        triangles_.reserve(count);
        vertices_.reserve(shared.empty() ? mesh.numVertices() : count / 2 + 1024);
        std::vector<std::pair<uint32_t, uint32_t>> table(std::bit_ceil(std::min(3 * count, 2 * mesh.numVertices()) + 2), {none, 0});
        auto numberOf = [&](uint32_t vertex) {
            size_t slot = (vertex * 0x9E3779B1u) >> (std::countl_zero(uint32_t(table.size())) + 1);
            while (table[slot].first != none && table[slot].first != vertex) slot = (slot + 1) & (table.size() - 1);
            if (table[slot].first == none) {
                table[slot] = {vertex, uint32_t(vertices_.size())};
                Vertex& added = vertices_.emplace_back();
                added.position = Vector3f::Map(&mesh.positions[3 * size_t(vertex)]);
                if (!planes.empty()) added.planes = planes[vertex], added.held = vertex >= neverFree.size() || !neverFree[vertex];
                if (!shared.empty() && shared[vertex]) added.fixed = true, cuts_.push_back({uint32_t(vertices_.size() - 1), vertex});
            }
            return table[slot].second;
        };
        for (uint32_t face : nearInMemory(mesh, faces)) {
            const uint32_t* corner = &mesh.indices[3 * size_t(face)];
            if (corner[0] == corner[1] || corner[1] == corner[2] || corner[2] == corner[0]) continue;
            triangles_.push_back({{numberOf(corner[0]), numberOf(corner[1]), numberOf(corner[2])}, {}, {}});
            if (!content.faceMaterials.empty()) materials_.push_back(content.faceMaterials[face]);
        }
        remaining_ = triangles_.size();
        for (const Triangle& triangle : triangles_)
            atCuts_ += std::ranges::any_of(triangle.vertices, [&](uint32_t v) { return vertices_[v].fixed; });
        for (uint32_t t = uint32_t(remaining_); t-- > 0;)
            for (uint32_t k = 0; k < 3; ++k) triangles_[t].next[k] = std::exchange(vertices_[triangles_[t].vertices[k]].first, 4 * t + k);
        for (size_t t = 0; t < remaining_ && planes.empty(); ++t) {
            const Triangle& triangle = triangles_[t];
            const Vector3d normal = doubledNormal(triangle);
            const double length = normal.norm();
            if (length > 0) for (uint32_t v : triangle.vertices) vertices_[v].planes.add((normal / length).cast<float>(), float(length / 2));
        }
        for (uint32_t v = 0; v < vertices_.size(); ++v) findBorder(v);
        if (keepBorder) for (Vertex& vertex : vertices_) vertex.fixed |= vertex.border;
        leasts_.resize(remaining_);
        priceAll();
    }

    size_t remaining() const { return remaining_; }
    /// The triangles that it began with at shared vertices. It may be that none of them can go.
    size_t atCuts() const { return atCuts_; }

    void priceAll() {
        for (uint32_t t = 0; t < triangles_.size(); ++t) {
            if (isGone(t)) continue;
            for (uint32_t k = 0; k < 3; ++k) price(4 * t + k);
            setLeast(t);
        }
    }

    /// Triangles by their cheapest edge, in steps of an eighth.
    static constexpr int stepBits = 20;
    using Histogram = std::array<uint32_t, 2048>;
    static constexpr size_t stepOf(float cost) { return std::bit_cast<uint32_t>(cost) >> stepBits; }
    void count(Histogram& costs) const {
        costs.fill(0);
        for (float least : leasts_) ++costs[stepOf(least)];
    }

    /// Collapses edges that cost less than `most`, until so many triangles are gone.
    void pass(uint32_t number, float most, size_t wanted) {
        const size_t until = remaining_ - std::min(wanted, remaining_);
        for (uint32_t t = 0; t < triangles_.size() && remaining_ > until; ++t) {
            if (!(leasts_[t] < most) || triangles_[t].touched == number) continue;
            const float* costs = triangles_[t].costs;
            const uint32_t edge = uint32_t(std::min_element(costs, costs + 3) - costs);
            collapse(4 * t + edge, number, most);
        }
    }

    /// Marks the vertices that are left, and counts those that no other piece has.
    size_t countVertices() {
        for (Vertex& vertex : vertices_) vertex.mark = none;
        for (uint32_t t = 0; t < triangles_.size(); ++t)
            if (!isGone(t)) for (uint32_t v : triangles_[t].vertices) vertices_[v].mark = 0;
        size_t count = size_t(std::count_if(vertices_.begin(), vertices_.end(), [](auto& vertex) { return vertex.mark == 0; }));
        eachCut([&](Vertex&, uint32_t) { --count; });
        return count;
    }

    /// Visits the marked vertices that other pieces have too, with their numbers in the mesh that was cut.
    template <class Visit>
    void eachCut(Visit&& visit) {
        for (const auto& [mine, whole] : cuts_) if (vertices_[mine].mark != none) visit(vertices_[mine], whole);
    }

    /// Writes its own vertices from the number `vertex` on, then its faces. Those at cuts have their numbers as marks.
    void store(ObjText& content, std::vector<Planes<float>>& planes, uint32_t vertex, size_t face) {
        std::vector<uint8_t> atCut(vertices_.size());
        for (const auto& cut : cuts_) atCut[cut.first] = 1;
        for (size_t v = 0; v < vertices_.size(); ++v) {
            if (vertices_[v].mark == none || atCut[v]) continue;
            Vector3f::Map(&content.mesh.positions[3 * size_t(vertex)]) = vertices_[v].position;
            planes[vertex] = vertices_[v].planes;
            vertices_[v].mark = vertex++;
        }
        for (uint32_t t = 0; t < triangles_.size(); ++t) {
            if (isGone(t)) continue;
            for (size_t k = 0; k < 3; ++k) content.mesh.indices[3 * face + k] = vertices_[triangles_[t].vertices[k]].mark;
            if (!materials_.empty()) content.faceMaterials[face] = materials_[t];
            ++face;
        }
    }

private:
    static uint32_t following(uint32_t corner) { return corner % 4 == 2 ? corner - 2 : corner + 1; }
    uint32_t& vertexAt(uint32_t corner) { return triangles_[corner / 4].vertices[corner % 4]; }
    uint32_t vertexAt(uint32_t corner) const { return triangles_[corner / 4].vertices[corner % 4]; }
    uint32_t& next(uint32_t corner) { return triangles_[corner / 4].next[corner % 4]; }
    bool isGone(uint32_t t) const { return triangles_[t].vertices[0] == none; }
    void setLeast(uint32_t t) { leasts_[t] = std::min({triangles_[t].costs[0], triangles_[t].costs[1], triangles_[t].costs[2]}); }

    Vector3d doubledNormal(const Triangle& triangle) const {
        const Vector3f& p = vertices_[triangle.vertices[0]].position;
        return (vertices_[triangle.vertices[1]].position - p).cast<double>().cross((vertices_[triangle.vertices[2]].position - p).cast<double>());
    }

    template <class Visit>
    void eachCorner(uint32_t v, Visit&& visit) {
        for (uint32_t c = vertices_[v].first; c != none; c = next(c)) if (!isGone(c / 4)) visit(c);
    }

    /// An open edge has one triangle, so its other end is met once only. A plane across holds it.
    void findBorder(uint32_t v) {
        const uint32_t mark = ++marks_;
        vertices_[v].border = false;
        auto toggle = [&](uint32_t other) { vertices_[other].mark = vertices_[other].mark == mark ? 0 : mark; };
        eachCorner(v, [&](uint32_t c) { toggle(vertexAt(following(c))), toggle(vertexAt(following(following(c)))); });
        eachCorner(v, [&](uint32_t c) {
            for (uint32_t other : {vertexAt(following(c)), vertexAt(following(following(c)))}) {
                if (vertices_[other].mark != mark) continue;
                Vertex& vertex = vertices_[v];
                vertex.border = true;
                if (vertex.held || vertex.fixed) continue;   // a cut looks like a border: a later round tells them apart
                const Vector3d edge = (vertices_[other].position - vertex.position).cast<double>(), across = doubledNormal(triangles_[c / 4]).cross(edge).normalized();
                if (across.allFinite()) vertex.planes.add(across.cast<float>(), float(boundaryWeight * edge.squaredNorm()));
            }
        });
        vertices_[v].held = true;
    }

    struct Fit {
        Vector3d place;          ///< from the first vertex
        Planes<double> planes;   ///< the same
        double error;
    };
    /// Where the vertex lies that replaces both, and what that costs.
    Fit fit(const Vertex& a, const Vertex& b) const {
        Fit result{{}, b.planes.as<double>(), 0};
        const Vector3d way = (b.position - a.position).cast<double>();
        result.planes.moveOrigin(-way);
        result.planes += a.planes.as<double>();
        const double pull = towardsMiddle * result.planes.diagonal.sum() / 3;
        if (a.border != b.border) {
            result.place = a.border ? Vector3d(0, 0, 0) : way;
        } else {
            const auto& planes = result.planes;
            const Vector3d d = planes.diagonal.array() + pull, &m = planes.mixed, right = pull / 2 * way - planes.linear;
            const double xx = d.y() * d.z() - m.x() * m.x(), xy = m.x() * m.y() - m.z() * d.z(), xz = m.z() * m.x() - m.y() * d.y();
            const double yy = d.x() * d.z() - m.y() * m.y(), yz = m.y() * m.z() - d.x() * m.x(), zz = d.x() * d.y() - m.z() * m.z();
            const double determinant = d.x() * xx + m.z() * xy + m.y() * xz;
            result.place = Vector3d(xx * right.x() + xy * right.y() + xz * right.z(), xy * right.x() + yy * right.y() + yz * right.z(),
                                    xz * right.x() + yz * right.y() + zz * right.z()) / determinant;
            if (!result.place.allFinite()) result.place = way / 2;
        }
        result.error = std::max(result.planes.error(result.place), 0.0) + pull * 0.1 * way.squaredNorm();
        if (result.error > farthest_ * farthest_ * result.planes.diagonal.sum()) result.error = never;
        return result;
    }

    void price(uint32_t corner) {
        const uint32_t from = vertexAt(corner), to = vertexAt(following(corner));
        const Vertex &a = vertices_[from], &b = vertices_[to];
        float& cost = triangles_[corner / 4].costs[corner % 4];
        cost = a.fixed || b.fixed || (from > to && !(a.border && b.border)) ? never : float(fit(a, b).error);
    }

    /// A triangle as one of its vertices sees it.
    struct Wedge {
        uint32_t corner, second, third;   ///< the other two are vertices
    };
    void gather(uint32_t v, std::vector<Wedge>& wedges) {
        wedges.clear();
        eachCorner(v, [&](uint32_t c) {
            const uint32_t* corners = triangles_[c / 4].vertices;
            wedges.push_back({c, corners[following(c) % 4], corners[following(following(c)) % 4]});
        });
    }

    /// The quality of the worst triangle that stays around a vertex when it moves; 0 when one turns over.
    double worstAround(const std::vector<Wedge>& wedges, const Vector3f& from, uint32_t other, const Vector3f& place) const {
        float worst = 1;
        for (const Wedge& wedge : wedges) {
            if (wedge.second == other || wedge.third == other) continue;
            const Vector3f &q = vertices_[wedge.second].position, &r = vertices_[wedge.third].position;
            const Vector3f e0 = q - place, e1 = r - place, e2 = r - q, normal = e0.cross(e1), before = (q - from).cross(r - from);
            const float square = normal.squaredNorm(), along = normal.dot(before);
            if (!(along >= 0 && along * along >= 0.04f * square * before.squaredNorm())) return 0;
            const float longest = std::max({e0.squaredNorm(), e1.squaredNorm(), e2.squaredNorm()});
            worst = std::min(worst, square / (longest * longest));
        }
        return std::sqrt(double(worst));
    }

    /// Whether no vertex but the tips of the triangles that vanish lies next to both ends; else the surface would be pinched.
    /// A hole's third corner may, too: the hole closes.
    bool staysSurface(uint32_t kept, uint32_t removed) {
        const uint32_t mark = ++marks_;
        int vanishing = 0, tips = 0, common = 0;
        for (const Wedge& wedge : around_[0])   // faces that lie on each other share their tip
            if (wedge.second == removed || wedge.third == removed) {
                uint32_t& tip = vertices_[wedge.second == removed ? wedge.third : wedge.second].mark;
                ++vanishing, tips += tip != mark, tip = mark;
            }
        for (const Wedge& wedge : around_[0])
            for (uint32_t v : {wedge.second, wedge.third}) vertices_[v].mark = mark;
        for (const Wedge& wedge : around_[1])
            for (uint32_t v : {wedge.second, wedge.third})
                if (v != kept && vertices_[v].mark == mark) vertices_[v].mark = 0, ++common;
        if (!(vertices_[kept].border && vertices_[removed].border)) return common == tips;
        return vanishing == 1 && common == tips + (thirdOfHole(removed) != none);
    }

    /// The vertex that open edges join to both ends of an open edge, if there is one.
    uint32_t thirdOfHole(uint32_t removed) const {
        auto isOpen = [&](size_t side, uint32_t v) {
            return std::ranges::count_if(around_[side], [&](const Wedge& wedge) { return wedge.second == v || wedge.third == v; }) == 1;
        };
        for (const Wedge& wedge : around_[0]) {
            if (wedge.second == removed || wedge.third == removed) continue;
            for (uint32_t v : {wedge.second, wedge.third}) if (isOpen(0, v) && isOpen(1, v)) return v;
        }
        return none;
    }

    void collapse(uint32_t corner, uint32_t pass, float most) {
        const uint32_t kept = vertexAt(corner), removed = vertexAt(following(corner));
        Vertex& a = vertices_[kept];
        const Vertex& b = vertices_[removed];
        gather(kept, around_[0]), gather(removed, around_[1]);
        Fit found = fit(a, b);
        const Vector3f place = a.position + found.place.cast<float>();
        const double quality = staysSurface(kept, removed) ? std::min(worstAround(around_[0], a.position, removed, place), worstAround(around_[1], b.position, kept, place)) : 0;
        const float cost = quality > 0 ? float(found.error / std::min(quality, goodQuality)) : never;
        if (!(cost * float(goodQuality / patience) < most)) {   // its turn comes later
            triangles_[corner / 4].costs[corner % 4] = cost;
            setLeast(corner / 4);
            return;
        }
        const uint32_t third = a.border && b.border ? thirdOfHole(removed) : none;
        found.planes.moveOrigin((place - a.position).cast<double>());
        a.planes = found.planes.as<float>();
        a.position = place;
        a.border |= b.border;
        a.first = none;
        for (size_t side : {0, 1})
            for (const Wedge& wedge : around_[side]) {
                const uint32_t t = wedge.corner / 4, other = side ? kept : removed;
                if (wedge.second == other || wedge.third == other) {
                    remaining_ -= !isGone(t);
                    triangles_[t].vertices[0] = none, leasts_[t] = never;
                    continue;
                }
                vertexAt(wedge.corner) = kept;
                next(wedge.corner) = std::exchange(a.first, wedge.corner);
                triangles_[t].touched = pass;
            }
        if (third != none) findBorder(kept), findBorder(third);
        eachCorner(kept, [&](uint32_t c) { price(c), price(following(following(c))), setLeast(c / 4); });
    }

    std::vector<Vertex> vertices_;
    std::vector<Triangle> triangles_;
    std::vector<float> leasts_;       ///< the cheapest edge of each triangle
    std::vector<int32_t> materials_;  ///< of the triangles; empty when they have none
    std::vector<Wedge> around_[2];
    std::vector<std::pair<uint32_t, uint32_t>> cuts_;   ///< vertices that other pieces have too: their numbers here and there
    size_t remaining_ = 0, atCuts_ = 0;
    double farthest_ = 0;   ///< see `farthestMove`
    uint32_t marks_ = 0;
};

/// Collapses edges of all pieces in a common order of cost, until at most `target` triangles remain or none can go any more.
void reduce(std::vector<Piece>& pieces, size_t target, const Job& job) {
    auto left = [&] { return std::accumulate(pieces.begin(), pieces.end(), size_t(0), [](size_t sum, const Piece& piece) { return sum + piece.remaining(); }); };
    const size_t start = left();
    std::vector<Piece::Histogram> costs(pieces.size());
    constexpr size_t allSteps = Piece::stepOf(never);
    double more = 1;
    bool justPriced = true;
    for (uint32_t pass = 1;; ++pass) {
        const size_t remaining = left();
        if (remaining <= target || !job.report(float(start - remaining) / float(start - target))) return;
        // As many triangles as there are too many may lose their cheapest edge. Few of them do, since each collapse changes its
        // neighbours, so the next passes see fresh costs. The last few go at once.
        const size_t gap = remaining - target;
        const double wanted = more * std::min(double(gap < remaining / 50 ? 4 * gap : gap), 0.8 * double(remaining));
        parallelFor(pieces.size(), [&](size_t i) { pieces[i].count(costs[i]); });
        size_t below = 0, step = 0;
        for (; step < allSteps && double(below) < wanted; ++step)
            for (const auto& counts : costs) below += counts[step];
        const float most = std::bit_cast<float>(uint32_t(step) << Piece::stepBits);
        parallelFor(pieces.size(), [&](size_t i) {
            const size_t mine = std::accumulate(costs[i].begin(), costs[i].begin() + long(step), size_t(0));
            if (mine) pieces[i].pass(pass, most, (gap * mine + below - 1) / below);
        });
        const size_t gone = remaining - left();
        more = double(gone) < wanted / 20 ? 2 * more : 1;
        justPriced &= !gone;
        if (gone || step < allSteps) continue;
        if (std::exchange(justPriced, true)) return;
        parallelFor(pieces.size(), [&](size_t i) { pieces[i].priceAll(); });   // what was refused may go by now
    }
}

/// Puts the pieces into one mesh again, with the planes that each of its vertices has gathered.
void join(std::vector<Piece>& pieces, ObjText& content, Gathered& gathered) {
    auto& [planes, neverFree] = gathered;
    std::vector<size_t> vertices(pieces.size() + 1), faces(pieces.size() + 1);
    parallelFor(pieces.size(), [&](size_t i) { vertices[i + 1] = pieces[i].countVertices(), faces[i + 1] = pieces[i].remaining(); });
    std::vector<uint32_t> cuts;   // they come first
    for (Piece& piece : pieces) piece.eachCut([&](Vertex&, uint32_t number) { cuts.push_back(number); });
    std::sort(cuts.begin(), cuts.end());
    cuts.erase(std::unique(cuts.begin(), cuts.end()), cuts.end());
    vertices[0] = cuts.size();
    std::partial_sum(vertices.begin(), vertices.end(), vertices.begin()), std::partial_sum(faces.begin(), faces.end(), faces.begin());

    const bool partial = planes.empty();   // then each piece knows only its own planes of a vertex
    std::vector<uint8_t> still(cuts.size());
    for (size_t i = 0; i < cuts.size(); ++i) still[i] = partial || (cuts[i] < neverFree.size() && neverFree[cuts[i]]);
    neverFree = std::move(still);
    planes.assign(vertices.back(), {});
    content.mesh = {};
    parallelResize(content.mesh.positions, 3 * vertices.back());
    parallelResize(content.mesh.indices, 3 * faces.back());
    if (!content.faceMaterials.empty()) content.faceMaterials.assign(faces.back(), -1);
    for (Piece& piece : pieces)
        piece.eachCut([&](Vertex& vertex, uint32_t number) {
            vertex.mark = uint32_t(std::lower_bound(cuts.begin(), cuts.end(), number) - cuts.begin());
            Vector3f::Map(&content.mesh.positions[3 * size_t(vertex.mark)]) = vertex.position;
            if (partial) planes[vertex.mark] += vertex.planes;
            else planes[vertex.mark] = vertex.planes;
        });
    parallelFor(pieces.size(), [&](size_t i) {
        pieces[i].store(content, planes, uint32_t(vertices[i]), faces[i]);
        pieces[i] = {};
    });
}
}

void simplify_mesh(ObjText& content, size_t targetFaces, const FastSimplifyOptions& options, const Job& job) {
    Gathered gathered;
    const double farthest = farthestMove(areaOf(content.mesh), targetFaces);
    for (int round = 0; round < mostRounds; ++round) {
        // No cut may hold anything back in the last round.
        MeshParts parts = partsOf(content.mesh, round == mostRounds - 1 ? content.mesh.numFaces() : facesPerPiece, round % 2);
        std::vector<Piece> pieces(parts.ends.size());
        parallelFor(pieces.size(), [&](size_t i) {
            const size_t begin = i ? parts.ends[i - 1] : 0;
            const auto faces = std::span(parts.faces).subspan(begin, parts.ends[i] - begin);
            pieces[i] = Piece(content, faces, parts.shared, gathered, options.keepBorder, farthest);
        });
        // What the cuts hold back goes in the next round, which cuts elsewhere. The other faces must not pay for it.
        size_t atCuts = 0;
        for (const Piece& piece : pieces) atCuts += piece.atCuts();
        const bool last = pieces.size() == 1 || (round && atCuts < targetFaces / 3);
        parts = {}, content.mesh = {};
        reduce(pieces, last ? targetFaces : targetFaces + atCuts, round ? job.part(0.8f, 1) : job.part(0, pieces.size() == 1 ? 1 : 0.8f));
        join(pieces, content, gathered);
        if (last || job.cancelled()) return;
    }
}

void simplifyFast(SimpleObjMesh& mesh, size_t targetFaces, const Job& job) {
    ObjText content;
    content.mesh = std::move(mesh);
    simplify_mesh(content, targetFaces, {}, job);
    mesh = std::move(content.mesh);
}
