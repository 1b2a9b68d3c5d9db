#include "platform/ar/SceneReconstruction.h"

#include "core/Fusion/MarchingCubes.h"
#include "core/base/Parallel.h"
#include "core/geometry/Camera2.h"
#include "platform/ar/DepthSurface.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace ar {
namespace {
constexpr float voxel = 0.05f, truncation = 0.15f;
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
    const Depth* measured = frame.depth();
    if (!measured) return;
    PixelsF depth = withoutOffset(measured->metres, frame.depthReading.offset);
    for (size_t i = 0; i < depth.data.size(); ++i) {
        const bool good = depth.data[i] >= leastDepth && depth.data[i] <= mostDepth && measured->confidence.data[i] >= 1;
        if (!good) depth.data[i] = 0;
    }
    const DepthView view(depth.data.data(), depthCamera(frame, depth.width, depth.height), flipCameraAxes(frame.worldFromCamera), voxel, truncation,
                         measured->confidence);
    volume_.allocate(depth, view, leastDepth, mostDepth);
    volume_.integrate(view);
    markOutdated();
}

void SceneReconstruction::markOutdated() {
    outdated_.resize(volume_.regions().size());
    for (int block : volume_.changedBlocks())
        for (int n = 0; n < 8; ++n)   // the cubes of those before it end in it
            if (const int before = volume_.find(volume_.position(block) - Eigen::Vector3i(n & 1, n >> 1 & 1, n >> 2)); before >= 0)
                outdated_[size_t(volume_.regionOf(before))] = true;
}

void SceneReconstruction::extract() {
    pieces_.resize(outdated_.size());
    parallelFor(outdated_.size(), [&](size_t region) {
        if (!std::exchange(outdated_[region], false)) return;
        IsoMesh mesh = marching_cubes_tsdf(volume_, {.leastWeight = 2 * sureWeight}, volume_.regions()[region].blocks);
        for (float& coordinate : mesh.vertices) coordinate *= voxel;
        pieces_[region] = mesh.indices.empty() ? nullptr : std::make_shared<const MeshAnchor>(MeshAnchor{.vertices = std::move(mesh.vertices), .faces = std::move(mesh.indices)});
    });
    Anchors anchors;
    std::copy_if(pieces_.begin(), pieces_.end(), std::back_inserter(anchors), [](const auto& piece) { return piece != nullptr; });
    std::lock_guard lock(mutex_);
    anchors_ = std::move(anchors);
}

}
