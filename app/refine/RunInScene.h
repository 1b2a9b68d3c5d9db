#pragma once

#include "core/mvicp/Observer.h"
#include "platform/scene/Scene.h"

/// Shows in a scene how a run finds the places of a scan's frames: their clouds, each with a small camera, appear one
/// after the other and move as the run moves them. Whatever the run tells on its threads happens on the main thread.
/// The scene may go before the run ends; with this object all that it showed goes.
class RunInScene final : public mvicp::Observer {
public:
    explicit RunInScene(const view3d::Scene& scene);   ///< on the main thread
    ~RunInScene() override;
    void show(std::vector<mvicp::ShownFrame> frames) override;
    void move(int index, const Eigen::Matrix4f& worldFromCamera) override;
    void clear() override;

private:
    struct Shown;
    std::shared_ptr<Shown> shown_;   ///< used on the main thread only
};
