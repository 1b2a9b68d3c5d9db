/*
 * Builds a ring and a puck as touchable handles and turns drags on them into rotations and moves
 * of `nodeToDrag`. A camera observer keeps their size and attitude fitted to the view. A drag
 * works in steps from the finger's previous place to its present one: both are projected into the
 * scene, and their difference is applied to the object. After a move the gizmo places itself anew,
 * which also refits its size.
 */
#include "platform/scene/DragGizmo.h"

#include "platform/scene/ScreenRays.h"
#include "platform/scene/Shapes.h"

#include <cmath>

using namespace view3d;
using Eigen::Matrix3f;
using Eigen::Vector2f;
using Eigen::Vector3f;

namespace {
constexpr float idle = 0.5f, dragged = 0.15f;   // opacities

NodePtr part(GeometryPtr geometry, const Color& color) {
    auto node = std::make_shared<Node>();
    node->setGeometry(std::move(geometry));
    node->changeMaterial([&](Material& m) { m.color = color, m.lit = false, m.doubleSided = true; });
    return node;
}

/// A thin ring that fingers can't miss: around it lies a thicker one that nobody sees.
void buildRing(Node& node) {
    // Static, so that gizmos share one copy of each shape.
    static const GeometryPtr ring = torusGeometry(1, 0.045f), reach = torusGeometry(1, 0.2f);
    node.addChild(part(ring, systemBlue));
    node.addChild(part(reach, systemBlue.withAlpha(0)));
}

/// A flat disc with an arrow to each side.
void buildPuck(Node& node) {
    // Equal radii at both ends make the cone a cylinder.
    static const GeometryPtr disc = coneGeometry(0.3f, 0.3f, 0.05f), tip = coneGeometry(0, 0.13f, 0.2f, 16);
    node.addChild(part(disc, systemOrange));
    for (int side = 0; side < 4; ++side) {
        auto arrow = part(tip, systemOrange);
        const Eigen::AngleAxisf around(float(side) * float(M_PI) / 2, Vector3f::UnitY());
        // The inner turn lays the cone's axis from y onto x; the outer one then swings it by 0,
        // 90, 180 or 270 degrees to its side.
        arrow->setRotation(Eigen::Quaternionf(around * Eigen::AngleAxisf(-float(M_PI) / 2, Vector3f::UnitZ())));
        arrow->setPosition(around * Vector3f(0.5f, 0, 0));
        node.addChild(arrow);
    }
}
}

DragGizmoNode::DragGizmoNode(OVSCNView& sceneView)
    : Node("drag_gizmo"), sceneView_(sceneView), rotateRing_(std::make_shared<SCNTouchableDelegateNode>()),
      translateSphere_(std::make_shared<SCNTouchableDelegateNode>()) {
    buildRing(*rotateRing_);
    buildPuck(*translateSphere_);
    for (const auto& handle : {rotateRing_, translateSphere_}) {
        handle->touchDelegate = delegate();
        handle->setAlwaysOnTop(true);
        handle->setOpacity(idle);
        addChild(handle);
    }
    // The callback holds `this`; the observer's handle is a member and goes with the gizmo.
    cameraObserver_ = sceneView.observeCamera([this](const Node&, const OVSCNView&) { updateScaleForCamera(); });
    updateScaleForCamera();
}

void DragGizmoNode::place(const Vector3f& worldPosition) {
    setWorldPosition(worldPosition);
    updateScaleForCamera();
}

/// From the side the ring is but a line.
bool DragGizmoNode::looksLevel() const { return std::abs(sceneView_.pointOfView->worldTransform()(1, 2)) < 0.25f; }

