#include "core/meshing/FastSimplify.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/meshing/Chunks.h"
#include "core/meshing/Quadric.h"
#include "core/meshing/StoreMesh.h"

#include <algorithm>
#include <atomic>
#include <cmath>

namespace {
constexpr int mostPasses = 200;          // far more than it takes for errors as large as the mesh
constexpr size_t facesPerPart = 150'000;
constexpr double leastShareInParts = 0.1;   // their cuts stay, so the rest is better left to the last run
constexpr int passesPerRefresh = 5;

struct Vertex {
    Eigen::Vector3d position;
    Quadric quadric;
    uint32_t first = 0, count = 0;  ///< its slice of the references
    bool border = false;
};

struct Triangle {
    uint32_t corners[3];
    float errors[3];  ///< of the edges that begin at each corner
    float least = 0;
    Eigen::Vector3f normal;  ///< as loaded; zero for a triangle without area
    int32_t material = -1;
    bool deleted = false, dirty = false;
};

struct Reference {
    uint32_t triangle, corner;
};

class Simplifier {
public:
    /// Vertices that are `fixed` stay where they are.
    Simplifier(ObjText& content, bool keepBorder, std::vector<uint8_t> fixed = {}) : fixed_(std::move(fixed)), keepBorder_(keepBorder) {
        const SimpleObjMesh& mesh = content.mesh;
        vertices_.resize(mesh.numVertices());
        parallelFor(vertices_.size(), [&](size_t v) {
            vertices_[v].position = Eigen::Map<const Eigen::Vector3f>(&mesh.positions[3 * v]).cast<double>();
        }, 1 << 14);
        triangles_.reserve(mesh.numFaces());
        for (size_t f = 0; f < mesh.numFaces(); ++f) {
            const uint32_t* corner = &mesh.indices[3 * f];
            if (corner[0] == corner[1] || corner[1] == corner[2] || corner[2] == corner[0]) continue;
            Triangle& triangle = triangles_.emplace_back();
            std::copy_n(corner, 3, triangle.corners);
            if (!content.faceMaterials.empty()) triangle.material = content.faceMaterials[f];
        }
        // The arrays are handed back at the end; meanwhile they would only take memory.
        content.mesh = {};
        content.faceMaterials = {};
    }

    void run(size_t target, double aggressiveness, const Job& job) {
        const size_t start = triangles_.size();
        remaining_ = start;
        const double unit = 1e-8 * meanSquaredEdge();
        for (int pass = 0; pass < mostPasses && remaining_ > target; ++pass) {
            float done = float(start - remaining_) / float(std::max<size_t>(start - target, 1));
            if (!job.report(done)) return;
            if (pass % passesPerRefresh == 0) refresh(pass == 0);
            for (Triangle& triangle : triangles_) triangle.dirty = false;
            const double threshold = unit * std::pow(pass + 3, aggressiveness);
            const size_t before = remaining_;
            bool waiting = false;   // triangles that are still too dear
            if (pass % passesPerRefresh == 0)
                logFormat("iteration %d - triangles %zu thresholdz %g   agg: %.0f", pass, remaining_, threshold, aggressiveness);
            for (size_t t = 0; t < triangles_.size() && remaining_ > target; ++t) {
                if (t % 65536 == 0 && job.cancelled()) return;
                const Triangle& triangle = triangles_[t];
                if (triangle.deleted || triangle.dirty) continue;
                if (triangle.least > threshold) {
                    waiting = true;
                    continue;
                }
                for (int edge = 0; edge < 3; ++edge)
                    if (triangle.errors[edge] < threshold && collapse(triangle.corners[edge], triangle.corners[(edge + 1) % 3])) break;
            }
            if (remaining_ == before && !waiting) return;
        }
    }

    size_t numFaces() const { return triangles_.size(); }

