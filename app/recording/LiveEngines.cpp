/*
 * Turns camera frames with depth into points or a fused surface, depending on the scan mode.
 * Frames enter through take, wait under a lock and are worked off in order on queue_, where takeIn
 * sends them to the point ring if there is one and otherwise to the fusion engine. The first frame
 * with depth sets that engine up from the settings remembered here. With the saliency mask,
 * prediction and fusion move on to saliencyQueue_, so finish has to wait for both queues, in that
 * order.
 */
#include "app/recording/LiveEngines.h"

#include "app/storage/AppSettings.h"
#include "core/Fusion/Fusion.h"
#include "core/base/Log.h"
#include "core/ml/SaliencyModel.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>

namespace capture {
namespace {
// Milliseconds between fused frames, about 15 a second.
constexpr double ovIntervalMs = 66.6;

// Where the depth image lies under a pixel of the colour image.
struct DepthPixels {
    // Held by reference, so the depth must outlive this struct.
    const ar::Depth& depth;
    float sx, sy, shift;
    DepthPixels(const ar::Frame& frame, const ar::Depth& depth)
        : depth(depth), sx(float(depth.metres.width) / float(frame.imageWidth)), sy(float(depth.metres.height) / float(frame.imageHeight)),
          shift(frame.depthReading.throughCentres ? 0.5f : 0) {}
    /// False outside the image.
    bool find(float u, float v, int& x, int& y) const {
        // Rounds to the nearest depth pixel. With 1920 colour and 256 depth columns, u = 1919
        // gives 255 when shift is 0.5, but 256 when it is 0, which is outside; hence the check
        // below.
        x = int(std::floor((u + shift) * sx - shift + 0.5f)), y = int(std::floor((v + shift) * sy - shift + 0.5f));
        return x >= 0 && y >= 0 && x < depth.metres.width && y < depth.metres.height;
    }
};

// The camera looks along its negative z axis with y up, while v grows downwards, hence the two
// minus signs. The principal point at depth 2 becomes (0, 0, -2) before it is turned and moved
// into the world.
Eigen::Vector3f toWorld(const ar::Frame& frame, float u, float v, float depth) {
    const Eigen::Matrix3f& k = frame.intrinsics;
    const Eigen::Vector3f point((u - k(0, 2)) / k(0, 0) * depth, -(v - k(1, 2)) / k(1, 1) * depth, -depth);
    return frame.worldFromCamera.topLeftCorner<3, 3>() * point + frame.worldFromCamera.block<3, 1>(0, 3);
}
}

// The shared pointer lets copies of the function use one model.
LiveEngines::LiveEngines() : saliency_([model = std::make_shared<ml::SaliencyModel>()](const Pixels8& rgb) { return model->predict(rgb); }) {}

// Like the two setters below, keeps the value for the engine that setupFusion makes later and
// passes it on to one that already runs.
void LiveEngines::setConfidenceThreshold(int confidence) {
    confidenceThreshold_ = confidence;
    if (auto engine = ovFusion()) engine->setConfidenceThreshold(confidence);
}
void LiveEngines::setMaxDepth(float metres) {
    maxDepth_ = metres;
    if (auto engine = ovFusion()) engine->setMaxDepth(metres);
}
void LiveEngines::setDepthMaskMode(DepthMaskMode mode) {
    depthMaskMode_ = mode;
    if (auto engine = ovFusion()) engine->setDepthMaskMode(mode);
}

// Null when no engine was set up. Afterwards integrateFrame finds none and sets up another from
// the next frame with depth that it gets.
std::shared_ptr<IFusion> LiveEngines::takeFusion() {
    ovFusion_.store({});
    return fusion_.exchange(nullptr);
}

void LiveEngines::allocateParticlesBuffer() {
    particles_ = mode == ScanMode::PointCloud ? std::make_shared<PointRing>() : nullptr;   // the old one may still be being saved
    // Set after the ring: take lets frames through from here on, and takeIn chooses between points
    // and fusion by whether a ring exists, not by the mode.
    recordingState = RecordingState::recording;
}

void LiveEngines::take(const ar::FramePtr& frame) {
    // Clearing runs on the queue so that it can't cut into accumulatePoints. It comes before the
    // checks below, so a pause doesn't hold it up.
    if (shouldReset.exchange(false)) queue_.async([points = particles()] { if (points) points->clear(); });
    if (mode == ScanMode::LowRes || recordingState != RecordingState::recording || isPaused || !frame->content->hasDepth()) return;
    std::lock_guard lock(mutex_);
    // Frames still waiting mean that a block is already posted which will fetch them, so no second
    // one is needed.
    const bool posted = !next_.empty();
    // If live frames A, B and C arrive while the queue is busy, only C is left; recorded ones all
    // stay.
    if (posted && !next_.back()->recorded) next_.back() = frame;
    else next_.push_back(frame);
    if (posted) return;
    queue_.async([this] {
        std::unique_lock taking(mutex_);
        // Emptied under the lock, so the next take posts a new block; the slow work then runs
        // without the lock and doesn't hold up the caller of take.
        const std::deque<ar::FramePtr> frames = std::exchange(next_, {});
        taking.unlock();
        for (const ar::FramePtr& next : frames) takeIn(next);
    });
}

// The order matters: work on queue_ may still post to saliencyQueue_, and both may feed the
// engine.
void LiveEngines::finish() {
    queue_.wait();
    saliencyQueue_.wait();
    if (auto engine = fusion()) engine->finish();
}

void LiveEngines::takeIn(const ar::FramePtr& frame) {
    if (const auto points = particles()) {
        if (shouldAccumulate(*points, *frame)) accumulatePoints(*points, *frame);
        return;
    }
    // A negative interval passes, or a clock that starts again lower would block fusion until it
    // caught up. At 30 frames a second and 66.6 ms, 33.3 is too early and 66.7 is enough, so every
    // second frame is taken.
    const double elapsed = (frame->time - lastIntegrationTime_) * 1000;
    if (elapsed >= 0 && elapsed < integrationIntervalMs_) return;
    lastIntegrationTime_ = frame->time;
    integrateFrame(frame);
}

// ---- points

std::vector<Eigen::Vector2f> LiveEngines::makeGridPoints(float width, float height, int64_t count) {
    // The number of points is only near count: 1920 x 1440 and 900 give a step of 55.4, so 35
    // columns and 26 rows, 910 points. Odd rows are shifted by half a step, which puts their last
    // point at 1939.9, outside the picture.
    const float step = std::sqrt(width * height / float(count));
    const int columns = int(std::round(width / step)), rows = int(std::round(height / step));
    std::vector<Eigen::Vector2f> points;
    for (int i = 0; i < rows; ++i)
        for (int j = 0; j < columns; ++j) points.push_back({step * (float(j) + 0.5f) + (i % 2 ? step / 2 : 0), step * (float(i) + 0.5f)});
    return points;
}

bool LiveEngines::shouldAccumulate(const PointRing& ring, const ar::Frame& frame) const {
    if (ring.points().empty()) return true;
    const Eigen::Matrix4f &now = frame.worldFromCamera, &last = lastCameraTransform_;
    // Column 2 is the camera's z axis, so the dot product is the cosine of the turn; rolling about
    // the view doesn't count. A move of 1 cm gives 0.0001 and is too little, 3 cm give 0.0009. The
    // comparison is with the last frame that was used, so slow movement adds up.
    return now.col(2).dot(last.col(2)) <= cameraRotationThreshold || (now - last).col(3).squaredNorm() >= cameraTranslationThreshold;
}

void LiveEngines::accumulatePoints(PointRing& ring, const ar::Frame& frame) {
    const ar::Depth* measured = frame.depth();
    const auto colour = frame.colour(frame.imageWidth / 4);   // a sample needs no more
    if (!measured || (!colour && frame.hasCamera)) return;
    const std::array<int64_t, 3> grid{frame.imageWidth, frame.imageHeight, numGridPoints};
    // The grid is computed again only when the picture's size or the wanted number changes.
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
                // The reverse of DepthPixels::find, from a depth pixel back to the colour image
                // that the intrinsics belong to.
                const float u = (float(nx) + pixels.shift) / pixels.sx - pixels.shift, v = (float(ny) + pixels.shift) / pixels.sy - pixels.shift;
                return toWorld(frame, u, v, metres.at(nx, ny));
            };
            const Eigen::Vector3f position = toWorld(frame, place.x(), place.y(), d);
            // Two directions along the surface, across and up, whose cross product stands at right
            // angles to it. The next line turns it towards the camera.
            Eigen::Vector3f normal = (neighbour(x + 1, y) - neighbour(x - 1, y)).cross(neighbour(x, y - 1) - neighbour(x, y + 1)).normalized();
            if (normal.dot(frame.worldFromCamera.block<3, 1>(0, 3) - position) < 0) normal = -normal;
            for (int k = 0; k < 3; ++k) particle.position[k] = position[k], particle.normal[k] = normal.allFinite() ? normal[k] : 0;
            // Multiplied before dividing, since these are whole numbers: 1919 * 480 / 1920 is 479,
            // while 1919 / 1920 would be 0.
            const int cx = colour ? std::clamp(int(place.x()) * colour->width / frame.imageWidth, 0, colour->width - 1) : 0;
            const int cy = colour ? std::clamp(int(place.y()) * colour->height / frame.imageHeight, 0, colour->height - 1) : 0;
            for (int k = 0; k < 3; ++k) particle.color[k] = colour ? float(colour->at(cx, cy, k)) / 255 : 0.6f;
            // Keeps the depth as measured, even where the position was computed without the
            // offset.
            particle.confidence = float(measured->confidence.at(x, y)), particle.depth = measured->metres.at(x, y);
        }
    }
    ring.add(particles);
    lastCameraTransform_ = frame.worldFromCamera;
    ++integrated_;
    // A local copy keeps the recorder alive if another is set meanwhile. The points are moved out,
    // so this must stay after ring.add.
    if (const std::shared_ptr<Recorder> recorder = recorder_; recorder && recorder->sampled) recorder->sampled(std::move(particles));
}