void DragGizmoNode::updateScaleForCamera() {
    if (!sceneView_.pointOfView || !sceneView_.pointOfView->camera()) return;
    const Camera& camera = *sceneView_.pointOfView->camera();
    const Vector3f eye = sceneView_.pointOfView->worldPosition(), center = worldPosition();
    // The factor matches the two projections: the scale of 0.1 below makes the ring a quarter of
    // half the picture's height, against 0.1 / 0.414 = 0.24 with a 45 degree lens.
    float away = camera.orthographic ? camera.orthographicScale * 2.5f : (center - eye).norm();
    // In an upright view the width is the tighter side: 400 by 800 points halve the size.
    if (const Vector2f size = sceneView_.size(); size.x() < size.y()) away *= size.x() / size.y();
    // The lower bound keeps the scale off zero, which has no inverse, when the camera stands in
    // the gizmo.
    for (const auto& handle : {rotateRing_, translateSphere_}) handle->setScale(std::max(0.1f * away, 1e-6f));

    // The puck lies on the ground, or stands facing the camera.
    const bool level = looksLevel();
    // Level means that the view's axis rises or falls by less than about 14.5 degrees, whose sine
    // is 0.25.
    rotateRing_->setHidden(level);
    Matrix3f turn = Matrix3f::Identity();
    // The disc's axis, y, goes to the camera's level direction and z goes up; x as the cross
    // product of y and z keeps the matrix a rotation. With the camera straight above or below
    // there is no such direction, and the puck stays flat.
    if (const Vector3f back(eye.x() - center.x(), 0, eye.z() - center.z()); level && back.norm() > 1e-6f)
        turn.col(1) = back.normalized(), turn.col(2) = Vector3f::UnitY(), turn.col(0) = turn.col(1).cross(turn.col(2));
    translateSphere_->setRotation(Eigen::Quaternionf(turn));
}

void DragGizmoNode::nodePanned(const Gesture& pan, SCNTouchableDelegateNode& node) {
    if (pan.phase == Gesture::Began) {
        node.setOpacity(dragged);
        finger_ = pan.at;
        if (dragDelegate) dragDelegate->nodeDragBegan();
        return;
    }
    // The place is taken over even if the step below does nothing, so the next step starts from
    // here and doesn't jump.
    const Vector2f from = std::exchange(finger_, pan.at);
    // Without an object the handles still react and the delegate still hears of the drag.
    if (nodeToDrag && from != pan.at) {
        if (&node == rotateRing_.get()) turn(from, pan.at);
        else move(from, pan.at);
    }
    if (pan.phase != Gesture::Changed) node.setOpacity(idle);
    if (!dragDelegate) return;
    if (pan.phase == Gesture::Ended) dragDelegate->nodeDragEnded();
    else dragDelegate->nodeDragged();
}

void DragGizmoNode::turn(const Vector2f& from, const Vector2f& to) {
    const Vector3f center = worldPosition();
    const auto a = hitHorizontalPlane(sceneView_, from, center.y()), b = hitHorizontalPlane(sceneView_, to, center.y());
    // A ray that misses the plane, as above the horizon, skips this step.
    if (!a || !b) return;
    const Vector3f p = *a - center, q = *b - center;
    // Both arms lie in a level plane, so their cross product is vertical and its sign gives the
    // sense: from +x to -z is +90 degrees.
    const float angle = std::atan2(p.cross(q).y(), p.dot(q));
    nodeToDrag->rotateBy(Eigen::Quaternionf(Eigen::AngleAxisf(angle, Vector3f::UnitY())), center);
}

void DragGizmoNode::move(const Vector2f& from, const Vector2f& to) {
    const Vector3f center = worldPosition();
    Vector3f step;
    if (looksLevel()) {
        const float away = (center - sceneView_.pointOfView->worldPosition()).norm();
        // A level camera's forward axis keeps a clear horizontal part, so normalizing it is well
        // defined.
        Vector3f forward = -sceneView_.pointOfView->worldTransform().col(2).head<3>();
        forward.y() = 0, forward.normalize();
        step = worldPoint(sceneView_, to, away) - worldPoint(sceneView_, from, away);
        // Without its forward part the step stays in the upright plane that faces the camera:
        // sideways and up or down.
        step -= forward * step.dot(forward);
    } else {
        const auto a = hitHorizontalPlane(sceneView_, from, center.y()), b = hitHorizontalPlane(sceneView_, to, center.y());
        if (!a || !b) return;
        step = *b - *a;
    }
    // The object's setPosition may itself call place. Since `center` was read before, the line
    // below sets the same spot again instead of adding the step twice.
    nodeToDrag->setPosition(nodeToDrag->position() + step);
    place(center + step);
}
