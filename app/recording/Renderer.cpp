#include "app/recording/Renderer.h"

#include "app/storage/AppSettings.h"
#include "core/Fusion/Fusion.h"
#include "core/base/Log.h"
#include "core/geometry/PoseFiles.h"
#include "core/ml/SaliencyModel.h"
#include "platform/ar/CameraPicture.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <array>
#include <cmath>

namespace capture {
namespace {
constexpr double ovIntervalMs = 66.6;

// Where the depth image lies under a pixel of the colour image.
struct DepthPixels {
    const ar::FrameContent::Depth& depth;
    float sx, sy, shift;
    DepthPixels(const ar::Frame& frame, const ar::FrameContent::Depth& depth)
        : depth(depth), sx(float(depth.metres.width) / float(frame.imageWidth)), sy(float(depth.metres.height) / float(frame.imageHeight)),
          shift(frame.depthReading.throughCentres ? 0.5f : 0) {}
    /// False outside the image.
    bool find(float u, float v, int& x, int& y) const {
        x = int(std::floor((u + shift) * sx - shift + 0.5f)), y = int(std::floor((v + shift) * sy - shift + 0.5f));
        return x >= 0 && y >= 0 && x < depth.metres.width && y < depth.metres.height;
    }
};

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

Eigen::Vector3f toWorld(const ar::Frame& frame, float u, float v, float depth) {
    const Eigen::Matrix3f& k = frame.intrinsics;
    const Eigen::Vector3f point((u - k(0, 2)) / k(0, 0) * depth, -(v - k(1, 2)) / k(1, 1) * depth, -depth);
    return frame.worldFromCamera.topLeftCorner<3, 3>() * point + frame.worldFromCamera.block<3, 1>(0, 3);
}
}

Renderer::Renderer() : saliency_([model = std::make_shared<ml::SaliencyModel>()](const Pixels8& rgb) { return model->predict(rgb); }) {}
Renderer::~Renderer() { finish(); }

void Renderer::setConfidenceThreshold(int confidence) {
    confidenceThreshold_ = confidence;
    if (auto engine = ovFusion()) engine->setConfidenceThreshold(confidence);
}
void Renderer::setMaxDepth(float metres) {
    maxDepth_ = metres;
    if (auto engine = ovFusion()) engine->setMaxDepth(metres);
}
void Renderer::setDepthMaskMode(DepthMaskMode mode) {
    depthMaskMode_ = mode;
    if (auto engine = ovFusion()) engine->setDepthMaskMode(mode);
}

std::shared_ptr<IFusion> Renderer::fusion() const { return get(fusion_); }
std::shared_ptr<OVFusion> Renderer::ovFusion() const { return std::dynamic_pointer_cast<OVFusion>(fusion()); }
std::shared_ptr<IFusion> Renderer::takeFusion() {
    std::lock_guard lock(mutex_);
    return std::exchange(fusion_, nullptr);
}

void Renderer::allocateParticlesBuffer() {
    shouldReset = true;
    rgbLightness = 0;
    if (vizMode == MeshVizMode::pointCloud) set(particles_, std::make_shared<PointRing>());   // the old one may still be being saved
    recordingState = RecordingState::recording;
}

void Renderer::update(const ar::FramePtr& frame) {
    if (!frame) return;
    std::lock_guard lock(mutex_);
    const ar::FramePtr waiting = std::exchange(next_, frame);
    if (waiting && waiting != frame && waiting->recorded) missed_ = waiting;
    if (waiting) return;
    drawingQueue_.async([this] {
        std::unique_lock taking(mutex_);
        const ar::FramePtr newest = std::exchange(next_, nullptr);
        taking.unlock();
        draw(newest);
    });
}

void Renderer::finish() {
    drawingQueue_.wait();
    if (hasPosted_.exchange(false)) (void)view3d::Renderer::shared().draw({});   // comes after all that was posted
    saliencyQueue_.wait();
    if (auto engine = fusion()) engine->finish();
}

void Renderer::draw(const ar::FramePtr& frame) {
    const auto viewer = get(viewer_);
    std::optional<view3d::Frame> drawing;
    const MeshVizMode mode = vizMode;
    const auto points = mode == MeshVizMode::pointCloud ? particles() : nullptr;
    if (mode != MeshVizMode::voxels && !points) tweenedRgbLightness = tweenedRgbLightness + (rgbLightness - tweenedRgbLightness) * 0.015f;
    if (viewer && viewer->wants && viewer->wants(*frame)) {
        const ImageSize size = viewport;
        drawing = ar::cameraPicture(*frame, size.width, size.height);
        if (points) drawing->backdrop.clear();
    }
    ar::FramePtr missed;
    {
        std::lock_guard lock(mutex_);
        missed.swap(missed_);
    }
    if (missed && mode == MeshVizMode::voxels) drawVoxels(nullptr, missed);
    if (missed && points) drawPointCloud(*points, nullptr, *missed);
    view3d::Frame* picture = drawing ? &*drawing : nullptr;
    if (mode == MeshVizMode::voxels) drawVoxels(picture, frame);
    else if (points) drawPointCloud(*points, picture, *frame);
    else drawWorldMeshes(picture, *frame);
    ++frameIndex_;
    if (!picture) return;
    // The next frame is taken in meanwhile.
    hasPosted_ = true;
    view3d::Renderer::shared().post(this, std::move(*drawing), [viewer, frame](view3d::Picture drawn) {
        if (!drawn.empty()) viewer->shows(std::move(drawn), *frame);
    });
}

void Renderer::drawReferences(view3d::Frame& picture) const {
    for (const auto& reference : {mergeCloud(), mergeMesh()})
        if (reference && !reference->isHidden) Overlay::addReference(picture, *reference);
}

void Renderer::drawWorldMeshes(view3d::Frame* picture, const ar::Frame& frame) {
    const bool empties = shouldReset.exchange(false) || (recordingState == RecordingState::waitingToRecord && frameIndex_ % 10 == 0);
    if (auto ring = empties ? particles() : nullptr) ring->clear();
    if (!picture) return;
    picture->veil = {0.03f, 0.04f, 0.06f, 0.78f * (1 - tweenedRgbLightness)};   // dark, but people still see where they go
    drawReferences(*picture);
    if (recordingState != RecordingState::recording) return;
    const auto mesh = mergeMesh();
    const bool squares = vizMode == MeshVizMode::phong && !(mesh && !mesh->isHidden);
    overlay_.addSurface(*picture, frame, squares ? Overlay::Look::Squares : Overlay::Look::Wires);
}

// ---- points

std::vector<Eigen::Vector2f> Renderer::makeGridPoints(float width, float height, int64_t count) {
    const float step = std::sqrt(width * height / float(count));
    const int columns = int(std::round(width / step)), rows = int(std::round(height / step));
    std::vector<Eigen::Vector2f> points;
    for (int i = 0; i < rows; ++i)
        for (int j = 0; j < columns; ++j) points.push_back({step * (float(j) + 0.5f) + (i % 2 ? step / 2 : 0), step * (float(i) + 0.5f)});
    return points;
}

bool Renderer::shouldAccumulate(const PointRing& ring, const ar::Frame& frame) const {
    if (ring.points().empty()) return true;
    const Eigen::Matrix4f &now = frame.worldFromCamera, &last = lastCameraTransform_;
    return now.col(2).dot(last.col(2)) <= cameraRotationThreshold || (now - last).col(3).squaredNorm() >= cameraTranslationThreshold;
}

void Renderer::accumulatePoints(PointRing& ring, const ar::Frame& frame) {
    const ar::FrameContent::Depth* measured = frame.depth();
    const auto colour = frame.colour(frame.imageWidth / 4);   // a sample needs no more
    if (!measured || (!colour && frame.hasCamera)) return;
    const std::array<int64_t, 3> grid{frame.imageWidth, frame.imageHeight, numGridPoints};
    if (std::exchange(grid_, grid) != grid) gridPoints_ = makeGridPoints(float(frame.imageWidth), float(frame.imageHeight), grid[2]);
    const PixelsF metres = AppSettings::useWeirdDepthOffset.get() ? ar::withoutOffset(measured->metres, frame.depthReading.offset) : measured->metres;
    const DepthPixels pixels(frame, *measured);
    std::vector<ParticleUniforms> particles(gridPoints_.size());   // outside the image or without depth: confidence 0
    for (size_t i = 0; i < gridPoints_.size(); ++i) {
        const Eigen::Vector2f& place = gridPoints_[i];
        ParticleUniforms& particle = particles[i];
        int x, y;
        if (pixels.find(place.x(), place.y(), x, y) && metres.at(x, y) > 0) {
            const float d = metres.at(x, y);
            auto neighbour = [&](int nx, int ny) {
                nx = std::clamp(nx, 0, metres.width - 1), ny = std::clamp(ny, 0, metres.height - 1);
                const float u = (float(nx) + pixels.shift) / pixels.sx - pixels.shift, v = (float(ny) + pixels.shift) / pixels.sy - pixels.shift;
                return toWorld(frame, u, v, metres.at(nx, ny));
            };
            const Eigen::Vector3f position = toWorld(frame, place.x(), place.y(), d);
            Eigen::Vector3f normal = (neighbour(x + 1, y) - neighbour(x - 1, y)).cross(neighbour(x, y - 1) - neighbour(x, y + 1)).normalized();
            if (normal.dot(frame.worldFromCamera.block<3, 1>(0, 3) - position) < 0) normal = -normal;
            for (int k = 0; k < 3; ++k) particle.position[k] = position[k], particle.normal[k] = normal.allFinite() ? normal[k] : 0;
            const int cx = colour ? std::clamp(int(place.x()) * colour->width / frame.imageWidth, 0, colour->width - 1) : 0;
            const int cy = colour ? std::clamp(int(place.y()) * colour->height / frame.imageHeight, 0, colour->height - 1) : 0;
            for (int k = 0; k < 3; ++k) particle.color[k] = colour ? float(colour->at(cx, cy, k)) / 255 : 0.6f;
            particle.confidence = float(measured->confidence.at(x, y)), particle.depth = measured->metres.at(x, y);
        }
    }
    ring.add(particles);
    lastCameraTransform_ = frame.worldFromCamera;
    ++integrated_;
    if (auto recorder = get(recorder_); recorder && recorder->sampled) recorder->sampled(std::move(particles));
}

void Renderer::drawPointCloud(PointRing& ring, view3d::Frame* picture, const ar::Frame& frame) {
    if (shouldReset.exchange(false)) ring.clear();
    if (recordingState == RecordingState::recording && shouldAccumulate(ring, frame)) accumulatePoints(ring, frame);
    if (picture) overlay_.addPoints(*picture, ring);
}

// ---- fusion

void Renderer::setupFusion(const ar::Frame& frame) {
    const ar::FrameContent::Depth* depth = frame.depth();
    if (!depth) return logLine(" >> NO Depth cannot setup fusion ");
    const bool dense = fusionMode == FusionMode::KinectFusion;
    FusionSetupArgs args = fusionSetup({depth->metres, {}, frame.intrinsics, frame.worldFromCamera}, {frame.imageWidth, frame.imageHeight}, voxel_size, dense);
    args.volume_size = volume_size();
    args.use_weird_depth_offset = AppSettings::useWeirdDepthOffset.get();
    integrationIntervalMs_ = dense ? (AppUI::isPhone() ? 250 : 125) : ovIntervalMs;

    std::shared_ptr<IFusion> engine;
    if (dense) {
        engine = std::make_shared<Fusion>();
        engine->setup(args);
    } else {
        auto hashed = std::make_shared<OVFusion>();
        hashed->setup(args);
        hashed->setMaxDepth(maxDepth_);
        hashed->setConfidenceThreshold(confidenceThreshold_);
        hashed->setDepthMaskMode(depthMaskMode());
        engine = hashed;
    }
    logFormat("%s  |  volume:      (%3i, %3i, %3i) ", dense ? " Setup Fusion with: " : " Setup OV Fusion with: ", args.volume_size.x(), args.volume_size.y(), args.volume_size.z());
    logFormat("  |  image size:   %4i  %4i ", args.image_width, args.image_height);
    logFormat("  |  depth size:   %4i  %4i ", args.depth_width, args.depth_height);
    logFormat("  |  render size:  %4i  %4i ", args.render_width, args.render_height);
    set(fusion_, std::move(engine));
}

bool Renderer::feed(IFusion& engine, const ar::Frame& frame) {
    const ar::FrameContent::Depth* depth = frame.depth();
    if (!depth || isPaused) return false;
    const auto* hashed = dynamic_cast<OVFusion*>(&engine);
    const bool taken = hashed
        ? engine.processARFrame({depth->metres, depth->confidence, frame.intrinsics, frame.worldFromCamera})
        : engine.processFrame(depth->metres, frame.worldFromCamera);
    integrated_ += taken;
    auto recorder = get(recorder_);
    if (taken && hashed && recorder && recorder->fused) recorder->fused(frame, *hashed);
    return taken;
}

void Renderer::integrateFrame(const ar::FramePtr& frame) {
    auto engine = fusion();
    if (!engine) return setupFusion(*frame);   // costs nothing until it is filled, so it needn't wait elsewhere
    auto hashed = std::dynamic_pointer_cast<OVFusion>(engine);
    if (!hashed) {
        feed(*engine, *frame);
    } else if (depthMaskMode() == DepthMaskModeSegmentation) {
        hashed->nullSaliencyBuffer();
        const ar::FrameContent::Depth* depth = frame->depth();
        if (!depth || depth->people.empty()) return;
        hashed->setSegmentationBuffer(depth->people);
        feed(*hashed, *frame);
    } else if (depthMaskMode() == DepthMaskModeSaliency) {
        if (!frame->hasColour() && frame->hasCamera) return;   // a replay has photographs of some frames only
        if (!isRunningSaliency_.exchange(true)) runSaliency(frame);
    } else {
        hashed->nullSaliencyBuffer();
        feed(*hashed, *frame);
    }
}

void Renderer::runSaliency(const ar::FramePtr& frame) {
    saliencyQueue_.async([this, frame] {
        const auto colour = frame->colour(ml::SaliencyModel::size);
        Result<PixelsF> map = colour ? saliency_(*colour) : Failure{"There are no pictures to find the object in"};
        if (auto engine = ovFusion()) {   // none any more when the scan was saved meanwhile
            auto recorder = get(recorder_);
            if (!map && recorder && recorder->unmasked) recorder->unmasked(map.reason());
            engine->setSaliencyBuffer(map ? std::move(*map) : PixelsF());   // never that of another picture
            feed(*engine, *frame);
        }
        isRunningSaliency_ = false;
    });
}

void Renderer::drawLimits(view3d::Frame& picture, const ar::Frame& frame) {
    // Before there is a surface: what lies too far away, or beside the disc or the box, is dark, as what is still missing.
    const ar::FrameContent::Depth* measured = frame.depth();
    if (!measured) {
        if (limits_) picture.backdrop.push_back(*limits_);
        return;
    }
    const bool dense = fusionMode == FusionMode::KinectFusion;
    const float disc = depthMaskMode() == DepthMaskModeCenter ? 0.2f : -1;
    const Eigen::Vector3f half = volume_size().cast<float>() * voxel_size / 2;
    const DepthPixels pixels(frame, *measured);
    Pixels8 dark(measured->metres.width, measured->metres.height, 4, missingShade);
    for (int y = 0; y < dark.height; ++y)
        for (int x = 0; x < dark.width; ++x) {
            const float u = (float(x) + pixels.shift) / pixels.sx - pixels.shift, v = (float(y) + pixels.shift) / pixels.sy - pixels.shift;
            const float d = measured->metres.at(x, y);
            float outside;   // metres, or a share of the picture
            if (dense) {
                // The volume begins half its depth in front of the camera.
                const Eigen::Vector3f place = frame.worldFromCamera.topLeftCorner<3, 3>().transpose() * (toWorld(frame, u, v, d) - frame.worldFromCamera.block<3, 1>(0, 3));
                outside = ((place + Eigen::Vector3f(0, 0, half.z())).cwiseAbs() - half).maxCoeff();
            } else {
                outside = d > 0 ? d - maxDepth_ : 1;
                if (disc >= 0) outside = std::max(outside, std::hypot(u / float(frame.imageWidth) - 0.5f, v / float(frame.imageHeight) - 0.5f) - disc);
            }
            dark.at(x, y, 3) = uint8_t(missingOpacity * std::clamp(outside / 0.02f + 0.5f, 0.f, 1.f));   // a soft border
        }
    view3d::DrawItem item = ar::overCamera(frame, std::make_shared<view3d::Texture>(std::move(dark), 1));
    item.material.translucent = true;
    limits_ = item;
    picture.backdrop.push_back(std::move(item));
}

void Renderer::drawVoxels(view3d::Frame* picture, const ar::FramePtr& frame) {
    if (recordingState == RecordingState::recording && !isPaused && frame->content->hasDepth()) {
        const double elapsed = (frame->time - lastIntegrationTime_) * 1000;
        if (elapsed >= integrationIntervalMs_ || elapsed < 0) {
            lastIntegrationTime_ = frame->time;
            integrateFrame(frame);
        }
    }
    if (!picture) return;
    if (auto engine = fusion()) {
        engine->surfacePrediction(frame->worldFromCamera);
        engine->finish();   // the picture must fit this frame
        if (Pixels8 seen = predictedPicture(*engine); !seen.empty()) {
            showMissing(seen);
            view3d::DrawItem item = ar::overCamera(*frame, std::make_shared<view3d::Texture>(std::move(seen), 1));
            item.material.translucent = true;
            picture->backdrop.push_back(std::move(item));
        }
    } else {
        drawLimits(*picture, *frame);
    }
    if (fusionMode == FusionMode::Kovrin) drawReferences(*picture);
}

}
