#pragma once

#include "app/recording/Overlay.h"
#include "core/Fusion/OVFusion.h"
#include "core/geometry/SimpleMesh.h"
#include "platform/ar/Frame.h"
#include "platform/queues/BackgroundQueue.h"

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>

namespace capture {

/// The live view of a capture, and the engines that grow with it: every refresh it feeds the current frame to
/// the fusion or the point cloud of a running recording, and draws what was captured over the camera image.
/// Members are set on the main thread; drawing runs on a queue of its own.
class Renderer {
public:
    enum class RecordingState { waitingToRecord, recording, recordingComplete };
    enum class MeshVizMode { normalsAndWireframe, phong, pointCloud, voxels };
    enum class FusionMode { Kovrin, KinectFusion };   ///< OVFusion, Fusion

    static constexpr float cameraRotationThreshold = 0.99939084f;   ///< cosine of 2 degrees
    static constexpr float cameraTranslationThreshold = 0.0004f;    ///< square metres: 2 cm

    Renderer();
    ~Renderer();

    std::atomic<FusionMode> fusionMode = FusionMode::Kovrin;
    std::atomic<MeshVizMode> vizMode = MeshVizMode::normalsAndWireframe;
    std::atomic<RecordingState> recordingState = RecordingState::waitingToRecord;
    std::atomic<bool> isPaused = false;       ///< the recording takes nothing in
    std::atomic<float> voxel_size = 0.009f;   ///< metres, of the next engine
    std::atomic<int32_t> volumeWidth = 512, volumeHeight = 400;   ///< voxels, of the next engine
    Eigen::Vector3i volume_size() const { return {volumeWidth, volumeHeight, volumeWidth}; }
    std::atomic<int64_t> numGridPoints = 900;   ///< taken of each picture
    std::atomic<float> rgbLightness = 1, tweenedRgbLightness = 1;
    std::atomic<bool> shouldReset = false;
    std::atomic<ImageSize> viewport = ImageSize{960, 720};   ///< pixels of the picture, which the camera image fills

    int confidenceThreshold() const { return confidenceThreshold_; }
    void setConfidenceThreshold(int confidence);
    float maxDepth() const { return maxDepth_; }
    void setMaxDepth(float metres);
    DepthMaskMode depthMaskMode() const { return DepthMaskMode(depthMaskMode_.load()); }
    void setDepthMaskMode(DepthMaskMode mode);

    std::shared_ptr<IFusion> fusion() const;
    std::shared_ptr<OVFusion> ovFusion() const;   ///< null for the other engine
    void releaseFusion() { takeFusion(); }
    /// Hands the engine over; the next recording gets a new one.
    std::shared_ptr<IFusion> takeFusion();

    std::shared_ptr<Reference> mergeMesh() const { return get(mergeMesh_); }
    std::shared_ptr<Reference> mergeCloud() const { return get(mergeCloud_); }
    void setMergeMesh(std::shared_ptr<Reference> mesh) { set(mergeMesh_, std::move(mesh)); }
    void setMergeCloud(std::shared_ptr<Reference> cloud) { set(mergeCloud_, std::move(cloud)); }

    /// Finds the object that a picture is about: 0.5 and more for it, less for the rest. Called on a queue of its own.
    /// A picture without an answer is fused whole.
    using Saliency = std::function<Result<PixelsF>(const Pixels8& rgb)>;
    /// By default a `SaliencyModel`.
    void setSaliency(Saliency saliency) { saliency_ = std::move(saliency); }

    /// Marks the start of a recording: empties the points and fades the camera image.
    void allocateParticlesBuffer();
    /// The points of the last recording, which stay in the view; null before the first.
    std::shared_ptr<PointRing> particles() const { return get(particles_); }

    /// Hears what the engines take of a recording, on queues of the renderer.
    struct Recorder {
        std::function<void(const ar::Frame& frame, const OVFusion& engine)> fused;
        std::function<void(std::vector<ParticleUniforms> points)> sampled;
        std::function<void(const std::string& reason)> unmasked;   ///< a frame was fused whole though only the object was wanted
    };
    void setRecorder(Recorder recorder) { set(recorder_, std::make_shared<Recorder>(std::move(recorder))); }

    /// Who looks at the view. `wants` is called on the drawing queue, `shows` on the thread that draws.
    struct Viewer {
        std::function<bool(const ar::Frame& frame)> wants;   ///< pictures of other frames aren't drawn
        std::function<void(view3d::Picture picture, const ar::Frame& frame)> shows;
    };
    void setViewer(Viewer viewer) { set(viewer_, std::make_shared<Viewer>(std::move(viewer))); }

    /// One refresh of the view. While the last one is still being drawn the newest frame waits.
    void update(const ar::FramePtr& frame);
    /// Returns when nothing is being drawn or fused.
    void finish();
    size_t picturesDrawn() const { return frameIndex_; }
    size_t framesIntegrated() const { return integrated_; }

    /// The places on the camera image where points are taken, in pixels.
    static std::vector<Eigen::Vector2f> makeGridPoints(float width, float height, int64_t count = 900);

private:
    template <class T> std::shared_ptr<T> get(const std::shared_ptr<T>& member) const { std::lock_guard lock(mutex_); return member; }
    template <class T> void set(std::shared_ptr<T>& member, std::shared_ptr<T> value) { std::lock_guard lock(mutex_); member.swap(value); }

    void draw(const ar::FramePtr& frame);
    void drawWorldMeshes(view3d::Frame* picture, const ar::Frame& frame);
    void drawPointCloud(PointRing& ring, view3d::Frame* picture, const ar::Frame& frame);
    void drawVoxels(view3d::Frame* picture, const ar::FramePtr& frame);
    void drawReferences(view3d::Frame& picture) const;
    void drawLimits(view3d::Frame& picture, const ar::Frame& frame);

    void setupFusion(const ar::Frame& frame);
    void integrateFrame(const ar::FramePtr& frame);
    bool feed(IFusion& engine, const ar::Frame& frame);
    void runSaliency(const ar::FramePtr& frame);
    bool shouldAccumulate(const PointRing& ring, const ar::Frame& frame) const;
    void accumulatePoints(PointRing& ring, const ar::Frame& frame);

    mutable std::mutex mutex_;
    ar::FramePtr next_;     ///< waits for the drawing queue
    ar::FramePtr missed_;   ///< of a replay: a newer one took its place there, and it must be taken all the same
    std::shared_ptr<IFusion> fusion_;
    std::shared_ptr<Reference> mergeMesh_, mergeCloud_;
    std::shared_ptr<Viewer> viewer_;
    std::shared_ptr<Recorder> recorder_;
    Saliency saliency_;
    std::atomic<int> confidenceThreshold_ = 2, depthMaskMode_ = 0;
    std::atomic<float> maxDepth_ = 2;
    std::atomic<bool> isRunningSaliency_ = false, hasPosted_ = false;
    std::atomic<size_t> frameIndex_ = 0, integrated_ = 0;
    double lastIntegrationTime_ = -1e9, integrationIntervalMs_ = 0;

    Overlay overlay_;
    std::optional<view3d::DrawItem> limits_;   ///< as of the last frame with depth
    std::shared_ptr<PointRing> particles_;
    std::array<int64_t, 3> grid_{};                ///< the picture's width and height, and the points that are wanted of it
    std::vector<Eigen::Vector2f> gridPoints_;
    Eigen::Matrix4f lastCameraTransform_ = Eigen::Matrix4f::Identity();

    SerialQueue saliencyQueue_, drawingQueue_;     ///< end first
};

}
