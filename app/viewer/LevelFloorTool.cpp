/*
 * Puts a scan level on a grid and lets the user correct what tilt is left. start() comes first,
 * since it sets the view and toolbar that the other steps use. Side buttons fly the camera to a
 * fixed view, where arrive() ends the flight and switches to a flat projection. Drags and the
 * wheel both end in turnOnScreen(), which changes tilt_, and place() gives the model node the
 * transform that follows from it. cancel() undoes the move, and both ways out pass through
 * close().
 */
#include "app/viewer/LevelFloorTool.h"

#include "app/shell/Events.h"
#include "platform/scene/DefaultCameraController.h"
#include "platform/scene/Nodes.h"

#include <QPointer>

#include <algorithm>
#include <cmath>

using Eigen::Matrix4f;
using Eigen::Quaternionf;
using Eigen::Vector2f;
using Eigen::Vector3f;
using view3d::Gesture;

static const QString freeInfo = "Choose Front or Side to adjust", sideInfo = "Drag or use the wheel to tilt";

// middle_ keeps the floor's x and z but takes height zero, so a floor middle of (1.2, -0.8, 3)
// becomes (1.2, 0, 3). placeBefore_ reads the member modelNode_, as the argument has been moved
// from by then.
LevelFloorTool::LevelFloorTool(const FloorLevel& floor, view3d::NodePtr modelNode, bool textured, Save save)
    : floor_(floor), modelNode_(std::move(modelNode)), grid_(std::make_shared<GridPlane>()), textured_(textured),
      middle_(floor.middleOf(textured).cwiseProduct(Vector3f(1, 0, 1))),
      placeBefore_(modelNode_->transform()), cameraBefore_(Matrix4f::Identity()), save_(std::move(save)), target_(Matrix4f::Identity()) {
    // Without this the QML engine could take the parentless tool for its own and delete it during
    // garbage collection.
    QJSEngine::setObjectOwnership(this, QJSEngine::CppOwnership);
}

LevelFloorTool::~LevelFloorTool() { grid_->removeFromParent(); }

void LevelFloorTool::start(OVSCNView& view) {
    logEvent("level_floor_start");
    sceneView_ = &view;
    toolbar_ = std::make_unique<ToolBottomBar>(std::vector<ToolbarItem>{
        {.title = "Cancel", .callback = [this] { cancel(); }, .color = ToolbarItem::Red},
        {.title = "Auto", .callback = [this] { autoTapped(); }, .color = ToolbarItem::Grey},
        {.kind = ToolbarItem::InfoLabel, .title = freeInfo},
        {.title = "Save", .callback = [this] { save_(level()); }, .color = ToolbarItem::Green}});
    QJSEngine::setObjectOwnership(toolbar_.get(), QJSEngine::CppOwnership);
    toolbar_->show();
    view.touchBegan();
    view.scene->root->addChild(grid_);
    // The camera moves by the same height as the floor. With the floor's middle at y = -1.3,
    // camera and focal point rise by 1.3.
    view3d::animate(0.5, [this] { place(); lift(-floor_.middleOf(textured_).y()); });
}

void LevelFloorTool::lift(float height) {
    view3d::Node& camera = *sceneView_->pointOfView;
    camera.setPosition(camera.position() + Vector3f(0, height, 0));
    if (auto* controller = sceneView_->cameraController()) controller->setFocalPoint(controller->focalPoint() + Vector3f(0, height, 0));
}

void LevelFloorTool::place() { modelNode_->setTransform(textured_ ? level().model : level().captured); }

QString LevelFloorTool::angle() const {
    // A unit quaternion turns by 2 acos(|w|), so w = 0.9962 reads as 10.0°. The absolute value is
    // there because q and -q are the same turn, and the limit of 1 keeps rounding from making acos
    // return NaN.
    return QString::number(2 * std::acos(std::min(1., double(std::abs(tilt_.w())))) * 180 / M_PI, 'f', 1) + "°";
}

void LevelFloorTool::autoTapped() {
    tilt_.setIdentity();
    view3d::animate(0.3, [this] { place(); });
    Q_EMIT changed();
}

// --- the camera ---

