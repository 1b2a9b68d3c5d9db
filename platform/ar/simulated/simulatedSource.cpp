// The simulated sensor as a source of frames.
#include "platform/ar/simulated/SceneryPainter.h"
#include "platform/ar/simulated/SimulatedWalk.h"

#include <cmath>

namespace ar {
namespace {
constexpr double frameInterval = 1.0 / 30;

// Holds what one frame needs and draws it only on request. Each call builds a new SimulatedSensor
// from a copy of the options, so one request can't affect the next. The shared scene lets the
// content outlive its source.
class SimulatedContent final : public FrameContent {
public:
    SimulatedContent(const SimulatedWalk& walk, const Eigen::Matrix4f& pose, const Eigen::Matrix4f& poseAtEnd, uint32_t frame)
        : scene_(walk.scene), options_(walk.sensor), pose_(pose), poseAtEnd_(poseAtEnd), frame_(frame) {}
    bool hasColour() const override { return true; }
    Pixels8 colour(int width) const override {
        SimulatedSensor::Options options = options_;
        // Both sizes are read from the unchanged options_, which keeps the shape: a 640 by 480
        // sensor asked for width 320 gives 320 * 480 / 640 = 240 rows.
        options.height = width * options_.height / options_.width, options.width = width;
        return SimulatedSensor(scene_, options).colour(pose_, frame_, &poseAtEnd_);
    }
    std::optional<Depth> depth(const DepthReading& reading) const override {
        SimulatedSensor::Options options = options_;
        options.offset = reading.offset, options.depthThroughCentres = reading.throughCentres;
        return SimulatedSensor(scene_, options).depth(pose_, frame_);
    }
    SceneryPtr scenery() const override { return sceneryOf(scene_); }

private:
    std::shared_ptr<const SimulatedScene> scene_;
    SimulatedSensor::Options options_;
    Eigen::Matrix4f pose_, poseAtEnd_;
    uint32_t frame_;
};

class SimulatedSource final : public FrameSource {
public:
    explicit SimulatedSource(const SimulatedWalk& walk) : walk_(walk), sensor_(walk.scene, walk.sensor) {}
    std::string place() const override { return "scene " + walk_.scene->name(); }
    std::optional<Moment> next() override {
        Moment moment;
        moment.time = double(count_) * frameInterval;
        // Steered walks fold time at this length: with 10 seconds of path, second 13 gives 10 -
        // |10 - 13| = 7, and second 20 is at the start again.
        const double whole = walk_.scene->pathSeconds();
        // A given length comes first, then steering, which has no end, then the path's own length.
        // count_ stays as it is here, so a finished source stays finished.
        if (moment.time > (walk_.seconds > 0 ? walk_.seconds : walk_.steering ? INFINITY : whole)) return {};
        // A sensor in somebody's hands goes on as long as that person wants: along the path, and back.
        const double where = walk_.still ? 0 : walk_.steering ? whole - std::abs(whole - std::fmod(moment.time, 2 * whole)) : moment.time;
        const bool steered = walk_.steering && walk_.steering->isTouched();
        // Steering moves on from the previous frame's pose. The path therefore stores its pose
        // here too, and the first steered frame starts where the path left off.
        pose_ = steered ? walk_.steering->advance(*walk_.scene, pose_, float(frameInterval)) : walk_.scene->handheldPose(where, walk_.path);
        moment.placeFromCamera = pose_;
        moment.intrinsics = sensor_.intrinsics(), moment.projection = sensor_.projection();
        moment.imageWidth = walk_.sensor.width, moment.imageHeight = walk_.sensor.height;
        moment.exposureDuration = sensor_.exposure(uint32_t(count_)) / 60, moment.cameraGrain = 0.1f * walk_.sensor.imageNoise;
        // A steered sensor has no known later pose, so both poses are the same and the frame shows
        // no movement.
        moment.content = std::make_shared<SimulatedContent>(walk_, pose_, steered ? pose_ : walk_.scene->handheldPose(where + walk_.sensor.motionBlur, walk_.path), uint32_t(count_));
        if (count_ % 30 == 0) moment.location = walk_.receiver.fix(moment.placeFromCamera.block<3, 1>(0, 3), moment.time);
        ++count_;
        return moment;
    }

private:
    SimulatedWalk walk_;
    SimulatedSensor sensor_;
    // Initialised from walk_, so it must be declared after it.
    Eigen::Matrix4f pose_ = walk_.scene->handheldPose(0, walk_.path);
    uint64_t count_ = 0;
};
}

std::unique_ptr<FrameSource> simulatedSource(const SimulatedWalk& walk) { return std::make_unique<SimulatedSource>(walk); }

}
