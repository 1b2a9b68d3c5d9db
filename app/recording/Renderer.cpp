#include "app/recording/Renderer.h"

#include "platform/ar/CameraPicture.h"
#include "platform/ar/DepthSurface.h"

#include <algorithm>
#include <cmath>

namespace capture {
namespace {
constexpr uint8_t missingShade = 10, missingOpacity = 190;   // of what isn't captured
constexpr uint8_t shadingOpacity = 70;                       // of the surface, over the thing's own colours

/// Turns an engine's picture into a veil: things keep their colours where there is a surface, and the rest is dark.
void showMissing(Pixels8& seen) {
    for (size_t i = 0; i + 3 < seen.data.size(); i += 4) {
        const bool there = seen.data[i + 3] >= 128;
        if (!there) std::fill_n(&seen.data[i], 3, missingShade);
        seen.data[i + 3] = there ? shadingOpacity : missingOpacity;
    }
}
}

void Renderer::update(const ar::FramePtr& frame) {
    if (!frame) return;
    std::lock_guard lock(mutex_);
    if (std::exchange(next_, frame)) return;
    engines_.queue().async([this] {
        std::unique_lock taking(mutex_);
        const ar::FramePtr newest = std::exchange(next_, nullptr);
        taking.unlock();
        draw(newest);
    });
}

void Renderer::finish() {
    engines_.queue().wait();
    if (hasPosted_.exchange(false)) (void)view3d::Renderer::shared().draw({});   // comes after all that was posted
}

void Renderer::draw(const ar::FramePtr& frame) {
    const ScanMode mode = engines_.mode;
    const bool fuses = mode == ScanMode::HighRes || mode == ScanMode::BasicFusion;
    const auto points = mode == ScanMode::PointCloud ? engines_.particles() : nullptr;
    if (!fuses && !points) tweenedRgbLightness = tweenedRgbLightness + (rgbLightness - tweenedRgbLightness) * 0.015f;
    const std::shared_ptr<Viewer> viewer = viewer_;
    if (!viewer || !viewer->wants || !viewer->wants(*frame)) return;
    const ImageSize size = viewport;
    view3d::Frame picture = ar::cameraPicture(*frame, size.width, size.height);
    if (fuses) {
        drawVoxels(picture, *frame);
    } else if (points) {
        picture.backdrop.clear();
        overlay_.addPoints(picture, *points);
    } else {
        drawWorldMeshes(picture, *frame);
    }
    ++pictures_;
    // The next frame is taken in meanwhile.
    hasPosted_ = true;
    view3d::Renderer::shared().post(this, std::move(picture), [viewer, frame](view3d::Picture drawn) {
        if (!drawn.empty()) viewer->shows(std::move(drawn), *frame);
    });
}

void Renderer::drawReferences(view3d::Frame& picture) const {
    for (const auto& reference : {mergeCloud(), mergeMesh()})
        if (reference && !reference->isHidden) Overlay::addReference(picture, *reference);
}

void Renderer::drawWorldMeshes(view3d::Frame& picture, const ar::Frame& frame) {
    picture.veil = {0.03f, 0.04f, 0.06f, 0.78f * (1 - tweenedRgbLightness)};   // dark, but people still see where they go
    drawReferences(picture);
    if (engines_.recordingState != LiveEngines::RecordingState::recording) return;
    const auto mesh = mergeMesh();
    const bool squares = vizMode == MeshVizMode::phong && !(mesh && !mesh->isHidden);
    overlay_.addSurface(picture, frame, squares ? Overlay::Look::Squares : Overlay::Look::Wires);
}

void Renderer::drawLimits(view3d::Frame& picture, const ar::Frame& frame) {
    // Before there is a surface: what lies too far away, or beside the disc or the box, is dark, as what is still missing.
    const ar::Depth* measured = frame.depth();
    if (!measured) {
        if (limits_) picture.backdrop.push_back(*limits_);
        return;
    }
    const float disc = engines_.depthMaskMode() == DepthMaskModeCenter ? 0.2f : -1, reach = engines_.maxDepth();
    const Eigen::Vector3f half = engines_.volume_size().cast<float>() * engines_.voxel_size / 2;
    Pixels8 dark(measured->metres.width, measured->metres.height, 4, missingShade);
    const CameraParameters camera = ar::depthCamera(frame, dark.width, dark.height);
    for (int y = 0; y < dark.height; ++y)
        for (int x = 0; x < dark.width; ++x) {
            const float d = measured->metres.at(x, y);
            float outside;   // metres, or a share of the picture
            if (engines_.mode == ScanMode::BasicFusion) {
                // The volume begins half its depth in front of the camera.
                const Eigen::Vector3f place((float(x) - camera.principal_x) / camera.focal_x * d, (float(y) - camera.principal_y) / camera.focal_y * d, half.z() - d);
                outside = (place.cwiseAbs() - half).maxCoeff();
            } else {
                outside = d > 0 ? d - reach : 1;
                if (disc >= 0) outside = std::max(outside, std::hypot(float(x) / float(dark.width) - 0.5f, float(y) / float(dark.height) - 0.5f) - disc);
            }
            dark.at(x, y, 3) = uint8_t(missingOpacity * std::clamp(outside / 0.02f + 0.5f, 0.f, 1.f));   // a soft border
        }
    view3d::DrawItem item = ar::overCamera(frame, std::make_shared<view3d::Texture>(std::move(dark), 1));
    item.material.translucent = true;
    limits_ = item;
    picture.backdrop.push_back(std::move(item));
}

void Renderer::drawVoxels(view3d::Frame& picture, const ar::Frame& frame) {
    if (auto engine = engines_.fusion()) {
        engine->surfacePrediction(frame.worldFromCamera);
        engine->finish();   // the picture must fit this frame
        if (Pixels8 seen = predictedPicture(*engine); !seen.empty()) {
            showMissing(seen);
            view3d::DrawItem item = ar::overCamera(frame, std::make_shared<view3d::Texture>(std::move(seen), 1));
            item.material.translucent = true;
            picture.backdrop.push_back(std::move(item));
        }
    } else {
        drawLimits(picture, frame);
    }
    if (engines_.mode == ScanMode::HighRes) drawReferences(picture);
}

}
