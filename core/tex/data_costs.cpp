#include "core/tex/data_costs.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/tex/DepthRender.h"
#include "core/tex/acc/bvh_tree.h"
#include "core/tex/exposure.h"
#include "core/tex/histogram.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <stdexcept>

namespace tex {
namespace {

struct SeenFace {
    uint32_t face;
    FaceViewInfo info;
};

// Which vertices of the mesh one view sees. Rays are cast on demand, since most faces fail a cheaper test.
class VisibleVertices {
public:
    VisibleVertices(const zol::TriangleMesh& mesh, const acc::BVHTree& tree, const TextureView& view, float rayStart)
        : mesh_(mesh), tree_(tree), camera_(view.camera_pos()), rayStart_(rayStart), pixels_(mesh.vertices.size()),
          states_(mesh.vertices.size(), outside) {
        for (size_t v = 0; v < pixels_.size(); ++v) {
            pixels_[v] = view.pixel_coords(mesh.vertices[v]);
            if (view.valid_pixel(pixels_[v])) states_[v] = unknown;
        }
    }

    const Eigen::Vector2f& pixel(uint32_t v) const { return pixels_[v]; }
    bool inImage(uint32_t v) const { return states_[v] != outside; }
    bool hidden(uint32_t v) {
        if (states_[v] == unknown) {
            Eigen::Vector3f way = camera_ - mesh_.vertices[v];
            float distance = way.norm();
            states_[v] = tree_.any_hit({mesh_.vertices[v], way / distance, rayStart_, distance}) ? blocked : open;
        }
        return states_[v] == blocked;
    }

private:
    enum State : uint8_t { outside, unknown, open, blocked };
    const zol::TriangleMesh& mesh_;
    const acc::BVHTree& tree_;
    Eigen::Vector3f camera_;
    float rayStart_;
    std::vector<Eigen::Vector2f> pixels_;
    std::vector<State> states_;
};

// Which vertices lie close to the edge of something nearer, where a small error of the mesh or the pose shows that instead.
std::vector<bool> besideOccluders(const SimpleObjMesh& mesh, const Camera2& camera, const std::vector<ProjectedVertex>& seen) {
    DepthRender depth;
    depth.render(mesh, camera, seen, 4);
    depth.spreadNearest(4);
    std::vector<bool> beside(seen.size());
    for (size_t v = 0; v < seen.size(); ++v) {
        const auto& [x, y, inverse] = seen[v];
        if (inverse > 0 && x >= 0 && y >= 0 && x <= float(camera.imageWidth) - 1 && y <= float(camera.imageHeight) - 1)
            beside[v] = 1 / inverse >= 1.05f / depth.at(x, y) + 0.1f;
    }
    return beside;
}

Eigen::Vector3f yCbCr(const Eigen::Vector3f& rgb) {
    return {0.299f * rgb[0] + 0.587f * rgb[1] + 0.114f * rgb[2],
            -0.168736f * rgb[0] - 0.331264f * rgb[1] + 0.5f * rgb[2] + 0.5f,
            0.5f * rgb[0] - 0.418688f * rgb[1] - 0.081312f * rgb[2] + 0.5f};
}

std::vector<SeenFace> evaluate_view(const zol::TriangleMesh& mesh, const SimpleObjMesh& shape, const acc::BVHTree& tree, TextureView& view, uint16_t index,
                                    float rayStart) {
    std::vector<SeenFace> seen;
    if (!view.load_image()) return seen;
    VisibleVertices vertices(mesh, tree, view, rayStart);
    std::vector<ProjectedVertex> projected;
    projectVertices(shape, view.camera(), projected);
    const std::vector<bool> beside = besideOccluders(shape, view.camera(), projected);
    const SavedDepth measured(view.frame());
    for (uint32_t f = 0; f < mesh.num_faces(); ++f) {
        const uint32_t* corner = mesh.face(f);
        if (!(vertices.inImage(corner[0]) && vertices.inImage(corner[1]) && vertices.inImage(corner[2]))) continue;

        // Normals of a scan are noisy: faces slightly turned away still count, but little.
        Eigen::Vector3f centre = (mesh.corner(f, 0) + mesh.corner(f, 1) + mesh.corner(f, 2)) / 3;
        float cosine = (view.camera_pos() - centre).normalized().dot(mesh.face_normals[f]);
        if (cosine < -0.33f) continue;
        float factor = cosine < 0 ? 0.4f + cosine : 1;

        int hidden = vertices.hidden(corner[0]) + vertices.hidden(corner[1]) + vertices.hidden(corner[2]);
        if (hidden == 3) continue;
        factor *= hidden == 2 ? 0.25f : hidden == 1 ? 0.5f : 1;

        if (beside[corner[0]] || beside[corner[1]] || beside[corner[2]]) factor *= 0.1f;

        FaceViewInfo info;
        info.view = index;
        view.get_face_info(vertices.pixel(corner[0]), vertices.pixel(corner[1]), vertices.pixel(corner[2]), info);
        if (info.quality == 0) continue;
        info.sight = measured(projected[corner[0]], projected[corner[1]], projected[corner[2]]);
        factor *= unclipped(255 * info.mean_colour);
        info.quality *= factor * (0.9f * view.motion_quality() + 0.1f);
        seen.push_back({f, info});
    }
    view.release_image();
    return seen;
}

// Lets the views agree in brightness and tint, as far as the same faces show it.
void even_exposures(const zol::TriangleMesh& mesh, std::vector<TextureView>& views, std::vector<std::vector<SeenFace>>& seen) {
    const size_t faces = mesh.num_faces(), stride = std::max<size_t>(faces / 20000, 1);
    auto glimpse = [&](const TextureView& view, const SeenFace& s) {
        const Eigen::Vector3f centre = (mesh.corner(s.face, 0) + mesh.corner(s.face, 1) + mesh.corner(s.face, 2)) / 3;
        return Glimpse{uint32_t(s.face / stride), 255 * s.info.mean_colour, view.place(view.pixel_coords(centre))};
    };
    std::vector<std::vector<Glimpse>> glimpses(views.size());
    parallelFor(views.size(), [&](size_t v) {
        for (const SeenFace& s : seen[v])
            if (s.face % stride == 0 && s.info.sight < Sight::beyond) glimpses[v].push_back(glimpse(views[v], s));
    });
    const std::vector<Development> developed = developments(glimpses, faces / stride + 1);
    parallelFor(views.size(), [&](size_t v) {
        views[v].set_development(developed[v]);
        for (SeenFace& s : seen[v]) {
            const Glimpse shown = glimpse(views[v], s);
            s.info.mean_colour = yCbCr(developed[v](shown.colour, shown.place) / 255);
        }
    });
}

// The views that see a face as freely as any, in their order; the others can't be used. A face costs at most 1 in the
// choice of views, as much as an edge of a seam: a mere lower quality would leave small wrong patches, since removing
// them costs more.
std::span<FaceViewInfo> freest(std::span<FaceViewInfo> infos) {
    Sight best = Sight::beyond;   // what stands before a face is never painted on it
    for (const FaceViewInfo& info : infos) best = std::min(best, info.sight);
    auto others = std::stable_partition(infos.begin(), infos.end(), [&](const FaceViewInfo& info) { return info.sight == best; });
    for (auto info = others; info != infos.end(); ++info) info->quality = 0;
    return {infos.begin(), others};
}

// The views of every face, one face after the other and each in the order of the views.
struct FaceViewInfos {
    std::vector<size_t> first;
    std::vector<FaceViewInfo> infos;

