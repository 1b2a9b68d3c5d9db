#pragma once

#include "app/storage/Scan.h"
#include "platform/ar/Frame.h"
#include "platform/queues/BackgroundQueue.h"

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <vector>

namespace capture {

/// Keeps the frames of a recording: decides which, writes their images on a queue of its own while the
/// recording goes on, and their records at the end. Times are seconds on the session's clock.
/// Used on the main thread, but for `saveAllFramesToJsonFiles`, which runs once recording has ended.
class FrameSaver {
public:
    struct Pose {
        Eigen::Matrix4f worldFromCamera;
        double time;
    };

    FrameSaver();

    std::vector<CameraFrame> capturedFrames;
    int64_t currentFrameIndex = 0;
    std::deque<Pose> velocityPoses;          ///< the last five, newest first
    std::shared_ptr<Scan> currentScan;
    bool savingImagesEnabled = true, savingDepthEnabled = true, savingConfidenceEnabled = true;
    SerialQueue imageQueue;
    std::function<void(const std::string& reason)> writeFailed;   ///< once a recording, on the main thread

    void updateFrameIntervals(double imageIntervalMs);
    void configure(ScanMode mode);
    void startLocationUpdates();
    void stopCapture() { locating_ = false; }

    void addVelocityPose(const ar::Frame& frame);
    float averageVelocity() const;           ///< metres per second
    float averageAngularVelocity() const;    ///< radians per second
    bool shouldSaveFrame(const ar::Frame& frame) const;
    void saveFrame(const ar::FramePtr& frame, int64_t index, double time);
    /// Takes a fix for the next kept frame, unless it is too old.
    void handleLocationUpdate(const ar::Location& location);

    /// Whether the image queue has enough to do: the session then waits with its next frame.
    bool isFull() const { return imageQueue.pending() >= 12; }

    /// Writes the record of every frame, its camera moved by `offset`. The records in memory stay.
    Result<void> saveAllFramesToJsonFiles(const Eigen::Vector3f& offset) const;

private:
    bool imageDue(const ar::Frame& frame) const;
    bool depthDue(const ar::Frame& frame) const;
    void writeFrameImages(const std::filesystem::path& folder, int64_t index, const ar::Frame& frame, bool image, bool depth, bool upright);
    template <class Value> float weightedMean(Value value) const;

    double frameSaveIntervalMs_ = 500, depthSaveIntervalMs_ = 200;
    double lastImageCapture_ = -1e9, lastDepthCapture_ = -1e9;
    std::optional<ar::Location> lastLocationResult_;
    bool locating_ = false;
    std::shared_ptr<std::atomic<bool>> told_;   ///< a failure, in this recording
};

}
