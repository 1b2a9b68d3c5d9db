#pragma once

#include "app/ar/VirtualObjectARView.h"
#include "platform/scene/Touch.h"

class VirtualObjectsViewController;

/// A drag that counts only once the fingers have moved far enough.
class ThresholdPanGesture {
public:
    /// Takes every event of a pan.
    void handle(const view3d::Gesture& pan);
    bool isThresholdExceeded() const { return isThresholdExceeded_; }
    /// Since the last reset, or since the threshold was crossed.
    Eigen::Vector2f translation{0, 0};

private:
    bool isThresholdExceeded_ = false;
};

/// What hands do with placed objects: drag over surfaces, twist, pinch, select by a tap, send elsewhere by another.
class VirtualObjectInteraction {
public:
    using ObjectPtr = std::shared_ptr<ScanVirtualObject>;

    VirtualObjectInteraction(VirtualObjectARView& sceneView, VirtualObjectsViewController& viewController) : sceneView_(sceneView), viewController_(viewController) {}

    ObjectPtr selectedObject;          ///< the one that a tap elsewhere moves
    const ObjectPtr& trackedObject() const { return trackedObject_; }   ///< under the present drag
    /// The object under the first finger that has one, or under their middle.
    ObjectPtr touchedObject(const std::vector<Eigen::Vector2f>& touches) const;
    /// Forgets an object that is taken away.
    void release(const VirtualObject& object);

    /// `touches`: where the fingers came down.
    void handle(const view3d::Gesture& gesture, const std::vector<Eigen::Vector2f>& touches);
    static void turn(ScanVirtualObject& object, float radians);
    /// From a tenth to ten times the true size. The status tells it.
    void resize(ScanVirtualObject& object, float factor);

private:
    void didPan(const view3d::Gesture& pan, const std::vector<Eigen::Vector2f>& touches);
    void didTap(const Eigen::Vector2f& point);
    Eigen::Vector2f draggedTo() const;
    void settleObject(const ObjectPtr& object, const Eigen::Vector2f& point);

    VirtualObjectARView& sceneView_;
    VirtualObjectsViewController& viewController_;
    ThresholdPanGesture pan_;
    ObjectPtr trackedObject_;
    std::optional<Eigen::Vector2f> currentTrackingPosition_;
};