// ---- fusion

void LiveEngines::setupFusion(const ar::Frame& frame) {
    const ar::Depth* depth = frame.depth();
    if (!depth) return logLine(" >> NO Depth cannot setup fusion ");
    const bool dense = mode == ScanMode::BasicFusion;
    FusionSetupArgs args = fusionSetup({depth->metres, {}, frame.intrinsics, frame.worldFromCamera}, {frame.imageWidth, frame.imageHeight}, voxel_size, dense);
    args.volume_size = volume_size();
    args.use_weird_depth_offset = AppSettings::useWeirdDepthOffset.get();
    integrationIntervalMs_ = dense ? (AppUI::isPhone() ? 250 : 125) : ovIntervalMs;

    const auto hashed = dense ? nullptr : std::make_shared<OVFusion>();
    const std::shared_ptr<IFusion> engine = dense ? std::make_shared<Fusion>() : std::shared_ptr<IFusion>(hashed);
    engine->setup(args);
    if (hashed) {
        hashed->setMaxDepth(maxDepth_);
        hashed->setConfidenceThreshold(confidenceThreshold_);
        hashed->setDepthMaskMode(depthMaskMode());
    }
    logFormat("%s  |  volume:      (%3i, %3i, %3i) ", dense ? " Setup Fusion with: " : " Setup OV Fusion with: ", args.volume_size.x(), args.volume_size.y(), args.volume_size.z());
    logFormat("  |  image size:   %4i  %4i ", args.image_width, args.image_height);
    logFormat("  |  depth size:   %4i  %4i ", args.depth_width, args.depth_height);
    logFormat("  |  render size:  %4i  %4i ", args.render_width, args.render_height);
    // Stored only once fully set up, and before fusion_, so that who sees the new engine there
    // finds it here too.
    ovFusion_ = hashed;
    fusion_ = engine;
}

