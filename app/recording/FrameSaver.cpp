#include "app/recording/FrameSaver.h"

#include "app/recording/Journal.h"
#include "app/storage/AppSettings.h"
#include "app/storage/FrameFiles.h"
#include "core/base/FewThreads.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/geometry/MatrixCoding.h"
#include "platform/ar/OrientationDetector.h"
#include "platform/queues/MainQueue.h"

#include <algorithm>
#include <atomic>
#include <cmath>

namespace capture {
namespace {
constexpr double originalDepthSaveIntervalMs = 200;

constexpr double halfAFrameMs = 1000.0 / 60;

// Frames come in steps, and one that falls short of the interval by a rounding error is due. A clock that went back
// belongs to another session.
bool passed(double intervalMs, double since, double now) { return now < since || (now - since) * 1000 > intervalMs - halfAFrameMs; }
}

FrameSaver::FrameSaver() { updateFrameIntervals(AppSettings::imageCaptureIntervalMs.get()); }

void FrameSaver::updateFrameIntervals(double imageIntervalMs) {
    frameSaveIntervalMs_ = imageIntervalMs;
    depthSaveIntervalMs_ = std::min(imageIntervalMs, originalDepthSaveIntervalMs);
    logFormat(" Set frame interval: %.2f   depth: %.2f", frameSaveIntervalMs_, depthSaveIntervalMs_);
}

void FrameSaver::begin(std::shared_ptr<Recording> begun) {
    recording = std::move(begun);
    currentFrameIndex = 0;
    velocityPoses.clear();
    told_ = toldFull_ = false;
    configure(recording->mode);
    if (!recording->scan) return;
    imageQueue.async([recording = recording] {
        recording->journal = std::make_shared<Journal>(*recording);
        recording->takeOverEarlier();
        (void)recording->scan->saveScanInfo();   // who gives it a title meanwhile finds a record
    });
}

void FrameSaver::configure(ScanMode mode) {
    savingDepthEnabled = savingConfidenceEnabled = mode == ScanMode::LowRes || mode == ScanMode::PointCloud;
}

void FrameSaver::startLocationUpdates() {
    locating_ = AppSettings::tagGpsDuringScan.get();
    lastLocationResult_.reset();
}

void FrameSaver::handleLocationUpdate(const ar::Location& location) {
    if (!locating_) return;
    logFormat("got location... accuracy: %.2f   age: %.2f s", location.horizontalAccuracy, location.age);
    if (location.age < 2) lastLocationResult_ = location;
}

void FrameSaver::addVelocityPose(const ar::Frame& frame) {
    if (frame.elsewhere) velocityPoses.clear();
    velocityPoses.push_front({frame.worldFromCamera, frame.time});
    if (velocityPoses.size() > 5) velocityPoses.pop_back();
}

template <class Value>
float FrameSaver::weightedMean(Value value) const {
    float sum = 0, weights = 0, weight = 1;
    for (size_t k = 0; k + 1 < velocityPoses.size(); ++k, weight *= 0.75f) {
        const float seconds = float(std::abs(velocityPoses[k].time - velocityPoses[k + 1].time));
        if (!(seconds > 0)) continue;   // no time, no speed
        sum += weight * value(velocityPoses[k].worldFromCamera, velocityPoses[k + 1].worldFromCamera) / seconds, weights += weight;
    }
    return weights > 0 ? sum / weights : 0;
}

float FrameSaver::averageVelocity() const {
    return weightedMean([](const Eigen::Matrix4f& a, const Eigen::Matrix4f& b) { return (a - b).block<3, 1>(0, 3).norm(); });
}

float FrameSaver::averageAngularVelocity() const {
    return weightedMean([](const Eigen::Matrix4f& a, const Eigen::Matrix4f& b) {
        return angleBetweenVectors(a.block<3, 1>(0, 2), b.block<3, 1>(0, 2));
    });
}

bool FrameSaver::imageDue(const ar::Frame& frame) const {
    return savingImagesEnabled && frame.hasColour() && (frame.recorded || passed(frameSaveIntervalMs_, lastImageCapture_, frame.time));
}
bool FrameSaver::depthDue(const ar::Frame& frame) const {
    return savingDepthEnabled && (frame.recorded || passed(depthSaveIntervalMs_, lastDepthCapture_, frame.time));
}

bool FrameSaver::shouldSaveFrame(const ar::Frame& frame) const {
    if (!imageDue(frame) && !depthDue(frame)) return false;
    return !savingDepthEnabled || frame.content->hasDepth();
}

void FrameSaver::saveFrame(const ar::FramePtr& frame, int64_t index, double time) {
    CameraFrame record;
    record.frame_index = index;
    record.time = time;
    record.cameraPoseARFrame = frame->worldFromCamera;
    record.intrinsics = frame->intrinsics;
    record.projectionMatrix = frame->projection;
    record.averageVelocity = averageVelocity();
    record.averageAngularVelocity = averageAngularVelocity();
    record.motionQuality = 1 - std::min(1.f, std::max(record.averageVelocity / 3.5f, record.averageAngularVelocity / 3.5f));
    record.cameraGrain = frame->cameraGrain;
    record.exposureDuration = frame->exposureDuration;
    if (lastLocationResult_) {
        const ar::Location& fix = *lastLocationResult_;
        record.hasGPS = true;
        record.latitude = fix.latitude, record.longitude = fix.longitude, record.altitude = fix.altitude;
        record.horizontalAccuracy = fix.horizontalAccuracy, record.verticalAccuracy = fix.verticalAccuracy;
        record.gpsTime = fix.time;
        lastLocationResult_.reset();   // one fix, one record
    }

    const bool image = imageDue(*frame);
    const bool depth = savingDepthEnabled && (image || depthDue(*frame)) && frame->content->hasDepth();
    if (image) lastImageCapture_ = frame->time;
    if (depth) lastDepthCapture_ = frame->time;
    if (!recording) return;
    const DeviceOrientation held = OrientationDetector::shared().deviceOrientation();
    const bool upright = held == DeviceOrientation::Portrait || held == DeviceOrientation::PortraitUpsideDown;
    imageQueue.async([this, recording = recording, record, frame, images = Images{image, depth, upright}] {
        bool written = true;
        const auto write = [&] { written = writeFrameImages(recording->scan->url, record.frame_index, *frame, images); };
        if (recording->scan && leavesCoresFree) withFewThreads(2, write);
        else if (recording->scan) write();
        if (!written) {
            recording->framesLost = true;
            return;
        }
        recording->frames.push_back(record);
        if (recording->journal) recording->journal->add(record);
    });
}

void FrameSaver::tell(const std::string& reason) {
    logLine("[capture] " + reason);
    const bool full = tellsOfFullDisk(reason);
    if ((full ? toldFull_ : told_).exchange(true)) return;
    MainQueue::shared().post(std::weak_ptr(alive_), [this, full, reason] {
        if (full && diskFull) diskFull();
        if (!full && writeFailed) writeFailed(reason);
    });
}

bool FrameSaver::writeFrameImages(const std::filesystem::path& folder, int64_t index, const ar::Frame& frame, Images images) {
    bool any = false;
    auto check = [&](const Result<void>& written) {
        if (written) any = true;
        else tell(written.reason());
        return bool(written);
    };
    if (auto colour = images.photograph ? frame.colour() : nullptr) check(writeFrameImage(folder, index, *colour, images.upright));
    else if (images.photograph) check(Failure{"The camera gave no picture for frame " + std::to_string(index)});
    if (!images.depth) return any;
    const ar::Depth* measured = frame.depth();
    if (!measured) {
        check(Failure{"The sensor gave no depth for frame " + std::to_string(index)});
        return any;
    }
    const bool written = check(writeDepthImage(folder, index, measured->metres));
    if (written && savingConfidenceEnabled && !measured->confidence.empty()) check(writeConfidenceImage(folder, index, measured->confidence));
    return any;
}

void FrameSaver::keepDepth(const std::shared_ptr<Recording>& kept, const ar::Frame& frame, PixelsF metres) {
    imageQueue.async([this, kept, depth = Journal::Depth{std::move(metres), frame.worldFromCamera, frame.intrinsics, {frame.imageWidth, frame.imageHeight}}] {
        if (!kept->journal) return;
        if (auto written = kept->journal->add(depth); !written) tell(written.reason());
    });
}

void FrameSaver::keepPoints(const std::shared_ptr<Recording>& kept, std::vector<ParticleUniforms> points) {
    imageQueue.async([kept, points = std::move(points)] { if (kept->journal) kept->journal->add(points); });
}

}
