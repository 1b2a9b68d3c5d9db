#pragma once

#include "app/recording/LiveEngines.h"
#include "app/recording/Overlay.h"

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>

namespace capture {

/// The live view of a capture: draws what was captured over the camera image, for whoever looks at it.
/// Members are set on the main thread; drawing runs on the engines' queue.
class Renderer {
public:
    enum class MeshVizMode { normalsAndWireframe, phong };

    explicit Renderer(LiveEngines& engines) : engines_(engines) {}   ///< which live longer
    ~Renderer() { finish(); }

    std::atomic<MeshVizMode> vizMode = MeshVizMode::normalsAndWireframe;   ///< of the mode `LowRes`
    std::atomic<float> rgbLightness = 1, tweenedRgbLightness = 1;
    std::atomic<ImageSize> viewport = ImageSize{960, 720};   ///< pixels of the picture, which the camera image fills

    std::shared_ptr<Reference> mergeMesh() const { return mergeMesh_; }
    std::shared_ptr<Reference> mergeCloud() const { return mergeCloud_; }
    void setMergeMesh(std::shared_ptr<Reference> mesh) { mergeMesh_ = std::move(mesh); }
    void setMergeCloud(std::shared_ptr<Reference> cloud) { mergeCloud_ = std::move(cloud); }

    /// Who looks at the view. `wants` is called on the drawing queue, `shows` on the thread that draws.
    struct Viewer {
        std::function<bool(const ar::Frame& frame)> wants;   ///< pictures of other frames aren't drawn
        std::function<void(view3d::Picture picture, const ar::Frame& frame)> shows;
    };
    void setViewer(Viewer viewer) { viewer_ = std::make_shared<Viewer>(std::move(viewer)); }

    /// One refresh of the view. While the last one is still being drawn the newest frame waits.
    void update(const ar::FramePtr& frame);
    /// Returns when nothing is being drawn.
    void finish();
    size_t picturesDrawn() const { return pictures_; }

private:
    void draw(const ar::FramePtr& frame);
    void drawWorldMeshes(view3d::Frame& picture, const ar::Frame& frame);
    void drawVoxels(view3d::Frame& picture, const ar::Frame& frame);
    void drawReferences(view3d::Frame& picture) const;
    void drawLimits(view3d::Frame& picture, const ar::Frame& frame);

    LiveEngines& engines_;
    std::mutex mutex_;
    ar::FramePtr next_;     ///< waits for the queue
    std::atomic<std::shared_ptr<Reference>> mergeMesh_, mergeCloud_;
    std::atomic<std::shared_ptr<Viewer>> viewer_;
    std::atomic<bool> hasPosted_ = false;
    std::atomic<size_t> pictures_ = 0;
    Overlay overlay_;
    std::optional<view3d::DrawItem> limits_;   ///< as of the last frame with depth
};

}
