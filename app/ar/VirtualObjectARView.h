#pragma once

#include "app/ar/VirtualObject.h"
#include "platform/ar/Session.h"
#include "platform/scene/OVSCNView.h"

/// The scene of placed objects, seen by the session's camera. The picture fills the view and is cropped evenly.
class VirtualObjectARView : public OVSCNView {
public:
    VirtualObjectARView();

    ar::Session* session = nullptr;   ///< null until a sensor is there

    /// From now on the scene is seen from where the frame was taken.
    void follow(const ar::FramePtr& frame);
    const ar::FramePtr& frame() const { return frame_; }
    using OVSCNView::frame;

    /// Nothing before the first frame.
    std::optional<ar::RaycastQuery> raycastQuery(const Eigen::Vector2f& point, ar::RaycastTarget target, ar::RaycastAlignment alignment) const;
    Eigen::Vector2f centre() const { return size() / 2; }

    std::shared_ptr<ScanVirtualObject> objectAtPoint(const Eigen::Vector2f& point) const;
    /// Whether any of it lies within the picture's four edges.
    bool isInView(const view3d::Node& node) const;
    /// Marks the object's present place in the session.
    void reanchorObject(VirtualObject& object);

private:
    ar::FramePtr frame_;
};
