#include "core/meshing/EdgeCollapse.h"

#include "core/base/Parallel.h"
#include "core/meshing/FarthestMove.h"
#include "core/meshing/Quadric.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>

namespace {
constexpr double boundaryWeight = 0.5;
constexpr double goodQuality = 0.4;     ///< better triangles earn nothing more; 0.87 is equilateral
constexpr double towardsMiddle = 1e-3;  ///< where planes leave the place open, the edge's middle decides
constexpr double never = std::numeric_limits<double>::infinity();

struct Vertex {
    Eigen::Vector3d position;
    Quadric quadric;
    uint32_t first = 0, count = 0;  ///< its slice of the references
    uint32_t changed = 0;           ///< the collapse that moved it last
    bool border = false, gone = false;
};

struct Triangle {
    uint32_t corners[3];
    bool deleted = false;
    bool has(uint32_t v) const { return corners[0] == v || corners[1] == v || corners[2] == v; }
};

struct Candidate {
    double cost;
    uint32_t a, b;
    uint32_t time;  ///< outdated once either end changed later
    bool operator<(const Candidate& other) const {  // the cheapest on top of the heap
        return std::tie(cost, a, b) > std::tie(other.cost, other.a, other.b);
    }
};

class Collapser {
public:
    Collapser(SimpleObjMesh& mesh, size_t target, const Job& job) : farthest_(farthestMove(areaOf(mesh), target)) {
        vertices_.resize(mesh.numVertices());
        for (size_t v = 0; v < vertices_.size(); ++v)
            vertices_[v].position = Eigen::Map<const Eigen::Vector3f>(&mesh.positions[3 * v]).cast<double>();
        triangles_.reserve(mesh.numFaces());
        for (size_t i = 0; i < mesh.indices.size(); i += 3) {
            const uint32_t *c = &mesh.indices[i];
            if (c[0] != c[1] && c[1] != c[2] && c[2] != c[0]) triangles_.push_back({{c[0], c[1], c[2]}});
        }
        mesh = {};
        remaining_ = triangles_.size();
        listTriangles();
        parallelFor(vertices_.size(), [&](size_t v) { gather(uint32_t(v)); }, 1 << 12);
        collectCandidates(job);
    }

    void run(size_t target, const Job& job) {
        const size_t start = remaining_;
        while (remaining_ > target && !heap_.empty()) {
            std::pop_heap(heap_.begin(), heap_.end());
            const Candidate top = heap_.back();
            heap_.pop_back();
            const Vertex &a = vertices_[top.a], &b = vertices_[top.b];
            if (a.gone || b.gone || a.changed > top.time || b.changed > top.time) continue;
            // The triangles around may have changed since: what became worse waits for its new turn.
            Eigen::Vector3d place;
            const double cost = evaluate(top.a, top.b, place, neighbours_);
            if (cost == never) continue;
            if (cost > top.cost * 1.2) {
                push({cost, top.a, top.b, top.time});
                continue;
            }
            collapse(top.a, top.b, place);
            if (time_ % 4096 == 0 && !job.report(float(start - remaining_) / float(start - target))) return;
        }
    }

    /// Fills an empty mesh. What is left keeps its order.
    void store(SimpleObjMesh& mesh) const {
        std::vector<uint32_t> numbers(vertices_.size());
        for (const Triangle& triangle : triangles_)
            if (!triangle.deleted) for (uint32_t corner : triangle.corners) numbers[corner] = 1;
        uint32_t count = 0;
        for (size_t v = 0; v < vertices_.size(); ++v) {
            if (!numbers[v]) continue;
            numbers[v] = count++;
            for (double value : vertices_[v].position) mesh.positions.push_back(float(value));
        }
        mesh.indices.reserve(remaining_ * 3);
        for (const Triangle& triangle : triangles_)
            if (!triangle.deleted) for (uint32_t corner : triangle.corners) mesh.indices.push_back(numbers[corner]);
    }

private:
    void listTriangles() {
        for (const Triangle& triangle : triangles_)
            for (uint32_t corner : triangle.corners) ++vertices_[corner].count;
        uint32_t sum = 0;
        for (Vertex& vertex : vertices_) vertex.first = sum, sum += vertex.count, vertex.count = 0;
        references_.resize(sum);
        for (uint32_t t = 0; t < triangles_.size(); ++t)
            for (uint32_t corner : triangles_[t].corners) {
                Vertex& vertex = vertices_[corner];
                references_[vertex.first + vertex.count++] = t;
            }
    }

