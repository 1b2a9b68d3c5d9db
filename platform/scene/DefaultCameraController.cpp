/*
 * Moves the view's camera in answer to gestures, and keeps the focal point that orbit, pan and
 * zoom refer to. A one-finger pan goes first to a selected node, then to a node being dragged, and
 * otherwise to the camera. Orbit, pan and zoom read the camera's world pose, write a new one and
 * tell the view. The steps counted during a pan decide at its end whether the camera flings on.
 * Selected and dragged nodes are held weakly, so the controller doesn't keep them alive.
 */
#include "platform/scene/DefaultCameraController.h"

#include "core/base/Log.h"
#include "core/geometry/MatrixCoding.h"
#include "platform/scene/Shapes.h"

#include <algorithm>
#include <cmath>

using Eigen::Matrix4f;
using Eigen::Vector2f;
using Eigen::Vector3f;
using namespace view3d;

DefaultCameraController::DefaultCameraController() : focalNode(std::make_shared<Node>("focal_node")) {
    auto marker = std::make_shared<Node>();
    marker->setGeometry(sphereGeometry(0.05f));
    marker->changeMaterial([](Material& m) { m.color = systemBlue; });
    focalNode->addChild(marker);
}

void DefaultCameraController::setFocalPoint(const Vector3f& point) {
    focalPoint_ = point;
    focalNode->setPosition(point);
}

// Null without a view, a point of view or a camera on it. A result therefore also proves that
// `view` is set, which the handlers rely on after their first check.
Node* DefaultCameraController::cameraNode() const {
    return view && view->pointOfView && view->pointOfView->camera() ? view->pointOfView.get() : nullptr;
}

// Keeps the interface pointer beside a weak pointer to its node, since a Touchable alone can't
// tell whether it still exists. A touchable that isn't a Node gives an empty result and isn't
// remembered.
DefaultCameraController::Touched DefaultCameraController::touched(Touchable* touchable) {
    auto* node = dynamic_cast<Node*>(touchable);
    return node ? Touched{node->weak_from_this(), touchable} : Touched{};
}

Selectable* DefaultCameraController::selectedObject() const { return dynamic_cast<Selectable*>(selected_.get()); }

void DefaultCameraController::handle(const Gesture& gesture) {
    switch (gesture.kind) {
        case Gesture::Pan:
            if (gesture.fingers == 1) handleSingleFingerPan(gesture);
            else if (gesture.fingers == 2) handleTwoFingerPan(gesture);
            break;
        case Gesture::Pinch: handlePinch(gesture); break;
        case Gesture::Tap:
            // A tap counts when it ends. Pans of three fingers are dropped above, so a screen that
            // wants handleTriplePan calls it itself.
            if (gesture.phase != Gesture::Ended || gesture.fingers != 1) break;
            if (gesture.taps == 1) handleSingleTap(gesture);
            else if (gesture.taps == 2) handleDoubleTapToFocus(gesture);
            break;
        case Gesture::Twist:
        case Gesture::Press: break;
    }
}

// One point turns by 0.01 radians, so 100 points make about 57 degrees. A positive `dy` raises the
// camera.
void DefaultCameraController::orbitCamera(float dx, float dy) {
    Node* camera = cameraNode();
    if (!camera) return;
    const Matrix4f pose = camera->worldTransform();
    Vector3f right = pose.col(0).head<3>();
    right.y() = 0;
    // It stops short of the poles, where up and down would change places. One that stands there already may come back.
    const float level = std::hypot(pose(0, 2), pose(2, 2));
    // Column 2 points backwards, so its height over its level part gives the camera's elevation.
    // The minus sign carries an upside-down camera past the pole: the same backward axis reads as
    // 30 degrees upright and 150 degrees overturned.
    const float elevation = std::atan2(pose(1, 2), pose(1, 1) < 0 ? -level : level);
    const float highest = std::max(89 * float(M_PI) / 180, std::abs(elevation));
    // The part of the wish that the limit leaves: at 88 degrees a `dy` of 100 asks for 57 degrees
    // and gets 1.
    const float climb = std::clamp(elevation + 0.01f * dy, -highest, highest) - elevation;
    // The factors act from right to left: focal point to the origin, climb about the old right
    // axis, turn about the vertical, and back. Climbing after the turn would need the turned right
    // axis.
    Eigen::Affine3f turn = Eigen::Translation3f(focalPoint_) * Eigen::AngleAxisf(-0.01f * dx, Vector3f::UnitY());
    // A camera rolled onto its side has no level right axis, and normalizing one near zero would
    // give a useless direction.
    if (right.norm() > 1e-4f) turn = turn * Eigen::AngleAxisf(-climb, right.normalized());
    turn = turn * Eigen::Translation3f(-focalPoint_);
    Matrix4f turned = turn.matrix() * pose;
    // Thousands of small turns add up to a skewed camera: keep its axes at right angles.
    turned.topLeftCorner<3, 3>() = Eigen::Quaternionf(Eigen::Matrix3f(turned.topLeftCorner<3, 3>())).normalized().toRotationMatrix();
    camera->setWorldTransform(turned);
    view->cameraPositionDidChange();
}

