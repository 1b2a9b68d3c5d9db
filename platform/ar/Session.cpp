#include "platform/ar/Session.h"

#include "core/geometry/PoseFiles.h"
#include "platform/ar/SceneReconstruction.h"
#include "platform/ar/SurfaceFinder.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <algorithm>
#include <random>
#include <utility>

namespace ar {
namespace {
constexpr uint64_t settling = 8;         // frames until tracking is good
constexpr uint64_t mapping = 60;         // frames of good tracking until the place is mapped
constexpr uint64_t reconstructEvery = 4; // frames
constexpr float fastTurn = 4.5f, calmTurn = 2.5f, impossibleTurn = 40;   // radians a second

// Gravity fixes which way is up; heading and position are the session's own.
Eigen::Matrix4f drawOrigin(uint32_t seed) {
    std::mt19937 random(seed ? seed : std::random_device{}());
    std::uniform_real_distribution<float> range(-1, 1);
    Eigen::Affine3f origin = Eigen::Translation3f(range(random), 1.3f + 0.1f * range(random), range(random)) *
                             Eigen::AngleAxisf(float(M_PI) * range(random), Eigen::Vector3f::UnitY());
    return origin.matrix();
}
}

PixelsF withoutOffset(PixelsF metres, Offset offset) {
    for (float& depth : metres.data) {
        if (!(depth > 0)) continue;
        if (offset == Offset::Constant) depth -= 0.035f;
        if (offset == Offset::Fading) depth += DepthOffsetCorrection(depth, -0.035f);
    }
    return metres;
}

std::shared_ptr<const Pixels8> Frame::colour(int width) const {
    if (!content->hasColour()) return nullptr;
    if (width <= 0 || width > imageWidth) width = imageWidth;
    std::lock_guard lock(mutex_);
    auto& made = colours_[width];
    if (!made) made = std::make_shared<const Pixels8>(content->colour(width));
    return made->empty() ? nullptr : made;
}

const Depth* Frame::depth() const {
    std::call_once(depthMade_, [this] { depth_ = content->depth(depthReading); });
    return depth_ ? &*depth_ : nullptr;
}

Session::Session(std::unique_ptr<FrameSource> source, uint32_t origin) : source_(std::move(source)), placeFromWorld_(!origin && source_->isTracked() ? Eigen::Matrix4f(Eigen::Matrix4f::Identity()) : drawOrigin(origin)) {}
Session::~Session() = default;

void Session::run(const Configuration& configuration, const Options& options) {
    const bool sameMap = configuration.initialWorldMap && configuration_.initialWorldMap &&
                         configuration.initialWorldMap->placeFromWorld == configuration_.initialWorldMap->placeFromWorld;
    if (!source_->failure().empty()) source_->restart();
    if (options.resetTracking) frames_ = normalFrames_ = 0, recovering_ = 0;
    if (options.removeExistingAnchors) removeAnchors();
    if (configuration.initialWorldMap && (!sameMap || options.resetTracking)) relocalizing_ = true, frames_ = normalFrames_ = 0;
    if (!configuration.initialWorldMap) relocalizing_ = false;
    if (!configuration.sceneReconstruction) reconstruction_.reset();
    else if (!reconstruction_ || options.resetSceneReconstruction) {
        reconstruction_ = std::make_shared<SceneReconstruction>();
        if (current_ && current_->recorded && current_->tracking == Tracking::Normal && !relocalizing_) reconstruction_->add(current_, !keepsPace_);
    }
    if (!configuration.planeDetection) surfaces_.reset(), surface_.reset();
    else if (!surfaces_) surfaces_ = std::make_unique<SurfaceFinder>();
    configuration_ = configuration;
}

FramePtr Session::next() {
    std::optional<FrameSource::Moment> moment = source_->next();
    if (!moment) return nullptr;
    ++frames_;
    const bool tracked = source_->isTracked();
    if (relocalizing_ && hasLookedAround() && configuration_.initialWorldMap->place == source_->place()) {
        placeFromWorld_ = configuration_.initialWorldMap->placeFromWorld;
        relocalizing_ = false;
        if (reconstruction_) reconstruction_ = std::make_shared<SceneReconstruction>();   // the old one lies elsewhere
        if (surfaces_) surfaces_ = std::make_unique<SurfaceFinder>(), surface_.reset();
    }
    auto frame = std::make_shared<Frame>();
    frame->time = moment->time;
    frame->worldFromPlace = placeFromWorld_.inverse();
    frame->worldFromCamera = frame->worldFromPlace * moment->placeFromCamera;
    frame->intrinsics = moment->intrinsics, frame->projection = moment->projection;
    frame->imageWidth = moment->imageWidth, frame->imageHeight = moment->imageHeight;
    frame->exposureDuration = moment->exposureDuration, frame->cameraGrain = moment->cameraGrain;
    const bool recovers = recovering_ && recovering_--;
    const auto limit = tracked ? std::nullopt : findLimit(*frame);
    frame->tracking = relocalizing_ || recovers ? Tracking::Relocalizing : limit ? Tracking::Limited : Tracking::Normal;
    frame->limit = limit.value_or(TrackingLimit::Initializing);
    // What was mapped stays so while the sensor is swung about.
    if (frame->tracking == Tracking::Normal) ++normalFrames_;
    else if (frame->tracking == Tracking::Relocalizing || frame->limit == TrackingLimit::Initializing) normalFrames_ = 0;
    frame->mapped = normalFrames_ >= (tracked ? 1 : mapping);
    frame->recorded = moment->recorded, frame->elsewhere = moment->elsewhere, frame->hasCamera = moment->hasCamera;
    frame->location = moment->location;
    frame->depthReading = configuration_.depth;
    frame->content = moment->content;
    if (reconstruction_) {
        if (frame->tracking == Tracking::Normal && (frame->recorded || frames_ % reconstructEvery == 0)) reconstruction_->add(frame, !keepsPace_);
        frame->meshAnchors = reconstruction_->anchors();
    }
    const FramePtr before = std::exchange(current_, frame);
    if (observer_ && (!before || before->tracking != frame->tracking || before->limit != frame->limit)) observer_->trackingChanged(*frame);
    if (surfaces_) findSurfaces(frame);
    return frame;
}

/// What keeps a sensor from finding its way by what it sees.
std::optional<TrackingLimit> Session::findLimit(const Frame& frame) {
    if (current_ && frame.time > current_->time) {
        const auto seconds = float(frame.time - current_->time);
        const Eigen::Matrix3f turn = current_->worldFromCamera.topLeftCorner<3, 3>().transpose() * frame.worldFromCamera.topLeftCorner<3, 3>();
        const float speed = Eigen::AngleAxisf(turn).angle() / seconds;
        if (speed < impossibleTurn) turning_ += (speed - turning_) * std::min(seconds / 0.2f, 1.f);   // else it is another sensor
    }
    swinging_ = turning_ > (swinging_ ? calmTurn : fastTurn);
    if (frames_ < settling) return TrackingLimit::Initializing;
    if (swinging_) return TrackingLimit::ExcessiveMotion;
    if (surfaces_ && !surfaces_->seesDetail()) return TrackingLimit::InsufficientFeatures;
    return {};
}

void Session::findSurfaces(const FramePtr& frame) {
    if (frame->tracking == Tracking::Relocalizing) return;
    surfaces_->add(frame, !keepsPace_);
    if (frame->tracking != Tracking::Normal) return;
    updatePlanes();
    const auto before = std::exchange(surface_, surfaces_->surface());
    if (surface_ != before) updateRaycasts();
}

/// What is seen again makes its anchor better, and may show that two anchors are one.
void Session::updatePlanes() {
    for (const SeenPlane& plane : surfaces_->takePlanes()) {
        auto known = std::find_if(anchors_.begin(), anchors_.end(), [&](const Anchor& anchor) { return isSame(anchor, plane); });
        if (known == anchors_.end()) {
            add(anchorOf(plane));
            continue;
        }
        Anchor better = merged(*known, plane);
        const auto other = std::find_if(known + 1, anchors_.end(), [&](const Anchor& anchor) { return anchor.plane && isSame(better, asSeen(anchor)); });
        const std::optional<Anchor> absorbed = other != anchors_.end() ? std::optional(*other) : std::nullopt;
        if (absorbed) better = merged(better, asSeen(*absorbed));
        *known = better;
        if (observer_) observer_->anchorUpdated(better);
        if (absorbed) remove(*absorbed);
    }
}

void Session::add(const Anchor& anchor) {
    anchors_.push_back(anchor);
    if (observer_) observer_->anchorAdded(anchor);
}

void Session::remove(const Anchor& anchor) {
    const auto at = std::find_if(anchors_.begin(), anchors_.end(), [&](const Anchor& other) { return other.id == anchor.id; });
    if (at == anchors_.end()) return;
    const Anchor removed = *at;   // the observer may change the list
    anchors_.erase(at);
    if (observer_) observer_->anchorRemoved(removed);
}

void Session::removeAnchors() {
    for (const Anchor& anchor : std::vector(anchors_)) remove(anchor);
}

void Session::interrupt() {
    if (std::exchange(interrupted_, true)) return;
    if (observer_) observer_->interrupted();
}

void Session::endInterruption() {
    if (!std::exchange(interrupted_, false)) return;
    recovering_ = source_->isTracked() ? 1 : recognising;
    if (observer_) observer_->interruptionEnded();
}

std::optional<WorldMap> Session::currentWorldMap() const {
    if (!current_ || !current_->mapped) return {};
    return WorldMap{source_->place(), placeFromWorld_};
}

std::unique_ptr<FrameSource> noSource() {
    struct Nothing final : FrameSource {
        std::string place() const override { return {}; }
        std::optional<Moment> next() override { return {}; }
    };
    return std::make_unique<Nothing>();
}

}