    template <class Visit>
    void eachTriangle(const Vertex& vertex, Visit&& visit) const {
        for (uint32_t r = vertex.first; r < vertex.first + vertex.count; ++r)
            if (!triangles_[references_[r]].deleted) visit(references_[r]);
    }

    Eigen::Vector3d doubledNormal(const Triangle& triangle) const {
        const Eigen::Vector3d& p = vertices_[triangle.corners[0]].position;
        return (vertices_[triangle.corners[1]].position - p).cross(vertices_[triangle.corners[2]].position - p);
    }

    /// Sorted, each vertex once.
    void neighbours(uint32_t v, std::vector<uint32_t>& around) const {
        around.clear();
        eachTriangle(vertices_[v], [&](uint32_t t) {
            for (uint32_t corner : triangles_[t].corners)
                if (corner != v) around.push_back(corner);
        });
        std::sort(around.begin(), around.end());
        around.erase(std::unique(around.begin(), around.end()), around.end());
    }

    /// How many triangles an edge has.
    int uses(const Vertex& vertex, uint32_t other) const {
        int count = 0;
        eachTriangle(vertex, [&](uint32_t t) { count += triangles_[t].has(other); });
        return count;
    }

    /// The planes of a vertex's triangles, weighted by area, and across each open edge one that holds the border.
    void gather(uint32_t v) {
        Vertex& vertex = vertices_[v];
        eachTriangle(vertex, [&](uint32_t t) {
            const Triangle& triangle = triangles_[t];
            const Eigen::Vector3d normal = doubledNormal(triangle);
            const double length = normal.norm();
            if (!(length > 0)) return;
            const Eigen::Vector3d unit = normal / length;
            vertex.quadric.addPlane(unit, -unit.dot(vertex.position), length / 2);
            for (uint32_t other : triangle.corners) {
                if (other == v || uses(vertex, other) != 1) continue;
                vertex.border = true;
                const Eigen::Vector3d edge = vertices_[other].position - vertex.position;
                const Eigen::Vector3d across = unit.cross(edge).normalized();
                if (across.allFinite()) vertex.quadric.addPlane(across, -across.dot(vertex.position), boundaryWeight * edge.squaredNorm());
            }
        });
    }

    void collectCandidates(const Job& job) {
        constexpr size_t block = 4096;
        std::vector<std::vector<Candidate>> found((vertices_.size() + block - 1) / block);
        parallelFor(found.size(), [&](size_t i) {
            std::vector<uint32_t> around, scratch;
            Eigen::Vector3d place;
            if (job.cancelled()) return;
            for (size_t v = i * block; v < std::min((i + 1) * block, vertices_.size()); ++v) {
                neighbours(uint32_t(v), around);
                for (uint32_t other : around)
                    if (other > v)
                        if (double cost = evaluate(uint32_t(v), other, place, scratch); cost != never)
                            found[i].push_back({cost, uint32_t(v), other, 0});
            }
        });
        for (auto& part : found) heap_.insert(heap_.end(), part.begin(), part.end());
        std::make_heap(heap_.begin(), heap_.end());
    }

    void push(const Candidate& candidate) {
        heap_.push_back(candidate);
        std::push_heap(heap_.begin(), heap_.end());
    }

    /// What the collapse of an edge costs and where its vertex goes; `never` when it would fold or pinch the surface.
    double evaluate(uint32_t ia, uint32_t ib, Eigen::Vector3d& place, std::vector<uint32_t>& around) const {
        const Vertex &a = vertices_[ia], &b = vertices_[ib];
        // Vertices next to both ends must be the tips of the triangles that vanish, or the third corner of a hole, which closes.
        // Triangles that lie on each other share their tip.
        int shared = 0, common = 0;
        around.clear();
        eachTriangle(a, [&](uint32_t t) {
            shared += triangles_[t].has(ib);
            for (uint32_t corner : triangles_[t].corners) around.push_back(corner);
        });
        if (a.border && b.border && shared != 1) return never;
        const size_t mine = around.size();
        eachTriangle(b, [&](uint32_t t) {
            for (uint32_t corner : triangles_[t].corners) {
                if (corner == ia || corner == ib || std::find(around.begin() + long(mine), around.end(), corner) != around.end()) continue;
                common += std::find(around.begin(), around.begin() + long(mine), corner) != around.begin() + long(mine);
                around.push_back(corner);
            }
        });
        if (common > shared && !(a.border && b.border && common == 2 && closesHole(a, b, ib))) return never;

        const Quadric quadric = a.quadric + b.quadric;
        const Eigen::Vector3d middle = (a.position + b.position) / 2;
        const double pull = towardsMiddle * (quadric.m[0] + quadric.m[4] + quadric.m[7]) / 3 + 1e-30;
        Quadric pulled = quadric;
        pulled.addPoint(middle, pull);
        if (!pulled.best(place)) place = middle;

        const double quality = std::min(worstAround(a, ib, place), worstAround(b, ia, place));
        if (!(quality > 0)) return never;
        const double error = std::max(quadric.error(place), 0.0) + pull * 0.1 * (a.position - b.position).squaredNorm();
        if (error > farthest_ * farthest_ * (quadric.m[0] + quadric.m[4] + quadric.m[7])) return never;
        return error / std::min(quality, goodQuality);
    }