    void store(ObjText& content) const {
        storeMesh(vertices_, triangles_, content.mesh);
        if (std::none_of(triangles_.begin(), triangles_.end(), [](auto& t) { return !t.deleted && t.material >= 0; })) return;
        for (const Triangle& triangle : triangles_)
            if (!triangle.deleted) content.faceMaterials.push_back(triangle.material);
    }

private:
    void refresh(bool first) {
        if (!first) std::erase_if(triangles_, [](const Triangle& triangle) { return triangle.deleted; });
        for (Vertex& vertex : vertices_) vertex.count = 0;
        for (const Triangle& triangle : triangles_)
            for (uint32_t corner : triangle.corners) ++vertices_[corner].count;
        uint32_t sum = 0;
        for (Vertex& vertex : vertices_) vertex.first = sum, sum += vertex.count, vertex.count = 0;
        references_.resize(sum);
        for (uint32_t t = 0; t < triangles_.size(); ++t)
            for (uint32_t c = 0; c < 3; ++c) {
                Vertex& vertex = vertices_[triangles_[t].corners[c]];
                references_[vertex.first + vertex.count++] = {t, c};
            }
        if (!first) return;

        parallelFor(triangles_.size(), [&](size_t t) {
            Triangle& triangle = triangles_[t];
            const Eigen::Vector3d& p = position(triangle, 0);
            const Eigen::Vector3d normal = (position(triangle, 1) - p).cross(position(triangle, 2) - p);
            triangle.normal = normal.normalized().cast<float>();
            if (!triangle.normal.allFinite()) triangle.normal.setZero();
        }, 1 << 12);
        // Each vertex gathers its own planes, in the order of the triangles: the same sum on any number of cores.
        parallelRanges(vertices_.size(), 1 << 12, [&](size_t begin, size_t end) {
            std::vector<uint32_t> around;
            for (size_t v = begin; v < end; ++v) gather(uint32_t(v), around);
        });
        parallelFor(triangles_.size(), [&](size_t t) { price(triangles_[t]); }, 1 << 12);
    }

    /// The quadric and the border mark of one vertex.
    void gather(uint32_t v, std::vector<uint32_t>& around) {
        Vertex& vertex = vertices_[v];
        around.clear();
        for (uint32_t r = vertex.first; r < vertex.first + vertex.count; ++r) {
            const Triangle& triangle = triangles_[references_[r].triangle];
            const Eigen::Vector3d& p = position(triangle, 0);
            const Eigen::Vector3d normal = (position(triangle, 1) - p).cross(position(triangle, 2) - p);
            if (const double length = normal.norm(); length > 0) vertex.quadric.addPlane(normal / length, -normal.dot(p) / length);
            for (uint32_t corner : triangle.corners)
                if (corner != v) around.push_back(corner);
        }
        // An open edge has one triangle, so its other end is met once only.
        std::sort(around.begin(), around.end());
        for (size_t i = 0; i < around.size();) {
            size_t next = i + 1;
            while (next < around.size() && around[next] == around[i]) ++next;
            if (next == i + 1) vertex.border = true;
            i = next;
        }
    }

    double meanSquaredEdge() const {
        double sum = 0;
        for (const Triangle& triangle : triangles_)
            for (int i = 0; i < 3; ++i) sum += (position(triangle, i) - position(triangle, (i + 1) % 3)).squaredNorm();
        return sum / double(3 * std::max<size_t>(triangles_.size(), 1));
    }

    const Eigen::Vector3d& position(const Triangle& triangle, int corner) const {
        return vertices_[triangle.corners[corner]].position;
    }

    /// What the collapse of an edge costs, and where its vertex then lies.
    double cost(const Vertex& a, const Vertex& b, Eigen::Vector3d& place) const {
        const Quadric quadric = a.quadric + b.quadric;
        if (!(a.border && b.border) && quadric.best(place)) return quadric.error(place);
        double least = INFINITY;
        for (const Eigen::Vector3d& candidate : {a.position, b.position, Eigen::Vector3d((a.position + b.position) / 2)}) {
            const double error = quadric.error(candidate);
            if (error <= least) least = error, place = candidate;
        }
        return least;
    }

    void price(Triangle& triangle) const {
        Eigen::Vector3d place;
        for (int i = 0; i < 3; ++i)
            triangle.errors[i] = float(cost(vertices_[triangle.corners[i]], vertices_[triangle.corners[(i + 1) % 3]], place));
        triangle.least = std::min({triangle.errors[0], triangle.errors[1], triangle.errors[2]});
    }

    bool collapse(uint32_t kept, uint32_t removed) {
        if (!fixed_.empty() && (fixed_[kept] || fixed_[removed])) return false;
        Vertex& a = vertices_[kept];
        const Vertex& b = vertices_[removed];
        if (keepBorder_ ? a.border || b.border : a.border != b.border) return false;
        Eigen::Vector3d place;
        cost(a, b, place);
        if (flips(a, removed, place, vanishingA_) || flips(b, kept, place, vanishingB_)) return false;
        a.position = place;
        a.quadric = a.quadric + b.quadric;
        const uint32_t appended = uint32_t(references_.size());
        rewire(a, kept, vanishingA_);
        rewire(b, kept, vanishingB_);
        const uint32_t count = uint32_t(references_.size()) - appended;
        if (count <= a.count) {
            std::copy_n(references_.begin() + appended, count, references_.begin() + a.first);
            references_.resize(appended);
        } else {
            a.first = appended;
        }
        a.count = count;
        return true;
    }