// Runs on queue_ or, with the saliency mask, on saliencyQueue_. The pause is checked again because
// the frame may have waited since take. What the engine refuses is neither counted nor recorded.
void LiveEngines::feed(IFusion& engine, const ar::Frame& frame) {
    const ar::Depth* depth = frame.depth();
    if (!depth || isPaused || !engine.integrate({depth->metres, depth->confidence, frame.intrinsics, frame.worldFromCamera})) return;
    ++integrated_;
    const std::shared_ptr<Recorder> recorder = recorder_;
    if (const auto hashed = ovFusion(); hashed && recorder && recorder->fused) recorder->fused(frame, *hashed);
}

void LiveEngines::integrateFrame(const ar::FramePtr& frame) {
    const auto engine = fusion();
    if (!engine) return setupFusion(*frame);   // costs nothing until it is filled, so it needn't wait elsewhere
    const auto hashed = ovFusion();
    if (hashed && depthMaskMode() == DepthMaskModeSaliency) {
        if (!frame->hasColour() && frame->hasCamera) return;   // a replay has photographs of some frames only
        // One prediction at a time; frames that come while it runs are dropped.
        if (!isRunningSaliency_.exchange(true)) runSaliency(frame);
        return;
    }
    // The mode can change during a recording, and a map from before must not mask this frame.
    if (hashed) hashed->nullSaliencyBuffer();
    if (hashed && depthMaskMode() == DepthMaskModeSegmentation) {
        const ar::Depth* depth = frame->depth();
        if (!depth || depth->people.empty()) return;
        hashed->setSegmentationBuffer(depth->people);
    }
    feed(*engine, *frame);
}

// The frame is fused here, after its prediction, so that the map and the depth belong to the same
// moment.
void LiveEngines::runSaliency(const ar::FramePtr& frame) {
    saliencyQueue_.async([this, frame] {
        const auto colour = frame->colour(ml::SaliencyModel::size);
        Result<PixelsF> map = colour ? saliency_(*colour) : Failure{"There are no pictures to find the object in"};
        if (auto engine = ovFusion()) {   // none any more when the scan was saved meanwhile
            const std::shared_ptr<Recorder> recorder = recorder_;
            if (!map && recorder && recorder->unmasked) recorder->unmasked(map.reason());
            engine->setSaliencyBuffer(map ? std::move(*map) : PixelsF());   // never that of another picture
            feed(*engine, *frame);
        }
        // Cleared last and on every path, or no further frame would be fused with this mask.
        isRunningSaliency_ = false;
    });
}

}