    /// Whether open edges join both ends of an open edge to a third vertex.
    bool closesHole(const Vertex& a, const Vertex& b, uint32_t ib) const {
        bool closes = false;
        eachTriangle(a, [&](uint32_t t) {
            if (triangles_[t].has(ib)) return;
            for (uint32_t corner : triangles_[t].corners) closes |= uses(a, corner) == 1 && uses(b, corner) == 1;
        });
        return closes;
    }

    /// The quality of the worst triangle that stays around `vertex` when it moves to `place`; 0 when one turns over.
    double worstAround(const Vertex& vertex, uint32_t other, const Eigen::Vector3d& place) const {
        double worst = 1;
        eachTriangle(vertex, [&](uint32_t t) {
            const Triangle& triangle = triangles_[t];
            if (worst == 0 || triangle.has(other)) return;
            Eigen::Vector3d p[3];
            for (int k = 0; k < 3; ++k) {
                const Vertex& corner = vertices_[triangle.corners[k]];
                p[k] = &corner == &vertex ? place : corner.position;
            }
            const Eigen::Vector3d e0 = p[1] - p[0], e1 = p[2] - p[0], e2 = p[2] - p[1], normal = e0.cross(e1);
            const Eigen::Vector3d before = doubledNormal(triangle);
            if (normal.dot(before) < 0.2 * normal.norm() * before.norm()) {
                worst = 0;
                return;
            }
            const double longest = std::max({e0.squaredNorm(), e1.squaredNorm(), e2.squaredNorm()});
            worst = std::min(worst, longest > 0 ? normal.norm() / longest : 0);
        });
        return worst;
    }

    void collapse(uint32_t kept, uint32_t removed, const Eigen::Vector3d& place) {
        Vertex &a = vertices_[kept], &b = vertices_[removed];
        const uint32_t appended = uint32_t(references_.size());
        auto handOver = [&](uint32_t first, uint32_t count) {
            for (uint32_t r = first; r < first + count; ++r) {
                const uint32_t t = references_[r];
                Triangle& triangle = triangles_[t];
                if (triangle.deleted) continue;
                if (triangle.has(kept) && triangle.has(removed)) {
                    triangle.deleted = true;
                    --remaining_;
                    continue;
                }
                std::replace(std::begin(triangle.corners), std::end(triangle.corners), removed, kept);
                references_.push_back(t);
            }
        };
        // Those that vanish belong to both, so they are gone before the others change their corner.
        handOver(a.first, a.count);
        handOver(b.first, b.count);
        a.first = appended, a.count = uint32_t(references_.size()) - appended;
        a.position = place;
        a.quadric = a.quadric + b.quadric;
        a.border |= b.border;
        a.changed = ++time_;
        b.gone = true, b.count = 0;

        neighbours(kept, changedAround_);
        checkBorder(kept);
        for (uint32_t other : changedAround_) checkBorder(other);
        Eigen::Vector3d next;
        for (uint32_t other : changedAround_)
            if (double cost = evaluate(kept, other, next, neighbours_); cost != never)
                push({cost, std::min(kept, other), std::max(kept, other), time_});
    }

    /// Where a hole closed, a vertex may have no open edge any more.
    void checkBorder(uint32_t v) {
        Vertex& vertex = vertices_[v];
        if (!vertex.border) return;
        neighbours(v, neighbours_);
        vertex.border = std::ranges::any_of(neighbours_, [&](uint32_t other) { return uses(vertex, other) == 1; });
    }

    std::vector<Vertex> vertices_;
    std::vector<Triangle> triangles_;
    std::vector<uint32_t> references_;  ///< triangles by vertex
    std::vector<Candidate> heap_;
    std::vector<uint32_t> neighbours_, changedAround_;
    double farthest_;   ///< see `farthestMove`
    size_t remaining_ = 0;
    uint32_t time_ = 0;
};
}

void collapseEdges(SimpleObjMesh& mesh, size_t targetFaces, const Job& job) {
    Collapser collapser(mesh, targetFaces, job);
    collapser.run(targetFaces, job);
    collapser.store(mesh);
}
