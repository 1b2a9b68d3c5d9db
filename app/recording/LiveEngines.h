#pragma once

#include "app/recording/PointRing.h"
#include "app/storage/ScanInfo.h"
#include "core/Fusion/OVFusion.h"
#include "platform/ar/Frame.h"
#include "platform/queues/BackgroundQueue.h"

#include <array>
#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>

namespace capture {

/// What grows with a recording: the fused surface of the modes `HighRes` and `BasicFusion`, or the points of `PointCloud`.
/// Frames are taken in on a queue of its own. Members are set on the main thread.
class LiveEngines {
public:
    enum class RecordingState { waitingToRecord, recording, recordingComplete };

    static constexpr float cameraRotationThreshold = 0.99939084f;   ///< cosine of 2 degrees
    static constexpr float cameraTranslationThreshold = 0.0004f;    ///< square metres: 2 cm

    LiveEngines();
    ~LiveEngines() { finish(); }

    std::atomic<ScanMode> mode = ScanMode::LowRes;
    std::atomic<RecordingState> recordingState = RecordingState::waitingToRecord;
    std::atomic<bool> isPaused = false;       ///< the recording takes nothing in
    std::atomic<float> voxel_size = 0.009f;   ///< metres, of the next engine
    std::atomic<int32_t> volumeWidth = 512, volumeHeight = 400;   ///< voxels, of the next engine
    Eigen::Vector3i volume_size() const { return {volumeWidth, volumeHeight, volumeWidth}; }
    std::atomic<int64_t> numGridPoints = 900;   ///< taken of each picture
    std::atomic<bool> shouldReset = false;      ///< the next frame empties the points

    int confidenceThreshold() const { return confidenceThreshold_; }
    void setConfidenceThreshold(int confidence);
    float maxDepth() const { return maxDepth_; }
    void setMaxDepth(float metres);
    DepthMaskMode depthMaskMode() const { return DepthMaskMode(depthMaskMode_.load()); }
    void setDepthMaskMode(DepthMaskMode mode);

    /// Null until a recording has its first depth.
    std::shared_ptr<IFusion> fusion() const { return fusion_; }
    std::shared_ptr<OVFusion> ovFusion() const { return ovFusion_; }   ///< null for the other engine
    /// Hands the engine over; the next recording gets a new one.
    std::shared_ptr<IFusion> takeFusion();
    /// The points of the last recording, which stay; null before the first.
    std::shared_ptr<PointRing> particles() const { return particles_; }

    /// Finds the object that a picture is about: 0.5 and more for it, less for the rest. Called on a queue of its own.
    /// A picture without an answer is fused whole.
    using Saliency = std::function<Result<PixelsF>(const Pixels8& rgb)>;
    /// By default a `SaliencyModel`.
    void setSaliency(Saliency saliency) { saliency_ = std::move(saliency); }

    /// Hears what is taken of a recording, on queues of the engines.
    struct Recorder {
        std::function<void(const ar::Frame& frame, const OVFusion& engine)> fused;
        std::function<void(std::vector<ParticleUniforms> points)> sampled;
        std::function<void(const std::string& reason)> unmasked;   ///< a frame was fused whole though only the object was wanted
    };
    void setRecorder(Recorder recorder) { recorder_ = std::make_shared<Recorder>(std::move(recorder)); }

    /// Marks the start of a recording, with no points yet.
    void allocateParticlesBuffer();
    /// Gives a running recording a frame. While the engines are busy the newest waits, and of a replay each one. The surface
    /// of the mode `LowRes` comes from the session.
    void take(const ar::FramePtr& frame);
    /// Returns when everything given so far is taken in.
    void finish();
    size_t framesIntegrated() const { return integrated_; }

    /// The places on the camera image where points are taken, in pixels.
    static std::vector<Eigen::Vector2f> makeGridPoints(float width, float height, int64_t count = 900);

    /// Who draws what the engines have works here too, so that nothing changes under a picture.
    SerialQueue& queue() { return queue_; }

private:
    void takeIn(const ar::FramePtr& frame);
    void setupFusion(const ar::Frame& frame);
    void integrateFrame(const ar::FramePtr& frame);
    void feed(IFusion& engine, const ar::Frame& frame);
    void runSaliency(const ar::FramePtr& frame);
    bool shouldAccumulate(const PointRing& ring, const ar::Frame& frame) const;
    void accumulatePoints(PointRing& ring, const ar::Frame& frame);

    std::mutex mutex_;
    std::deque<ar::FramePtr> next_;   ///< wait for the queue
    std::atomic<std::shared_ptr<IFusion>> fusion_;
    std::atomic<std::shared_ptr<OVFusion>> ovFusion_;   ///< the same engine, when it is one
    std::atomic<std::shared_ptr<PointRing>> particles_;
    std::atomic<std::shared_ptr<Recorder>> recorder_;
    Saliency saliency_;
    std::atomic<int> confidenceThreshold_ = 2, depthMaskMode_ = 0;
    std::atomic<float> maxDepth_ = 2;
    std::atomic<bool> isRunningSaliency_ = false;
    std::atomic<size_t> integrated_ = 0;
    double lastIntegrationTime_ = -1e9, integrationIntervalMs_ = 0;

    std::array<int64_t, 3> grid_{};                ///< the picture's width and height, and the points that are wanted of it
    std::vector<Eigen::Vector2f> gridPoints_;
    Eigen::Matrix4f lastCameraTransform_ = Eigen::Matrix4f::Identity();

    SerialQueue saliencyQueue_, queue_;            ///< end first
};

}
