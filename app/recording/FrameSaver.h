#pragma once

#include "app/recording/Recording.h"
#include "core/meshing/ParticleFile.h"
#include "platform/ar/Frame.h"
#include "platform/queues/BackgroundQueue.h"

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <vector>

namespace capture {

/// Keeps the frames of the running recording: decides which, and writes their images on a queue of its own, where
/// the recording and its journal then get the record. Times are seconds on the session's clock. Used on the main thread.
class FrameSaver {
public:
    struct Pose {
        Eigen::Matrix4f worldFromCamera;
        double time;
    };

    FrameSaver();

    std::shared_ptr<Recording> recording;    ///< gets the frames; null while there is none
    int64_t currentFrameIndex = 0;
    std::deque<Pose> velocityPoses;          ///< the last five, newest first
    bool savingImagesEnabled = true, savingDepthEnabled = true, savingConfidenceEnabled = true;
    std::atomic<bool> leavesCoresFree = false;   ///< a live picture needs them more than the images do
    // Both are called once a recording, on the main thread.
    std::function<void(const std::string& reason)> writeFailed;
    std::function<void()> diskFull;

    void updateFrameIntervals(double imageIntervalMs);
    /// Begins with the frames of a new recording, and with its journal.
    void begin(std::shared_ptr<Recording> recording);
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

    /// What the live engines have taken, for the journal. Called on their queue.
    void keepDepth(const std::shared_ptr<Recording>& recording, const ar::Frame& frame, PixelsF metres);
    void keepPoints(const std::shared_ptr<Recording>& recording, std::vector<ParticleUniforms> points);

private:
    struct Images {
        bool photograph, depth, upright;
    };
    bool imageDue(const ar::Frame& frame) const;
    bool depthDue(const ar::Frame& frame) const;
    /// Whether any of them was written.
    bool writeFrameImages(const std::filesystem::path& folder, int64_t index, const ar::Frame& frame, Images images);
    void tell(const std::string& reason);
    template <class Value> float weightedMean(Value value) const;

    double frameSaveIntervalMs_ = 500, depthSaveIntervalMs_ = 200;
    double lastImageCapture_ = -1e9, lastDepthCapture_ = -1e9;
    std::optional<ar::Location> lastLocationResult_;
    bool locating_ = false;
    std::atomic<bool> told_ = false, toldFull_ = false;   ///< in this recording
    std::shared_ptr<bool> alive_ = std::make_shared<bool>();

public:
    SerialQueue imageQueue;   ///< ends first
};

}
