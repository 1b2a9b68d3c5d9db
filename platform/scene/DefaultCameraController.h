#pragma once

#include "platform/scene/OVSCNView.h"

#include <array>

/// Turns gestures on a view into moves of its camera around a focal point: one finger orbits, two pan, a pinch
/// zooms, a double tap on a node whose name contains "model" flies there. Touches on touchable nodes go to them.
class DefaultCameraController {
public:
    DefaultCameraController();

    const Eigen::Vector3f& focalPoint() const { return focalPoint_; }
    void setFocalPoint(const Eigen::Vector3f& point);
    bool allowsDoubleTapOrtho = true;
    const view3d::NodePtr focalNode;   ///< always at the focal point; screens may add it to their scene
    OVSCNView* view = nullptr;         ///< set by the view
    Selectable* selectedObject() const;

    void handle(const view3d::Gesture& gesture);
    void handleSingleFingerPan(const view3d::Gesture& pan);
    void handleTwoFingerPan(const view3d::Gesture& pan);
    void handleTriplePan(const view3d::Gesture& pan);   ///< changes the field of view; for screens that want it
    /// The wheel comes closer by a share of the distance and never passes the focal point.
    void handlePinch(const view3d::Gesture& pinch);
    void handleSingleTap(const view3d::Gesture& tap);
    void handleDoubleTapToFocus(const view3d::Gesture& tap);
    void handleDoubleTap() { toggleOrthographic(); }    ///< likewise

    /// Turns the camera around the focal point, by distances in points.
    void orbitCamera(float dx, float dy);
    void toggleOrthographic();

    /// A move from one pose to another: `node->run(makeCameraTransitionAction(…))`. It ends exactly at `end`.
    static view3d::Action makeCameraTransitionAction(const Eigen::Matrix4f& start, const Eigen::Matrix4f& end, bool ease,
                                                     double duration);

private:
    /// A touched node and its interface; forgotten when the node is gone.
    struct Touched {
        std::weak_ptr<view3d::Node> node;
        Touchable* touchable = nullptr;
        Touchable* get() const { return node.expired() ? nullptr : touchable; }
    };
    view3d::Node* cameraNode() const;
    static Touched touched(Touchable* touchable);

    Eigen::Vector3f focalPoint_{0, 0, 0};
    std::array<int, 2> currentGestureFingerCounts_{0, 0};   ///< orbit and pan steps since the pan began
    Touched selected_, dragging_;
};
