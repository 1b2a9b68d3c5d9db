#include "platform/ar/SceneReconstruction.h"

#include "core/Fusion/MarchingCubes.h"
#include "core/geometry/Camera2.h"
#include "platform/ar/DepthSurface.h"

#include <map>

namespace ar {
namespace {
constexpr float voxel = 0.05f, truncation = 0.15f, piece = 1.2f;
constexpr float leastDepth = 0.2f, mostDepth = 4.5f;
}

SceneReconstruction::SceneReconstruction() : volume_(voxel, truncation) {}

void SceneReconstruction::add(const FramePtr& frame, bool wait) {
    if (!wait && queue_.pending()) return;
    queue_.async([this, frame] {
        integrate(*frame);
        if (++frames_ % 4 == 1) extract();
    });
    if (wait) queue_.wait();
}

SceneReconstruction::Anchors SceneReconstruction::anchors() const {
    std::lock_guard lock(mutex_);
    return anchors_;
}

SceneReconstruction::Anchors SceneReconstruction::finish() {
    queue_.sync([this] { extract(); });
    return anchors();
}

void SceneReconstruction::integrate(const Frame& frame) {
    const FrameContent::Depth* measured = frame.depth();
    if (!measured) return;
    PixelsF depth = withoutOffset(measured->metres, frame.depthReading.offset);
    for (size_t i = 0; i < depth.data.size(); ++i) {
        const bool good = depth.data[i] >= leastDepth && depth.data[i] <= mostDepth && measured->confidence.data[i] >= 1;
        if (!good) depth.data[i] = 0;
    }
    const DepthView view(depth.data.data(), depthCamera(frame, depth.width, depth.height), flipCameraAxes(frame.worldFromCamera), voxel, truncation);
    volume_.allocate(depth, view, leastDepth, mostDepth);
    volume_.integrate(view);
}

void SceneReconstruction::extract() {
    const IsoMesh mesh = marching_cubes_tsdf(volume_, {.leastWeight = 2});
    struct Piece {
        MeshAnchor anchor;
        std::map<uint32_t, uint32_t> numbers;
    };
    std::map<std::array<int, 3>, Piece> pieces;
    for (size_t i = 0; i + 2 < mesh.indices.size(); i += 3) {
        const uint32_t* face = &mesh.indices[i];
        std::array<int, 3> place;
        for (int k = 0; k < 3; ++k) place[size_t(k)] = int(std::floor(mesh.vertices[size_t(face[0]) * 3 + size_t(k)] * voxel / piece));
        Piece& owner = pieces[place];
        for (int k = 0; k < 3; ++k) {
            auto [number, fresh] = owner.numbers.emplace(face[k], uint32_t(owner.numbers.size()));
            if (fresh) for (int axis = 0; axis < 3; ++axis) owner.anchor.vertices.push_back(mesh.vertices[size_t(face[k]) * 3 + size_t(axis)] * voxel);
            owner.anchor.faces.push_back(number->second);
        }
    }
    Anchors anchors;
    for (auto& [place, piece] : pieces) anchors.push_back(std::make_shared<const MeshAnchor>(std::move(piece.anchor)));
    std::lock_guard lock(mutex_);
    anchors_ = std::move(anchors);
}

}
