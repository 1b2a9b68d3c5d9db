/*
 * Hides the remaining seams by painting a common colour along them into every patch that touches
 * them, then blending that colour inwards. The colours of seam edges and of vertices are first
 * averaged over the views' patches while these are all unchanged, then sorted by patch, and at
 * last each patch is painted and blended on its own. Patches with label 0, which fill holes, give
 * no colour but receive it, even when local leveling is off. The painting lists point into the
 * edge and vertex arrays, so those must not be resized after the lists are built.
 */
#include "core/tex/seam_leveling.h"

#include "core/base/Parallel.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>

namespace tex {
namespace {

using Colours = std::vector<Eigen::Vector3f>;

struct SeamEdge {
    uint32_t va, vb;
    std::vector<EdgeProjection> projections;
    Colours colours;  // evenly spaced from the first vertex to the second
};

// Where something is painted into a patch.
struct PaintedVertex { Eigen::Vector2f at; const Eigen::Vector3f* colour; };
struct PaintedEdge { EdgeProjection at; const Colours* colours; };

// The edges between faces with different labels.
std::vector<SeamEdge> find_seam_edges(const UniGraph& graph, const zol::TriangleMesh& mesh) {
    std::vector<SeamEdge> edges;
    for (uint32_t f = 0; f < graph.num_nodes(); ++f)
        for (uint32_t g : graph.neighbours(f)) {
            // Each pair of neighbouring faces is taken once, from the lower index. A face without
            // a view beside one with a view counts as a seam too, which is how holes get their
            // border colours.
            if (g < f || graph.get_label(f) == graph.get_label(g)) continue;
            std::vector<uint32_t> shared;
            for (int k = 0; k < 3; ++k)
                if (std::find(mesh.face(g), mesh.face(g) + 3, mesh.face(f)[k]) != mesh.face(g) + 3) shared.push_back(mesh.face(f)[k]);
            // Faces that share all three vertices, or repeat one, have no single edge between them
            // and are left out.
            if (shared.size() == 2 && shared[0] != shared[1])
                edges.push_back({std::min(shared[0], shared[1]), std::max(shared[0], shared[1]), {}, {}});
        }
    return edges;
}

// The mean of what the views' patches hold at one point of the mesh; false when none does.
struct MeanColour {
    Eigen::Vector3f sum{0, 0, 0};
    int count = 0;
    void add(const TexturePatch& patch, const Eigen::Vector2f& at) {
        if (patch.label && patch.valid_pixel(at)) sum += patch.get_pixel_value(at), ++count;
    }
};

// The seam's colours; empty where no patch of a view holds it.
Colours coloursAlong(const std::vector<EdgeProjection>& projections, const std::vector<TexturePatch>& patches) {
    // The longest projection sets the number of samples, two per pixel: lengths of 6 and 10 pixels
    // give 20 colours for both. Starting at 1 ensures at least two colours, on which the division
    // below and the interpolation in rasterize_seam_line rely.
    float length = 1;
    for (const EdgeProjection& p : projections) length = std::max(length, (p.p2 - p.p1).norm());
    Colours colours(size_t(std::ceil(2 * length)));
    for (size_t j = 0; j < colours.size(); ++j) {
        float t = float(j) / float(colours.size() - 1);
        MeanColour mean;
        for (const EdgeProjection& p : projections) mean.add(patches[p.patch_id], (1 - t) * p.p1 + t * p.p2);
        // One point that no view's patch holds drops the whole edge, so the colours never have
        // gaps.
        if (!mean.count) return {};
        colours[j] = mean.sum / float(mean.count);
    }
    return colours;
}

// Halves round upwards: 2.5 becomes 3, and -0.5 becomes 0.
Eigen::Vector2i nearestPixel(const Eigen::Vector2f& p) { return (p.array() + 0.5f).floor().matrix().cast<int>(); }

// Paints a line of single pixels by Bresenham's algorithm.
void rasterize_seam_line(const EdgeProjection& edge, const Colours& colours, TexturePatch& patch) {
    Eigen::Vector2i at = nearestPixel(edge.p1), end = nearestPixel(edge.p2), size = (end - at).cwiseAbs();
    const Eigen::Vector2i step(at.x() < end.x() ? 1 : -1, at.y() < end.y() ? 1 : -1);
    const float length = size.cast<float>().norm();
    for (int error = size.x() - size.y();;) {
        // The place along the line is judged by the distance left to the end. An edge that falls
        // into a single pixel takes the colour from its middle.
        float t = length > 0 ? 1 - std::min((end - at).cast<float>().norm() / length, 1.f) : 0.5f;
        float place = t * float(colours.size() - 1);
        // The limit keeps k + 1 inside at the end of the line: with 20 colours and t = 1, k is 18
        // and rest is 1, which gives exactly the last colour.
        size_t k = std::min(size_t(place), colours.size() - 2);
        float rest = place - float(k);
        patch.set_pixel_value(at.x(), at.y(), (1 - rest) * colours[k] + rest * colours[k + 1]);
        if (at == end) return;
        int twice = 2 * error;
        // Both tests use the error from before the step, so x and y can advance together. From (0,
        // 0) to (3, 1) the line visits (1, 0), (2, 1) and (3, 1).
        if (twice > -size.y()) error -= size.y(), at.x() += step.x();
        if (twice < size.x()) error += size.x(), at.y() += step.y();
    }
}

// The fringe of a filled hole has no colour yet: it takes that of the painted pixels beside it.
void paintFringe(TexturePatch& patch) {
    // Works on a copy, so the patch's own mask still tells the fringe from the rest when it comes
    // to blending.
    Pixels8 painted = patch.blending_mask;
    for (bool more = true; more;) {
        more = false;
        std::vector<size_t> added;
        for (int y = 0; y < painted.height; ++y)
            for (int x = 0; x < painted.width; ++x) {
                if (painted.at(x, y) != TexturePatch::fringe) continue;
                Eigen::Vector3f sum(0, 0, 0);
                int count = 0;
                for (int j = std::max(y - 1, 0); j <= std::min(y + 1, painted.height - 1); ++j)
                    for (int i = std::max(x - 1, 0); i <= std::min(x + 1, painted.width - 1); ++i)
                        if (painted.at(i, j) == TexturePatch::fixed) sum += Eigen::Vector3f::Map(&patch.image.at(i, j)), ++count;
                if (!count) continue;
                Eigen::Vector3f::Map(&patch.image.at(x, y)) = sum / float(count);
                added.push_back(size_t(y) * size_t(painted.width) + size_t(x));
            }
        // Pixels count as painted only after the pass is over. Colour thus spreads by one ring a
        // pass, whatever the scan order, and the loop ends when a pass reaches nothing new.
        for (size_t i : added) painted.data[i] = TexturePatch::fixed, more = true;
    }
}

}

void local_seam_leveling(const UniGraph& graph, const zol::TriangleMesh& mesh, const VertexProjections& projections,
                         std::vector<TexturePatch>& patches, const Settings& settings, const Job& job) {
    constexpr int stripWidth = 20;  // pixels
    auto blended = [&](uint32_t patch) { return settings.local_leveling || patches[patch].label == 0; };

    // All colours are taken before the first patch changes.
    std::vector<SeamEdge> edges = find_seam_edges(graph, mesh);
    parallelFor(edges.size(), [&](size_t i) {
        edges[i].projections = find_edge_projections(projections, edges[i].va, edges[i].vb);
        // Colours are computed only for edges that at least one patch will take.
        if (std::any_of(edges[i].projections.begin(), edges[i].projections.end(), [&](auto& p) { return blended(p.patch_id); }))
            edges[i].colours = coloursAlong(edges[i].projections, patches);
    }, 256);
    std::vector<MeanColour> vertices(projections.size());
    parallelFor(vertices.size(), [&](size_t v) {
        for (const VertexProjection& p : projections[v])
            if (projections[v].size() > 1) vertices[v].add(patches[p.patch_id], p.projection);
        if (vertices[v].count) vertices[v].sum /= float(vertices[v].count);
    }, 1024);

    // Sorting the work by patch lets the threads below each write to a single patch.
    std::vector<std::vector<PaintedEdge>> edgesOf(patches.size());
    std::vector<std::vector<PaintedVertex>> verticesOf(patches.size());
    for (const SeamEdge& edge : edges)
        for (const EdgeProjection& p : edge.projections)
            if (!edge.colours.empty() && blended(p.patch_id)) edgesOf[p.patch_id].push_back({p, &edge.colours});
    for (size_t v = 0; v < vertices.size(); ++v)
        for (const VertexProjection& p : projections[v])
            if (vertices[v].count && blended(p.patch_id)) verticesOf[p.patch_id].push_back({p.projection, &vertices[v].sum});

    std::atomic<size_t> done{0};
    parallelFor(patches.size(), [&](size_t i) {
        if (!blended(uint32_t(i)) || job.cancelled()) return;
        TexturePatch& patch = patches[i];
        // Blending needs the pixels as they were before any painting, so the copy comes first.
        PixelsF orig = patch.image;
        for (const PaintedVertex& vertex : verticesOf[i]) {
            Eigen::Vector2i at = nearestPixel(vertex.at);
            patch.set_pixel_value(at.x(), at.y(), *vertex.colour);
        }
        // Edges come after the vertices and overwrite them where they meet.
        for (const PaintedEdge& edge : edgesOf[i]) rasterize_seam_line(edge.at, *edge.colours, patch);
        if (patch.label) patch.prepare_blending_mask(stripWidth);
        else paintFringe(patch);
        // A view's patch changes only in a strip along its border, while a hole's patch has no
        // colours of its own and must be filled right across.
        patch.blend(orig, patch.label ? stripWidth : std::max(patch.image.width, patch.image.height));
        job.report(float(++done) / float(patches.size()));
    });
}

}