void DefaultCameraController::handleSingleFingerPan(const Gesture& pan) {
    Node* camera = cameraNode();
    if (!camera) return;
    const bool over = pan.phase == Gesture::Ended || pan.phase == Gesture::Cancelled;
    if (pan.phase == Gesture::Began) currentGestureFingerCounts_ = {0, 0};
    // A selected node gets the whole pan, wherever the finger is, so the camera can't orbit until
    // the selection ends.
    if (Touchable* selected = selected_.get()) return selected->handlePan(pan);
    // Tests the stored pointer, not the node's life: if the node goes away in mid-drag, the rest
    // of the pan is swallowed instead of suddenly turning the camera.
    if (dragging_.touchable) {
        // Fetched before the reset, which would lose it; the last event still has to reach the
        // node.
        Touchable* dragged = dragging_.get();
        if (over) dragging_ = {};
        if (dragged) dragged->handlePan(pan);
        return;
    }
    if (pan.phase == Gesture::Began)
        if (auto hit = view->hitTestTouchable(TouchInteraction::drag, pan.at)) {
            dragging_ = touched(hit->first);
            return hit->first->handlePan(pan);
        }
    if (over) {
        // A fling needs three orbit steps and a speed of 75, so a short touch or a finger that
        // came to rest leaves the camera still.
        if (pan.phase == Gesture::Cancelled || currentGestureFingerCounts_[0] < 3 || pan.velocity.norm() < 75) return;
        // The fling: 45 steps in 0.75 s, each smaller than the one before.
        camera->removeAllActions();
        const Vector2f speed = 0.01f * pan.velocity;
        std::vector<Action> steps;
        for (int i = 0; i < 45; ++i) {
            // Falls fast at first: 1 at step 0, about 0.51 at step 11 and 0.01 at step 44. A speed
            // of 1000 starts with 10 points, or 0.1 radians.
            const float slower = 1 - std::sqrt(float(i) / 45);
            steps.push_back(Action::call([this, speed, slower, alive = std::weak_ptr(focalNode)](Node&) {
                if (!alive.expired()) orbitCamera(speed.x() * slower, speed.y() * slower);
            }));
            steps.push_back(Action::wait(1 / 60.));
        }
        camera->run(Action::sequence(std::move(steps)));
        return;
    }
    currentGestureFingerCounts_ = {currentGestureFingerCounts_[0] + 1, 0};
    orbitCamera(pan.by.x(), pan.by.y());
}

void DefaultCameraController::handleTwoFingerPan(const Gesture& pan) {
    Node* camera = cameraNode();
    if (!camera) return;
    Vector2f by = pan.by;
    const float length = by.norm();
    // Slow movements are stretched to a full point; those up to 0.05 stay as they are, which also
    // avoids dividing by zero.
    if (length > 0.05f && length < 1) by /= length;
    if (pan.phase == Gesture::Began) currentGestureFingerCounts_ = {0, 0};
    if (pan.phase == Gesture::Began || pan.phase == Gesture::Changed) {
        // Clearing the orbit count keeps a single finger that remains after a two-finger pan from
        // flinging at once.
        currentGestureFingerCounts_ = {0, currentGestureFingerCounts_[1] + 1};
        const Matrix4f pose = camera->worldTransform();
        const Vector3f right = pose.col(0).head<3>(), up = pose.col(1).head<3>(), position = pose.col(3).head<3>();
        // A point moves the camera in proportion to what the picture shows: at 2 m, 10 points give
        // 2.4 cm. The lower bound of 2 cm keeps panning possible on the focal point itself.
        const float scale = camera->camera()->orthographic ? 0.003f * camera->camera()->orthographicScale
                                                           : 0.0012f * std::max((position - focalPoint_).norm(), 0.02f);
        // The camera goes against the fingers sideways, so the scene goes with them.
        const Vector3f move = (up * by.y() - right * by.x()) * scale;
        camera->setWorldPosition(position + move);
        // Moving the focal point by the same step keeps its distance and its place in the picture.
        setFocalPoint(focalPoint_ + move);
    }
    view->cameraPositionDidChange();
}

void DefaultCameraController::handleTriplePan(const Gesture& pan) {
    Node* camera = cameraNode();
    if (!camera) return;
    // 20 points widen 45 degrees to 60. The limits keep the angle clear of 0 and 180, where a
    // perspective has no finite picture.
    camera->changeCamera([&](Camera& c) { c.fieldOfView = std::clamp(c.fieldOfView + 0.75f * pan.by.y(), 1.f, 170.f); });
    logFormat("FOV:  %.1f ", camera->camera()->fieldOfView);
}