    /// Whether a triangle of `vertex` would turn over or become a sliver when the vertex moves to `place`.
    /// Notes which of its triangles vanish, being those that `other` has too.
    bool flips(const Vertex& vertex, uint32_t other, const Eigen::Vector3d& place, std::vector<char>& vanishing) const {
        vanishing.assign(vertex.count, 0);
        for (uint32_t r = 0; r < vertex.count; ++r) {
            const Reference& reference = references_[vertex.first + r];
            const Triangle& triangle = triangles_[reference.triangle];
            if (triangle.deleted) continue;
            const uint32_t second = triangle.corners[(reference.corner + 1) % 3], third = triangle.corners[(reference.corner + 2) % 3];
            if (second == other || third == other) {
                vanishing[r] = 1;
                continue;
            }
            const Eigen::Vector3d d1 = (vertices_[second].position - place).normalized();
            const Eigen::Vector3d d2 = (vertices_[third].position - place).normalized();
            if (std::abs(d1.dot(d2)) > 0.999) return true;
            if (!triangle.normal.isZero(0) && d1.cross(d2).normalized().dot(triangle.normal.cast<double>()) < 0.2) return true;
        }
        return false;
    }

    /// Hands the triangles of `vertex` that remain to the vertex `kept`.
    void rewire(const Vertex& vertex, uint32_t kept, const std::vector<char>& vanishing) {
        const uint32_t first = vertex.first, count = vertex.count;
        for (uint32_t r = 0; r < count; ++r) {
            const Reference reference = references_[first + r];
            Triangle& triangle = triangles_[reference.triangle];
            if (triangle.deleted) continue;
            if (vanishing[r]) {
                triangle.deleted = true;
                --remaining_;
                continue;
            }
            triangle.corners[reference.corner] = kept;
            triangle.dirty = true;
            price(triangle);
            references_.push_back(reference);
        }
    }

    std::vector<Vertex> vertices_;
    std::vector<Triangle> triangles_;
    std::vector<Reference> references_;
    std::vector<char> vanishingA_, vanishingB_;
    std::vector<uint8_t> fixed_;
    size_t remaining_ = 0;
    bool keepBorder_;
};
}

void simplify_mesh(ObjText& content, size_t targetFaces, const FastSimplifyOptions& options, const Job& job) {
    const size_t faces = content.mesh.numFaces();
    const auto& materials = content.faceMaterials;
    const int32_t material = materials.empty() ? -1 : materials[0];
    const bool sameEverywhere = std::all_of(materials.begin(), materials.end(), [=](int32_t one) { return one == material; });
    const double share = std::max(double(targetFaces) / double(std::max<size_t>(faces, 1)), leastShareInParts);
    Job rest = job;
    if (faces > 3 * facesPerPart && share < 0.9 && sameEverywhere) {
        std::vector<std::vector<uint8_t>> atCuts;
        std::vector<SimpleObjMesh> parts = splitIntoChunks(std::move(content.mesh), facesPerPart, &atCuts);
        const Job first = job.part(0, 0.5f);
        std::atomic<size_t> done = 0;
        parallelFor(parts.size(), [&](size_t i) {
            ObjText part;
            part.mesh = std::move(parts[i]);
            Simplifier simplifier(part, options.keepBorder, std::move(atCuts[i]));
            simplifier.run(size_t(share * double(simplifier.numFaces())), options.aggressiveness, first.part(0, 0));
            simplifier.store(part);
            parts[i] = std::move(part.mesh);
            first.report(float(++done) / float(parts.size()));
        });
        content.mesh = joinChunks(std::exchange(parts, {}));
        if (!materials.empty()) content.faceMaterials.assign(content.mesh.numFaces(), material);
        rest = job.part(0.5f, 1);
        if (job.cancelled()) return;
    }
    Simplifier simplifier(content, options.keepBorder);
    simplifier.run(targetFaces, options.aggressiveness, rest);
    simplifier.store(content);
}

void simplifyFast(SimpleObjMesh& mesh, size_t targetFaces, const Job& job) {
    ObjText content;
    content.mesh = std::move(mesh);
    simplify_mesh(content, targetFaces, {}, job);
    mesh = std::move(content.mesh);
}