    FaceViewInfos(size_t faces, std::vector<std::vector<SeenFace>> seen) : first(faces + 1) {
        for (const auto& view : seen)
            for (const SeenFace& s : view) ++first[s.face + 1];
        for (size_t f = 0; f < faces; ++f) first[f + 1] += first[f];
        parallelResize(infos, first.back());
        std::vector<size_t> next(first.begin(), first.end() - 1);
        for (auto& view : seen) {
            for (const SeenFace& s : view) infos[next[s.face]++] = s.info;
            view = {};
        }
    }
    std::span<FaceViewInfo> of(size_t face) { return {infos.data() + first[face], infos.data() + first[face + 1]}; }
};

}

SparseTable compute_data_costs(const zol::TriangleMesh& mesh, std::vector<TextureView>& views, const Settings& settings,
                               const Job& job) {
    if (views.size() > std::numeric_limits<uint16_t>::max()) throw std::runtime_error("Too many photographs");
    logFormat("\tBuilding BVH from %zu faces... ", mesh.num_faces());
    acc::BVHTree tree(mesh.faces, mesh.vertices);

    if (settings.true_depth) logLine(" tex with true depth ");
    logFormat("\tCalculating face qualities %zu faces... ", mesh.num_faces());
    const float rayStart = settings.true_depth ? 0.005f : 0.04f;  // metres; the surface itself is no occluder
    SimpleObjMesh shape;
    shape.indices = mesh.faces;
    for (const Eigen::Vector3f& p : mesh.vertices) shape.positions.insert(shape.positions.end(), p.data(), p.data() + 3);
    std::vector<std::vector<SeenFace>> seen(views.size());
    std::atomic<size_t> done{0};
    parallelFor(views.size(), [&](size_t v) {
        if (!job.cancelled()) seen[v] = evaluate_view(mesh, shape, tree, views[v], uint16_t(v), rayStart);
        job.report(float(++done) / float(views.size()));
    });

    even_exposures(mesh, views, seen);
    FaceViewInfos faces(mesh.num_faces(), std::move(seen));
    parallelFor(mesh.num_faces(), [&](size_t f) { remove_photometric_outliers(freest(faces.of(f))); }, 1024);
    float best = 0;
    for (const FaceViewInfo& info : faces.infos) best = std::max(best, info.quality);
    Histogram qualities(10000, 0, best);
    for (const FaceViewInfo& info : faces.infos)
        if (info.quality > 0) qualities.add_value(info.quality);
    float clamp = qualities.get_approx_percentile(0.995f);
    logFormat("\tMaximum quality of a face within an image: %g", best);
    logFormat("\tClamping qualities to %g within normalization.", clamp);

    SparseTable costs(mesh.num_faces(), views.size());
    parallelFor(mesh.num_faces(), [&](size_t f) {
        auto infos = faces.of(f);
        costs.reserve(f, infos.size());
        for (const FaceViewInfo& info : infos)
            if (info.quality > 0) costs.set_value(f, info.view, 1 - std::min(info.quality / clamp, 1.f));
    }, 1024);
    return costs;
}

}