void DefaultCameraController::handlePinch(const Gesture& pinch) {
    Node* camera = cameraNode();
    // Written so that NaN fails too; the scale is a divisor below.
    if (!camera || !(pinch.scale > 0)) return;
    if (camera->camera()->orthographic) camera->changeCamera([&](Camera& c) { c.orthographicScale /= pinch.scale; });
    const Matrix4f pose = camera->worldTransform();
    const Vector3f position = pose.col(3).head<3>(), back = pose.col(2).head<3>();
    // `ahead` is measured along the view and turns negative once the focal point lies behind the
    // camera.
    const float distance = (position - focalPoint_).norm(), ahead = (position - focalPoint_).dot(back);
    // Fingers keep a step of at least 0.7 m times the change, so they can carry the camera through
    // the focal point.
    float forward = std::max(distance, 0.7f) * (pinch.scale - 1);
    // A scale of 1.25 at 2 m goes 0.4 m forward and leaves 1.6 m. The share stays below 1, hence
    // the stop before the focal point.
    if (pinch.wheel && pinch.scale > 1) forward = (ahead > 0 ? ahead : distance) * (1 - 1 / pinch.scale);
    else if (pinch.wheel) forward = std::max(distance, 0.02f) * (1 - 1 / pinch.scale);
    camera->setWorldPosition(position - forward * back);
    view->cameraPositionDidChange();
}

void DefaultCameraController::handleDoubleTapToFocus(const Gesture& tap) {
    Node* camera = cameraNode();
    if (!camera) return;
    const auto hit = view->hitTestTouchable(TouchInteraction::doubleTap, tap.at);
    auto* node = hit ? dynamic_cast<Node*>(hit->first) : nullptr;
    if (!node || node->name().find("model") == std::string::npos) return;
    const Vector3f point = hit->second.worldPoint;
    setFocalPoint(point);
    const Matrix4f pose = camera->worldTransform();
    const float away = (point - pose.col(3).head<3>()).norm();

    auto marker = std::make_shared<Node>();
    marker->setGeometry(sphereGeometry(1));
    // Without depth the marker shows even where the surface would cover half of it.
    marker->changeMaterial([](Material& m) { m.lit = m.readsDepth = m.writesDepth = false; });
    marker->setRenderingOrder(10);
    marker->setPosition(point);
    marker->setScale(0.001f);
    marker->setOpacity(0.5f);
    view->scene->root->addChild(marker);
    // The final size grows with the distance, 0.18 at 2 m, so the flash looks equally large from
    // anywhere; then the marker removes itself.
    marker->run(Action::sequence({Action::group({Action::fadeTo(0, 0.35), Action::scaleTo(0.09f * away, 0.35)}), Action::remove()}));

    Matrix4f target = pose;
    // The camera slides without turning to a place straight behind the point, at the distance it
    // had, which brings the point onto the view's axis.
    target.col(3).head<3>() = point + away * Vector3f(pose.col(2).head<3>().normalized());
    // The action sets a position relative to the parent, so the world pose is converted first.
    if (camera->parent()) target = camera->parent()->worldTransform().inverse() * target;
    camera->run(Action::moveTo(target.col(3).head<3>(), 0.35));
}

void DefaultCameraController::handleSingleTap(const Gesture& tap) {
    if (!view) return;
    const auto hit = view->hitTestTouchable(TouchInteraction::tap, tap.at);
    auto* selectable = hit ? dynamic_cast<Selectable*>(hit->first) : nullptr;
    // A touchable that can't be selected takes the tap, and the selection stays as it is.
    if (hit && !selectable) return hit->first->handleTap(tap);
    Selectable* before = selectedObject();
    // Tapping the selected object again, or nothing, clears the selection. It is stored before the
    // calls below, so selectedObject already gives the new answer inside them.
    selected_ = selectable && selectable != before ? touched(selectable) : Touched{};
    if (before) before->setSelected(false);
    if (selectable && selectable != before) selectable->setSelected(true);
}

void DefaultCameraController::toggleOrthographic() {
    Node* camera = cameraNode();
    // The flag holds for other callers as well, such as the ORTHO button.
    if (!camera || !allowsDoubleTapOrtho) return;
    camera->changeCamera([&](Camera& c) {
        c.orthographic = !c.orthographic;
        // Half the distance as half the height: at 2 m the picture shows 1 m up and down, a little
        // more than the 0.83 m of a 45 degree lens.
        if (c.orthographic) c.orthographicScale = 0.5f * (focalPoint_ - camera->worldPosition()).norm();
    });
    view->cameraPositionDidChange();
}

Action DefaultCameraController::makeCameraTransitionAction(const Matrix4f& start, const Matrix4f& end, bool ease, double duration) {
    // The root starts fast and ends gently: a quarter of the time covers half of the way. Both
    // poses are relative to the node's parent, as setTransform takes them.
    return Action::animate(duration, [=](Node& node, float f) {
        node.setTransform(f < 1 ? interpolated(start, end, ease ? std::sqrt(f) : f) : end);
    });
}
