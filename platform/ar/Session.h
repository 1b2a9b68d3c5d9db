#pragma once

#include "platform/ar/DepthSurface.h"
#include "platform/ar/SessionObserver.h"
#include "platform/ar/WorldMap.h"

#include <memory>

namespace ar {

class SceneReconstruction;
class SurfaceFinder;

/// World tracking: frames with their poses in coordinates of the session's own, and what it learns of the room.
///     ar::Session session(ar::simulatedSource({.scene = ar::SimulatedScene::named("room")}));
///     session.run({.sceneReconstruction = true}, {});
///     while (ar::FramePtr frame = session.next()) …
/// Used by one thread; the frames may go anywhere.
class Session {
public:
    struct Configuration {
        bool sceneReconstruction = false;                ///< makes mesh anchors
        bool personSegmentation = false;
        bool planeDetection = false;                     ///< finds planes, which become anchors
        DepthReading depth = {};
        std::optional<WorldMap> initialWorldMap = {};        ///< takes up the coordinates of an earlier session
    };
    struct Options {
        bool resetTracking = false, resetSceneReconstruction = false, removeExistingAnchors = false;
    };

    /// Whether the device's sensor can make mesh anchors. The simulated one can.
    static bool supportsSceneReconstruction() { return true; }

    /// `origin` chooses where the session's coordinates begin; 0 draws a new place each time, but a replay
    /// lies where its scan does.
    explicit Session(std::unique_ptr<FrameSource> source, uint32_t origin = 0);
    ~Session();

    void run(const Configuration& configuration, const Options& options);
    const Configuration& configuration() const { return configuration_; }

    /// The next frame; null when the source has ended, or failed.
    FramePtr next();
    /// Why the session can't go on; empty while it can, and at the source's regular end. `run` tries again.
    std::string failure() const { return source_->failure(); }
    /// Damaged frames that the source has left out.
    size_t framesLeftOut() const { return source_->leftOut(); }
    /// Whether there was time enough to recognise a known place.
    bool hasLookedAround() const { return source_->isTracked() ? frames_ > 0 : frames_ >= recognising; }
    const FramePtr& currentFrame() const { return current_; }

    /// Where a ray meets a surface; nothing when none is known there.
    std::vector<RaycastResult> raycast(const RaycastQuery& query) const;
    /// Looks at the same spot again in later frames: `update` is called by `next`, first of all with the first hit, and
    /// then when the surface turned out to lie elsewhere. It never comes without a result.
    std::shared_ptr<TrackedRaycast> trackedRaycast(const RaycastQuery& query, TrackedRaycast::Update update);

    void add(const Anchor& anchor);
    void remove(const Anchor& anchor);   ///< harmless when it is gone already
    const std::vector<Anchor>& anchors() const { return anchors_; }

    /// Who hears of anchors, tracking and interruptions; null for nobody.
    void setObserver(SessionObserver* observer) { observer_ = observer; }

    /// The camera is taken away, for instance as the window was minimised: no frame comes until it is back. The session
    /// then finds its place again.
    void interrupt();
    void endInterruption();

    /// At the sensor's pace, the mesh anchors follow as fast as they can. Otherwise every frame waits for them.
    void setKeepsPace(bool keepsPace) { keepsPace_ = keepsPace; }

    /// Nothing until the surroundings are mapped.
    std::optional<WorldMap> currentWorldMap() const;

    /// Hands over what was reconstructed; its last mesh anchors come by `finish`. The session then has none
    /// until it is run again. Null without reconstruction.
    std::shared_ptr<SceneReconstruction> takeReconstruction() { return std::move(reconstruction_); }

private:
    static constexpr uint64_t recognising = 24;   ///< frames until a known place is recognised

    std::optional<TrackingLimit> findLimit(const Frame& frame);
    void findSurfaces(const FramePtr& frame);
    void updatePlanes();
    std::optional<RaycastResult> answer(const RaycastQuery& query, const DepthSurface::Hit& hit) const;
    void updateRaycasts();
    void removeAnchors();

    std::unique_ptr<FrameSource> source_;
    Configuration configuration_;
    Eigen::Matrix4f placeFromWorld_;
    FramePtr current_;
    std::shared_ptr<SceneReconstruction> reconstruction_;
    uint64_t frames_ = 0;        ///< since tracking began
    uint64_t normalFrames_ = 0;  ///< with good tracking
    uint64_t recovering_ = 0;    ///< frames until the place is found again after an interruption
    bool relocalizing_ = false, keepsPace_ = false, interrupted_ = false, swinging_ = false;
    float turning_ = 0;          ///< radians a second, lately
    std::unique_ptr<SurfaceFinder> surfaces_;
    std::shared_ptr<const DepthSurface> surface_;   ///< the newest
    std::vector<Anchor> anchors_;
    std::vector<std::weak_ptr<TrackedRaycast>> raycasts_;
    SessionObserver* observer_ = nullptr;
};

}
