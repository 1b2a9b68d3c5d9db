#pragma once

#include "core/geometry/OrientedBoundingBox.h"
#include "platform/scene/Nodes.h"
#include "platform/scene/OBBVisuals.h"
#include "platform/scene/OVSCNView.h"

#include <array>
#include <functional>
#include <memory>

/// Hears which face of a box the user picked by a tap.
class FaceSelectDelegate {
public:
    virtual void selectFace(int face, bool selected) = 0;

protected:
    ~FaceSelectDelegate() = default;
};

/// A box in the scene that hands can change: a translucent cube with a handle on each face, a ring around it to turn
/// it, and a grid below. A tap on a face or its handle selects the face, a second one lets it go; dragging a handle
/// moves the face, which stops just before the opposite one. What the box cuts off shows red on the mesh.
///
///     auto node = std::make_shared<ResizableOBBNode>(box, sceneView, meshNode);
///     sceneView.scene->root->addChild(node);
///     node->faceSelectDelegate = this;
///     …
///     node->removeFromParent(), node->removeCutoffShader();
class ResizableOBBNode : public view3d::Node, public SCNNodeTouchDelegate {
public:
    class Handle;

    /// Shares the box with its owner, who calls `updateGeometry` after changing it. The view outlives the node.
    ResizableOBBNode(std::shared_ptr<OrientedBoundingBox> obb, OVSCNView& sceneView, view3d::NodePtr meshNode);
    ~ResizableOBBNode() override;

    FaceSelectDelegate* faceSelectDelegate = nullptr;   ///< outlives the node
    std::function<void()> boxDragged;                   ///< after each step of a drag
    bool cutoffInside = true;                           ///< which side of the box shows red; see `updateGeometry`

    const std::array<std::shared_ptr<Handle>, 6>& handles() const { return handles_; }   ///< by face
    int selectedFace() const;                           ///< -1: none
    void setSelectedHandle(const std::shared_ptr<Handle>& handle, bool selected);
    void deselectHandle();

    /// Again after the mesh node got another material.
    void setCutoffShader();
    void removeCutoffShader();
    /// Brings everything up to date with the box and `cutoffInside`.
    void updateGeometry();

private:
    void nodePanned(const view3d::Gesture& pan, SCNTouchableDelegateNode& node) override;
    void nodeTapped(const view3d::Gesture& tap, SCNTouchableDelegateNode& node) override;
    void dragFace(const view3d::Gesture& pan, int face);
    void turn(const view3d::Gesture& pan);
    void updateScaleForCamera();

    std::shared_ptr<OrientedBoundingBox> obb_;
    OVSCNView& sceneView_;
    view3d::NodePtr meshNode_;
    std::array<std::shared_ptr<Handle>, 6> handles_;
    std::weak_ptr<Handle> selected_;
    std::shared_ptr<SCNTouchableDelegateNode> rotateTorus_;
    view3d::NodePtr ring_, ringGrip_, grid_;
    std::vector<view3d::NodePtr> ringKnobs_;
    OBBVisuals edges_;
    std::shared_ptr<void> cameraObserver_;
    float pipe_ = 0;           ///< of the ring's geometry, by its radius
    // Where a drag began: it follows the finger, not a sum of steps.
    std::array<Eigen::Vector3f, 8> dragPoints_;
    float dragStart_ = 0;
};
