#include "core/tex/generate_texture_patches.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace tex {
namespace {

constexpr size_t mostVertices = 100;
constexpr float tiny = std::numeric_limits<float>::epsilon();

// The vertices of a hole and how its border runs.
struct Hole {
    std::vector<uint32_t> verts;  // ascending
    std::vector<int> next;        // the vertex after a border vertex along the border, by place in `verts`; -1 inside

    size_t local(uint32_t vertex) const { return size_t(std::lower_bound(verts.begin(), verts.end(), vertex) - verts.begin()); }
};

HoleFill findBorder(const std::vector<uint32_t>& faces, const MeshAdjacency& adjacency, Hole& hole, std::vector<size_t>& border) {
    hole.next.assign(hole.verts.size(), -1);
    size_t borderVertices = 0, seed = 0;
    for (size_t j = 0; j < hole.verts.size(); ++j) {
        const VertexAdjacency& around = adjacency[hole.verts[j]];
        if (around.vertex_class != VertexAdjacency::simple) return HoleFill::no_disk;
        auto inHole = [&](size_t k) { return std::binary_search(faces.begin(), faces.end(), around.faces[k]); };
        int gaps = 0;
        for (size_t k = 0, count = around.faces.size(); k < count; ++k)
            if (inHole(k) && !inHole((k + count - 1) % count)) ++gaps, hole.next[j] = int(hole.local(around.verts[k]));
        if (gaps > 1) return HoleFill::no_disk;
        if (gaps) ++borderVertices, seed = j;
    }
    if (!borderVertices) return HoleFill::no_border;
    size_t at = seed;
    do {
        border.push_back(at);
        at = size_t(hole.next[at]);
    } while (at != seed && border.size() <= borderVertices);
    return border.size() == borderVertices ? HoleFill::filled : HoleFill::border_mismatch;
}

// The length of a border edge in the patch beside it, in pixels.
float projectedLength(const std::vector<VertexProjection>& a, const std::vector<VertexProjection>& b) {
    for (const VertexProjection& p : a)
        for (const VertexProjection& q : b)
            if (p.patch_id == q.patch_id) return (p.projection - q.projection).norm();
    return 0;
}

}

HoleFill fill_hole(const std::vector<uint32_t>& faces, const zol::TriangleMesh& mesh, const MeshAdjacency& adjacency,
                   const VertexProjections& projections, std::vector<TexturePatch>& patches) {
    if (faces.size() > 2 * mostVertices) return HoleFill::too_many_verts;  // no disk has more faces
    Hole hole;
    for (uint32_t f : faces) hole.verts.insert(hole.verts.end(), mesh.face(f), mesh.face(f) + 3);
    std::sort(hole.verts.begin(), hole.verts.end());
    hole.verts.erase(std::unique(hole.verts.begin(), hole.verts.end()), hole.verts.end());
    if (hole.verts.size() > mostVertices) return HoleFill::too_many_verts;

    std::vector<uint32_t> sorted = faces;
    std::sort(sorted.begin(), sorted.end());
    std::vector<size_t> border;
    if (HoleFill found = findBorder(sorted, adjacency, hole, border); found != HoleFill::filled) return found;

    // The border becomes a circle, divided like the border is by its vertices.
    auto position = [&](size_t j) -> const Eigen::Vector3f& { return mesh.vertices[hole.verts[j]]; };
    std::vector<float> lengths;
    float length = 0, pixels = 0;
    for (size_t j : border) {
        auto next = size_t(hole.next[j]);
        lengths.push_back((position(j) - position(next)).norm());
        length += lengths.back();
        pixels += projectedLength(projections[hole.verts[j]], projections[hole.verts[next]]);
    }
    if (length < tiny) return HoleFill::low_length;
    std::vector<Eigen::Vector2f> flat(hole.verts.size());
    float walked = 0;
    for (size_t i = 0; i < border.size(); walked += lengths[i++]) {
        float angle = 2 * std::numbers::pi_v<float> * walked / length;
        flat[border[i]] = {std::cos(angle), std::sin(angle)};
    }

    // Every inner vertex is a mean of those around it, by mean value coordinates.
    std::vector<size_t> inner;
    std::vector<int> column(hole.verts.size(), -1);
    for (size_t j = 0; j < hole.verts.size(); ++j)
        if (hole.next[j] < 0) column[j] = int(inner.size()), inner.push_back(j);
    const auto count = Eigen::Index(inner.size());
    Eigen::MatrixXf matrix = Eigen::MatrixXf::Identity(count, count);
    Eigen::MatrixX2f right = Eigen::MatrixX2f::Zero(count, 2);
    for (Eigen::Index r = 0; r < count; ++r) {
        uint32_t v = hole.verts[inner[size_t(r)]];
        std::vector<std::pair<size_t, float>> weights;
        float sum = 0;
        for (uint32_t f : adjacency[v].faces) {
            const uint32_t* corner = mesh.face(f);
            size_t at = size_t(std::find(corner, corner + 3, v) - corner);
            uint32_t a = corner[(at + 1) % 3], b = corner[(at + 2) % 3];
            Eigen::Vector3f toA = mesh.vertices[a] - mesh.vertices[v], toB = mesh.vertices[b] - mesh.vertices[v];
            float lengthA = toA.norm(), lengthB = toB.norm();
            if (lengthA * lengthB < tiny) return HoleFill::numeric;
            float halfTangent = std::tan(std::acos(std::clamp(toA.dot(toB) / (lengthA * lengthB), -1.f, 1.f)) / 2);
            weights.emplace_back(hole.local(a), halfTangent / lengthA);
            weights.emplace_back(hole.local(b), halfTangent / lengthB);
            sum += halfTangent / lengthA + halfTangent / lengthB;
        }
        if (!(sum >= tiny)) return HoleFill::numeric;
        for (auto [j, weight] : weights) {
            if (column[j] < 0) right.row(r) += weight / sum * flat[j].transpose();
            else matrix(r, column[j]) -= weight / sum;
        }
    }
    if (count) {
        Eigen::MatrixX2f solution = matrix.partialPivLu().solve(right);
        if (!solution.allFinite()) return HoleFill::numeric;
        for (Eigen::Index r = 0; r < count; ++r) flat[inner[size_t(r)]] = solution.row(r);
    }

    float radius = pixels / (2 * std::numbers::pi_v<float>);
    int size = int(std::min(std::floor(1.1f * radius) * 2, 100.f)) + 4, half = size / 2;
    std::vector<Eigen::Vector2f> texcoords;
    for (uint32_t f : faces)
        for (int k = 0; k < 3; ++k)
            texcoords.push_back(flat[hole.local(mesh.face(f)[k])] * float(half - 1) + Eigen::Vector2f::Constant(float(half)));
    patches.emplace_back(0, faces, std::move(texcoords), PixelsF(size, size, 3));
    return HoleFill::filled;
}

}
