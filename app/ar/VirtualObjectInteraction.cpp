/*
 * Turns touches into moves, turns and sizes of placed objects. A pan takes hold of the object
 * under the fingers as trackedObject_, and twist and pinch act on that same object, so they need
 * the pan to have begun. While dragging, the object follows raycasts from a screen point kept in
 * currentTrackingPosition_; at the end settleObject() gives it a lasting place. selectedObject
 * outlives the gesture, so that a later tap elsewhere can move it.
 */
#include "app/ar/VirtualObjectInteraction.h"

#include "app/ar/VirtualObjectsViewController.h"

#include <algorithm>
#include <cmath>

using view3d::Gesture;
using Eigen::Vector2f;

// --- threshold ---

void ThresholdPanGesture::handle(const Gesture& pan) {
    if (pan.phase == Gesture::Began) translation = {0, 0};
    translation += pan.by;
    // The translation is kept at the end, because didPan() still reads it to settle the object.
    if (pan.phase != Gesture::Began && pan.phase != Gesture::Changed) {
        isThresholdExceeded_ = false;
    } else if (!isThresholdExceeded_ && translation.norm() > (pan.fingers == 1 ? 30 : 60)) {
        isThresholdExceeded_ = true;
        // Drops the distance used up by the threshold, so the object doesn't jump. One finger
        // moving 20 and then 15 passes 30; a further 5 then moves it by 5.
        translation = {0, 0};
    }
}

// --- which object ---

VirtualObjectInteraction::ObjectPtr VirtualObjectInteraction::touchedObject(const std::vector<Vector2f>& touches) const {
    if (touches.empty()) return nullptr;
    Eigen::AlignedBox2f around;
    for (const Vector2f& touch : touches) {
        if (auto object = sceneView_.objectAtPoint(touch)) return object;
        around.extend(touch);
    }
    // Fingers may lie on either side of a small object: touches at (100, 300) and (300, 300) try
    // (200, 300).
    return touches.size() > 1 ? sceneView_.objectAtPoint(around.center()) : nullptr;
}

void VirtualObjectInteraction::release(const VirtualObject& object) {
    if (selectedObject.get() == &object) selectedObject = nullptr;
    // The tracked position belongs to the tracked object, so both go together.
    if (trackedObject_.get() == &object) trackedObject_ = nullptr, currentTrackingPosition_.reset();
}

// --- gestures ---

void VirtualObjectInteraction::handle(const Gesture& gesture, const std::vector<Vector2f>& touches) {
    const bool moves = gesture.phase == Gesture::Began || gesture.phase == Gesture::Changed;   // quick fingers do much in their first step
    switch (gesture.kind) {
    case Gesture::Pan: return didPan(gesture, touches);
    case Gesture::Twist:
        if (trackedObject_ && moves) turn(*trackedObject_, gesture.angle);
        return;
    case Gesture::Pinch:
        if (trackedObject_ && moves) resize(*trackedObject_, gesture.scale);
        return;
    case Gesture::Tap:
        // At once, not only when no second tap can follow; each tap of a double one counts.
        if (gesture.fingers == 1 && (gesture.phase == Gesture::Began || gesture.taps > 1)) didTap(gesture.at);
        return;
    case Gesture::Press: return;
    }
}

void VirtualObjectInteraction::didPan(const Gesture& pan, const std::vector<Vector2f>& touches) {
    pan_.handle(pan);
    if (pan.phase == Gesture::Began) {
        if (auto object = touchedObject(touches)) trackedObject_ = selectedObject = object;
        // A quick first step can pass the threshold at once; then the drag starts right here.
        if (!pan_.isThresholdExceeded()) return;
    }
    if (pan.phase == Gesture::Began || pan.phase == Gesture::Changed) {
        if (!pan_.isThresholdExceeded() || !trackedObject_) return;
        // Must be read before the translation is cleared, since from then on the position includes
        // it.
        currentTrackingPosition_ = draggedTo();
        pan_.translation = {0, 0};
        // Ends the placement still being tracked, so that it doesn't pull the object back during
        // the drag.
        viewController_.endRaycast(*trackedObject_);
        if (auto query = sceneView_.raycastQuery(*currentTrackingPosition_, ar::RaycastTarget::EstimatedPlane, ar::RaycastAlignment::Horizontal))
            viewController_.moveObjectByRaycast(*trackedObject_, *query);
        return;
    }
    // Any other closing phase just lets go of the object, without settling it.
    if (pan.phase == Gesture::Ended && trackedObject_) settleObject(trackedObject_, draggedTo());
    currentTrackingPosition_.reset();
    trackedObject_ = nullptr;
}

Vector2f VirtualObjectInteraction::draggedTo() const {
    // The first step starts from the object's own place on screen, not the finger's, so taking it
    // off-centre doesn't shift it. Without a stored position trackedObject_ must be set.
    const Vector2f start = currentTrackingPosition_ ? *currentTrackingPosition_ : Vector2f(sceneView_.projectPoint(trackedObject_->worldPosition()).head<2>());
    return start + pan_.translation;
}

void VirtualObjectInteraction::settleObject(const ObjectPtr& object, const Vector2f& point) {
    // The old tracked raycast ends first, whether a new one follows or the object is anchored
    // where it is.
    viewController_.endRaycast(*object);
    const auto query = sceneView_.raycastQuery(point, ar::RaycastTarget::EstimatedPlane, ar::RaycastAlignment::Horizontal);
    const auto results = query && sceneView_.session ? sceneView_.session->raycast(*query) : std::vector<ar::RaycastResult>();
    if (results.empty()) return sceneView_.reanchorObject(*object);   // nothing to stand on: it stays where it is
    object->shouldUpdateAnchor = true;
    object->raycast = viewController_.startTrackedPlacement(object, *query, results.front());
}

void VirtualObjectInteraction::turn(ScanVirtualObject& object, float radians) {
    // The gesture's angle counts against the yaw, hence the minus.
    if (object.turntable() && std::isfinite(radians)) object.setYawAngle(object.yawAngle() - radians);
}

void VirtualObjectInteraction::resize(ScanVirtualObject& object, float factor) {
    const auto turntable = object.turntable();
    // The negated test refuses NaN as well as zero and negative factors, which would spoil the
    // stored size for good.
    if (!turntable || !(factor > 0) || !std::isfinite(factor)) return;
    object.size = std::clamp(object.size * factor, 0.1f, 10.f);
    // The catch affects only what is shown; object.size keeps the asked value, so small steps can
    // leave it. 1.02 times 1.01 is 1.0302 and shows 100%; times 1.01 again it is 1.0405 and shows
    // 104%.
    const float shown = std::abs(object.size - 1) < 0.04f ? 1 : object.size;
    turntable->setScale(shown);
    viewController_.status()->displayText(QString::number(std::lround(100 * shown)) + "%");
}

void VirtualObjectInteraction::didTap(const Vector2f& point) {
    // A tap on an object only selects it; a tap elsewhere sends the selected one there.
    if (auto object = sceneView_.objectAtPoint(point)) selectedObject = object;
    else if (selectedObject) settleObject(selectedObject, point);
}
