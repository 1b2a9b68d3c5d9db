#pragma once

#include "platform/scene/Touch.h"

#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

class DefaultCameraController;

/// A 3D view without its window: the scene, the camera and what fingers do. A screen model owns one; the window's
/// item shows it, and so do tests and the command line:
///
///     view.scene->onChange = [&] { … ask for a picture … };
///     // then, once per picture:
///     bool more = view.advance(secondsOnAnyClock);            // actions; `more`: ask for the next picture at once
///     Renderer::shared().post(this, view.frame(width, height, false), [&](Picture p) { … to the main thread … });
///     // and with `true` once nothing changed for 0.1 s: fine edges and shade in corners
///
/// Hand touches to `touchBegan` and `handle`.
class OVSCNView {
public:
    OVSCNView();
    ~OVSCNView();
    OVSCNView(const OVSCNView&) = delete;

    std::unique_ptr<view3d::Scene> scene;
    view3d::NodePtr pointOfView;          ///< carries the camera; made with one and part of the scene
    view3d::Color backgroundTop{.965f, .972f, .984f}, backgroundBottom{.85f, .868f, .90f};
    float ambientLight = 100, headLight = 800;

    // Size in points.
    Eigen::Vector2f size() const { return size_; }
    void setSize(const Eigen::Vector2f& size);

    // Pictures.
    bool advance(double seconds);   ///< also before a single picture: it finds out how far the scene reaches
    view3d::Frame frame(int width, int height, bool resting) const;

    // Between the world and the view. `z` runs from 0 at the near plane to 1 at the far one;
    // beyond 1 the point lies behind the camera.
    Eigen::Vector3f projectPoint(const Eigen::Vector3f& world) const;
    Eigen::Vector3f unprojectPoint(const Eigen::Vector3f& viewPoint) const;
    view3d::Ray ray(const Eigen::Vector2f& point) const;

    // Touches.
    /// Every visible node with geometry under `point`, the nearest first.
    std::vector<view3d::Hit> hitTest(const Eigen::Vector2f& point) const;
    /// Every visible node whose box lies under `point`, the nearest first: for what is small, full of holes or quickly caught.
    std::vector<view3d::NodePtr> hitTestBoxes(const Eigen::Vector2f& point) const;
    /// The nearest node that is willing.
    std::optional<std::pair<Touchable*, view3d::Hit>> hitTestTouchable(TouchInteraction interaction, const Eigen::Vector2f& point) const;
    static Touchable* nearestTouchable(view3d::Node* node);
    void touchBegan();   ///< stops what moves the camera
    void handle(const view3d::Gesture& gesture);

    DefaultCameraController* cameraController() const { return cameraController_.get(); }
    void setCameraController(std::shared_ptr<DefaultCameraController> controller);

    // Camera changes. `advance` and `setSize` notice them by themselves.
    using CameraObserver = std::function<void(const view3d::Node& cameraNode, const OVSCNView& view)>;
    /// `observer` is called while the returned handle lives.
    [[nodiscard]] std::shared_ptr<void> observeCamera(CameraObserver observer);
    void cameraPositionDidChange();

    /// From now on nodes with bit 2 in their category get an outline.
    void setupOutlineTechnique() { outlines_ = true; }

private:
    Eigen::Matrix4f clipFromWorld() const;
    view3d::Camera lens() const;
    void reachAll();

    Eigen::Vector2f size_{1180, 820};
    std::shared_ptr<DefaultCameraController> cameraController_;
    std::vector<std::weak_ptr<CameraObserver>> observers_;
    Eigen::Matrix4f announced_ = Eigen::Matrix4f::Zero();
    bool outlines_ = false;
    float nearest_ = INFINITY, farthest_ = 0;   ///< planes that the scene asks for, metres
};

/// Places the camera so that the model is seen as it was captured, and the focal point in the middle of what the
/// photographs aimed at. `cameraPoses` are world-from-camera poses of the scan's frames; without any the whole model is
/// seen from above. In a narrow window the camera only stands farther back.
void setBestCameraPose(OVSCNView& view, const view3d::Node& model, const std::vector<Eigen::Matrix4f>& cameraPoses);
