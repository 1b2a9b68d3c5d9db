#pragma once

#include "platform/scene/OVSCNView.h"

/// What the gizmo moves and turns: one node, or all that is selected.
class TransformableObject {
public:
    virtual Eigen::Vector3f position() const = 0;   ///< in the world
    virtual void setPosition(const Eigen::Vector3f& position) = 0;
    virtual void rotateBy(const Eigen::Quaternionf& rotation, const Eigen::Vector3f& aroundTarget) = 0;

protected:
    ~TransformableObject() = default;
};

class DragDelegate {
public:
    virtual void nodeDragBegan() {}
    virtual void nodeDragged() {}   ///< also when the drag was cancelled
    virtual void nodeDragEnded() {}

protected:
    ~DragDelegate() = default;
};

/// A ring to turn an object about the vertical, around a puck to move it: over the ground, or up and down where the
/// camera looks level. Both are drawn over the scene, equally large at any distance.
///
///     auto gizmo = std::make_shared<DragGizmoNode>(sceneView);
///     sceneView.scene->root->addChild(gizmo);
///     gizmo->nodeToDrag = this;
///     gizmo->place(position());   // also whenever the object moves, as in its `setPosition`
///
/// Its touches come through the view's camera controller.
class DragGizmoNode : public view3d::Node, public SCNNodeTouchDelegate {
public:
    /// The view outlives the gizmo.
    explicit DragGizmoNode(OVSCNView& sceneView);

    TransformableObject* nodeToDrag = nullptr;   ///< both outlive the gizmo, or are set back to null
    DragDelegate* dragDelegate = nullptr;

    void place(const Eigen::Vector3f& worldPosition);

private:
    void updateScaleForCamera();
    void nodePanned(const view3d::Gesture& pan, SCNTouchableDelegateNode& node) override;
    void nodeTapped(const view3d::Gesture&, SCNTouchableDelegateNode&) override {}
    void turn(const Eigen::Vector2f& from, const Eigen::Vector2f& to);
    void move(const Eigen::Vector2f& from, const Eigen::Vector2f& to);
    bool looksLevel() const;

    OVSCNView& sceneView_;
    std::shared_ptr<SCNTouchableDelegateNode> rotateRing_, translateSphere_;
    std::shared_ptr<void> cameraObserver_;
    Eigen::Vector2f finger_{0, 0};
};
