#pragma once

#include "platform/scene/Scene.h"

#include <memory>

namespace view3d {

/// What fingers do on a view. Positions and movements are in the view's points from its upper left corner.
/// Of a mouse the left button stands for one finger, the others for two, and the wheel for a pinch.
struct Gesture {
    enum Kind {
        Tap,     ///< comes at once as `Began`, and as `Ended` when no second tap followed; a double tap as `Ended` alone
        Pan,
        Pinch,
        Twist,   ///< of two fingers, beside pan and pinch
        Press,   ///< a finger that rests; `Ended` if it stayed until it lifted, `Cancelled` if it moved on
    } kind = Tap;
    enum Phase { Began, Changed, Ended, Cancelled } phase = Ended;
    int fingers = 1;
    int taps = 1;                                          ///< 2 for a double tap
    Eigen::Vector2f at{0, 0};                              ///< when a pan begins: where the finger came down
    Eigen::Vector2f by{0, 0};                              ///< movement since the last event
    Eigen::Vector2f velocity{0, 0};                        ///< points per second, when a pan ends
    float scale = 1;                                       ///< of a pinch, since the last event
    float angle = 0;                                       ///< of a twist, since the last event: radians, clockwise
    bool wheel = false;                                    ///< a pinch made with the mouse wheel
};

/// The nearest hit on one node's geometry.
struct Hit {
    NodePtr node;
    Eigen::Vector3f worldPoint, worldNormal;
    Eigen::Vector3f localPoint;     ///< in the node's axes
    uint32_t element = 0;           ///< triangle or point of its geometry
    float distance = 0;             ///< metres from the camera
};

}

enum class TouchInteraction : uint8_t { tap, doubleTap, drag };

/// A node that takes taps and drags. Hits on anything below the node count as hits on it.
class Touchable {
public:
    virtual ~Touchable() = default;
    virtual bool shouldHandle(const view3d::Hit& hit, TouchInteraction interaction, const Eigen::Vector2f& point) = 0;
    virtual void handlePan(const view3d::Gesture& pan) = 0;
    virtual void handleTap(const view3d::Gesture& tap) = 0;
    virtual bool userInteractionEnabled() const = 0;
};

/// A touchable node that a tap selects.
class Selectable : public Touchable {
public:
    virtual void setSelected(bool selected) = 0;
};

class SCNTouchableDelegateNode;

/// Hears what happens to touchable nodes, for instance a screen: `node->touchDelegate = delegate()`.
/// Nodes that outlive it fall silent.
class SCNNodeTouchDelegate {
public:
    virtual ~SCNNodeTouchDelegate() = default;
    virtual void nodePanned(const view3d::Gesture& pan, SCNTouchableDelegateNode& node) = 0;
    virtual void nodeTapped(const view3d::Gesture& tap, SCNTouchableDelegateNode& node) = 0;
    std::weak_ptr<SCNNodeTouchDelegate> delegate() const { return self_; }

protected:
    SCNNodeTouchDelegate() : self_(this, [](auto*) {}) {}

private:
    std::shared_ptr<SCNNodeTouchDelegate> self_;
};

/// A node that hands its touches on.
class SCNTouchableDelegateNode : public view3d::Node, public Touchable {
public:
    enum class Interactions { all, taps, tapOnly, doubleTapOnly, dragOnly };

    using Node::Node;
    std::weak_ptr<SCNNodeTouchDelegate> touchDelegate;
    Interactions allowedInteractions = Interactions::all;
    void setUserInteractionEnabled(bool enabled) { enabled_ = enabled; }

    bool shouldHandle(const view3d::Hit& hit, TouchInteraction interaction, const Eigen::Vector2f& point) override;
    void handlePan(const view3d::Gesture& pan) override;
    void handleTap(const view3d::Gesture& tap) override;
    bool userInteractionEnabled() const override { return enabled_; }

private:
    bool enabled_ = true;
};
