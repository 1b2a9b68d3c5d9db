/*
 * Evens out the colours of neighbouring patches by solving for one colour offset per vertex and
 * label over the whole mesh at once. Unknowns numbers the offsets, seamsAt measures how far the
 * patches differ at each vertex where labels meet, and global_seam_leveling turns both into one
 * sparse linear system. The three colour channels share its matrix and differ only in the right
 * side. The solved offsets go to each patch as one value per face corner, and no patch changes
 * before all seams are measured.
 */
#include "core/tex/seam_leveling.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"

#include <Eigen/IterativeLinearSolvers>
#include <algorithm>
#include <cmath>
#include <map>

namespace tex {
namespace {

using Label = UniGraph::Label;

// One unknown colour for each vertex and each label around it.
struct Unknowns {
    // Has one entry more than there are vertices: the unknowns of v run from first[v] up to, but
    // not including, first[v + 1]. A vertex without labelled faces has an empty range.
    std::vector<size_t> first;  // of each vertex
    std::vector<Label> labels;  // ascending within a vertex

    Unknowns(const UniGraph& graph, const MeshAdjacency& adjacency) : first{0} {
        for (size_t v = 0; v < adjacency.size(); ++v) {
            for (uint32_t f : adjacency[v].faces)
                if (Label label = graph.get_label(f)) labels.push_back(label);
            auto own = labels.begin() + std::ptrdiff_t(first.back());
            // Only the part added for this vertex is sorted and made unique, which keeps earlier
            // indices valid and lets find() search by halves.
            std::sort(own, labels.end());
            labels.erase(std::unique(own, labels.end()), labels.end());
            first.push_back(labels.size());
        }
    }
    size_t size() const { return labels.size(); }
    /// `size()` when there is none.
    size_t find(size_t vertex, Label label) const {
        auto end = labels.begin() + std::ptrdiff_t(first[vertex + 1]);
        auto at = std::lower_bound(labels.begin() + std::ptrdiff_t(first[vertex]), end, label);
        return at != end && *at == label ? size_t(at - labels.begin()) : size();
    }
};

// The colour along an edge, mostly that at its first end.
Eigen::Vector3f edgeColour(const TexturePatch& patch, const EdgeProjection& edge) {
    Eigen::Vector2f d = edge.p2 - edge.p1;
    // At least two samples are taken, so count - 1 is never zero. An edge of 2 pixels gets 4
    // samples with the weights 1, 2/3, 1/3 and 0, so the far end counts for nothing and the result
    // belongs to the vertex at p1.
    int count = int(std::max(d.norm(), 1.f) * 2);
    Eigen::Vector3f sum(0, 0, 0);
    float weights = 0;
    for (int s = 0; s < count; ++s) {
        float along = float(s) / float(count - 1);
        sum += (1 - along) * patch.get_pixel_value(edge.p1 + along * d);
        weights += 1 - along;
    }
    return sum / weights;
}

// What two labels at one vertex must make up for.
struct Seam {
    size_t a, b;                 // unknowns
    Eigen::Vector3f difference;  // colour of b minus colour of a
};

std::vector<Seam> seamsAt(size_t vertex, const UniGraph& graph, const zol::TriangleMesh& mesh, const MeshAdjacency& adjacency,
                          const VertexProjections& projections, const std::vector<TexturePatch>& patches, const Unknowns& unknowns) {
    struct Mean {
        Eigen::Vector3f sum{0, 0, 0};
        float length = 0;
        void add(const Eigen::Vector3f& colour, float weight) { sum += weight * colour, length += weight; }
    };
    // The lower label comes first in the key, so a pair met from either side lands in one entry
    // and the sign of its difference is settled.
    std::map<std::pair<Label, Label>, std::pair<Mean, Mean>> means;
    std::vector<uint32_t> faces;
    for (uint32_t neighbour : adjacency[vertex].verts) {
        float length = (mesh.vertices[neighbour] - mesh.vertices[vertex]).norm();
        faces.clear();
        adjacency.get_faces_for_edge(vertex, neighbour, faces);
        std::vector<EdgeProjection> edges;
        for (size_t j = 0; j < faces.size(); ++j)
            for (size_t k = j + 1; k < faces.size(); ++k) {
                auto [low, high] = std::minmax({graph.get_label(faces[j]), graph.get_label(faces[k])});
                // Faces without a view have no colour to compare, faces with one label have no
                // seam, and an edge of no length would add no weight.
                if (low == 0 || low == high || length == 0) continue;
                // The lookup waits until a pair of labels needs it, as most edges around a vertex
                // may lie within one label.
                if (edges.empty()) edges = find_edge_projections(projections, vertex, neighbour);
                auto& [ofLow, ofHigh] = means[{low, high}];
                for (const EdgeProjection& edge : edges) {
                    const TexturePatch& patch = patches[edge.patch_id];
                    if (patch.label == low) ofLow.add(edgeColour(patch, edge), length);
                    if (patch.label == high) ofHigh.add(edgeColour(patch, edge), length);
                }
            }
    }
    std::vector<Seam> seams;
    // A difference needs both sides. A pair for which one label has no projected edge is dropped,
    // which also avoids dividing by zero.
    for (auto& [labels, of] : means)
        if (of.first.length > 0 && of.second.length > 0)
            seams.push_back({unknowns.find(vertex, labels.first), unknowns.find(vertex, labels.second),
                             of.second.sum / of.second.length - of.first.sum / of.first.length});
    return seams;
}

}

std::vector<EdgeProjection> find_edge_projections(const VertexProjections& projections, size_t va, size_t vb) {
    std::vector<EdgeProjection> edges;
    // Sharing a patch isn't enough, since a patch can hold both vertices without the edge between
    // them. A face common to both projections proves that the edge is there.
    for (const VertexProjection& a : projections[va])
        for (const VertexProjection& b : projections[vb])
            if (a.patch_id == b.patch_id &&
                std::find_first_of(a.faces.begin(), a.faces.end(), b.faces.begin(), b.faces.end()) != a.faces.end())
                edges.push_back({a.patch_id, a.projection, b.projection});
    return edges;
}

void global_seam_leveling(const UniGraph& graph, const zol::TriangleMesh& mesh, const MeshAdjacency& adjacency,
                          const VertexProjections& projections, std::vector<TexturePatch>& patches, const Job& job) {
    logLine("\tCreate matrices for optimization... ");
    const Unknowns unknowns(graph, adjacency);
    const auto size = Eigen::Index(unknowns.size());
    std::vector<std::vector<Seam>> seams(mesh.vertices.size());
    parallelFor(seams.size(), [&](size_t v) {
        // A vertex with a single label has no seam. Each call writes only the slot of its own
        // vertex, so the threads need no lock.
        if (unknowns.first[v + 1] - unknowns.first[v] > 1 && !job.cancelled())
            seams[v] = seamsAt(v, graph, mesh, adjacency, projections, patches, unknowns);
    }, 256);

    // Least squares: seams close, neighbours with one label change alike, and everything changes little: exposures
    // are even already, so what differs at a seam is local and must fade within some edges of the mesh.
    constexpr float smoothness = 0.1f * 0.1f, smallness = 0.05f;
    std::vector<Eigen::Triplet<float>> entries;
    Eigen::VectorXf diagonal = Eigen::VectorXf::Constant(size, smallness);
    Eigen::MatrixX3f right = Eigen::MatrixX3f::Zero(size, 3);
    // Adds weight * (x_a - x_b)^2 to the normal equations. The off-diagonal entry is stored only
    // once, with the larger index as row, because the solver reads the lower triangle alone.
    auto tie = [&](size_t a, size_t b, float weight) {
        diagonal[Eigen::Index(a)] += weight, diagonal[Eigen::Index(b)] += weight;
        entries.emplace_back(std::max(a, b), std::min(a, b), -weight);
    };
    for (size_t v = 0; v < mesh.vertices.size(); ++v) {
        for (const Seam& seam : seams[v]) {
            tie(seam.a, seam.b, 1);
            // The signs make x_a - x_b equal to colour b minus colour a. With 0.4 at a and 0.6 at
            // b the difference is 0.2, and for this seam alone the offsets come out near +0.098
            // and -0.098: both sides move to the middle, held back slightly by the smallness.
            right.row(Eigen::Index(seam.a)) += seam.difference.transpose();
            right.row(Eigen::Index(seam.b)) -= seam.difference.transpose();
        }
        // The test w > v takes each mesh edge once. A label that is missing at w yields size() and
        // ties nothing.
        for (uint32_t w : adjacency[v].verts)
            for (size_t i = unknowns.first[v]; w > v && i < unknowns.first[v + 1]; ++i)
                if (size_t j = unknowns.find(w, unknowns.labels[i]); j < unknowns.size()) tie(i, j, smoothness);
    }
    // The diagonal can be entered only after the last tie, as each tie adds to it. The smallness
    // in it keeps the matrix positive definite, which conjugate gradients need.
    for (Eigen::Index i = 0; i < size; ++i) entries.emplace_back(i, i, diagonal[i]);
    Eigen::SparseMatrix<float> matrix(size, size);
    matrix.setFromTriplets(entries.begin(), entries.end());
    logFormat("\tLhs dimensionality: %zu x %zu", unknowns.size(), unknowns.size());

    logLine("\tCalculating adjustments:");
    Eigen::MatrixX3f adjustments(size, 3);
    parallelFor(3, [&](size_t channel) {
        if (!size) return;
        auto c = Eigen::Index(channel);
        Eigen::ConjugateGradient<Eigen::SparseMatrix<float>, Eigen::Lower> solver;
        solver.setMaxIterations(1000);
        solver.setTolerance(0.0001f);
        solver.compute(matrix);
        Eigen::VectorXf x = solver.solve(right.col(c));
        // Taking off the mean keeps the offsets from shifting the brightness as a whole.
        adjustments.col(c) = x.array() - x.mean();
        logFormat("\t\tColor channel %zu: CG took %td iterations. Residual is %g", channel, solver.iterations(), solver.error());
    });

    if (!job.report(0.5f)) return;
    parallelFor(patches.size(), [&](size_t p) {
        if (job.cancelled()) return;
        TexturePatch& patch = patches[p];
        std::vector<Eigen::Vector3f> values(patch.texcoords.size(), Eigen::Vector3f::Zero());
        // Texture coordinates come three to a face, so i / 3 is the face within the patch and i %
        // 3 its corner. Patches with label 0 have no unknowns and keep zeros.
        for (size_t i = 0; patch.label && i < values.size(); ++i)
            values[i] = adjustments.row(Eigen::Index(unknowns.find(mesh.face(patch.faces[i / 3])[i % 3], patch.label)));
        patch.adjust_colors(values);
    });
}

}