void LevelFloorTool::sideTapped(int side) {
    view3d::Node& camera = *sceneView_->pointOfView;
    sceneView_->touchBegan();
    // Going straight from the front to the side keeps the first free pose, so the way back still
    // leads there.
    if (side_ == Free) cameraBefore_ = camera.worldTransform();
    // The flight shows in perspective; the picture is the same at its ends.
    camera.changeCamera([](view3d::Camera& c) { c.orthographic = false; });
    side_ = side == side_ ? Free : side;
    toolbar_->setInfo(side_ == Free ? freeInfo : sideInfo);
    if (side_ == Free) {
        flyTo(cameraBefore_);
    } else {
        const view3d::Box box = modelNode_->worldBounds();
        const Vector3f size = box.high - box.low, direction = Vector3f::Unit(side_ == FromFront ? 0 : 2);
        const float aspect = sceneView_->size().x() / sceneView_->size().y(), across = side_ == FromFront ? size.z() : size.x();
        // Half the height that the picture must cover. A scan 4 across and 2.5 tall in a view of
        // aspect 0.5 gives max(4.96, 2.0) = 4.96, which leaves the width 1.24 times the scan's.
        const float half = std::max(0.62f * across / aspect, 0.8f * size.y());
        // The floor lies a little below the middle, clear of the tool's bars.
        const Vector3f center(box.center().x(), 0.2f * half, box.center().z());
        // Dividing by 360 halves the field of view and turns degrees into radians. Half a height
        // of 1.73 at 60 degrees needs a distance of 3.
        const float away = half / std::tan(camera.camera()->fieldOfView * float(M_PI) / 360);
        flyTo(view3d::lookAt(center + direction * away, center));
        // arrive() measures its distance from this focal point, so it has to be the point that the
        // flight aims at.
        if (auto* controller = sceneView_->cameraController()) controller->setFocalPoint(center);
    }
    Q_EMIT changed();
}

void LevelFloorTool::flyTo(const Matrix4f& pose) {
    target_ = pose, flying_ = true;
    view3d::animate(0.5, [&] { sceneView_->pointOfView->setWorldTransform(pose); }, [tool = QPointer(this)] { if (tool) tool->arrive(); });
}

void LevelFloorTool::arrive() {
    // A touch, the wheel or leaving may end the flight before its animation does. Clearing the
    // flag here makes the later call do nothing.
    if (!std::exchange(flying_, false)) return;
    sceneView_->touchBegan();   // ends the flight if it is still under way
    sceneView_->pointOfView->setWorldTransform(target_);
    if (side_ == Free) return;
    const float away = (sceneView_->pointOfView->worldPosition() - sceneView_->cameraController()->focalPoint()).norm();
    sceneView_->pointOfView->changeCamera([&](view3d::Camera& c) {
        c.orthographic = true;
        // Reverses the distance formula of sideTapped(), so that the scan keeps its size when the
        // perspective goes: 3 away at 60 degrees gives 1.73 again.
        c.orthographicScale = away * std::tan(c.fieldOfView * float(M_PI) / 360);
    });
}

// --- tilting ---

std::vector<SceneMark> LevelFloorTool::marks() const {
    if (side_ == Free || flying_) return {};
    const double y = sceneView_->projectPoint(middle_).y();
    return {{.kind = SceneMark::Level, .from = {0, y}, .to = {sceneView_->size().x(), y}, .text = ""}};
}

bool LevelFloorTool::gesture(const Gesture& gesture) {
    if (side_ == Free) return false;
    arrive();   // a touch ends the flight
    if (gesture.kind == Gesture::Tap) return true;   // a double tap would fly away
    if (gesture.kind != Gesture::Pan || gesture.fingers != 1) return false;
    // The scan follows the finger around the middle of its floor.
    const Vector2f middle = sceneView_->projectPoint(middle_).head<2>();
    // The first event counts its movement from `at`, the later ones up to `at`.
    const Vector2f now = (gesture.phase == Gesture::Began ? Vector2f(gesture.at + gesture.by) : gesture.at) - middle, before = now - gesture.by;
    const float away = std::max(now.norm(), 120.f);   // close to it a small move would throw the scan round
    // The cross product over the squared radius is nearly the angle in radians. From (200, 0) to
    // (200, 10) it is 2000 / 40100, about 2.9 degrees clockwise, as y grows downwards.
    turnOnScreen((before.x() * now.y() - before.y() * now.x()) / (away * away));
    return true;
}

void LevelFloorTool::wheelMoved(double delta) {
    if (side_ == Free) return;
    arrive();
    turnOnScreen(float(delta * 0.05 * M_PI / 180));
}

void LevelFloorTool::turnOnScreen(float clockwise) {
    const Vector3f towardsViewer = Vector3f::Unit(side_ == FromFront ? 0 : 2);
    // A positive turn about an axis towards the viewer looks anticlockwise, hence the minus.
    // Multiplying from the left turns about the fixed axis, not one that is already tilted, and
    // normalizing stops rounding errors from adding up over a long drag.
    tilt_ = (Quaternionf(Eigen::AngleAxisf(-clockwise, towardsViewer)) * tilt_).normalized();
    place();
    Q_EMIT changed();
}

// --- the end ---

void LevelFloorTool::leaveSide() {
    // Tapping the current side again means going back to the free view, and arrive() then ends
    // that flight at once. A second call finds nothing to do, so cancel() and close() can both
    // make it.
    if (side_ != Free) sideTapped(side_);
    arrive();
}

void LevelFloorTool::cancel() {
    // This has to precede lift(), because the flight back sets the whole camera pose and would
    // wipe out the change of height.
    leaveSide();
    modelNode_->removeAllActions();
    modelNode_->setTransform(placeBefore_);
    lift(floor_.middleOf(textured_).y());
    close();
}

void LevelFloorTool::close() {
    leaveSide();
    toolbar_->hide();
    grid_->removeFromParent();
    if (delegate) delegate->toolClosed(*this);
}
