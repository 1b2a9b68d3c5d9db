#include "app/viewer/BBoxAdjustController.h"

#include "app/shell/Events.h"
#include "app/shell/Shell.h"
#include "core/geometry/MatrixCoding.h"
#include "platform/scene/DefaultCameraController.h"

#include <algorithm>
#include <cmath>

using Eigen::Matrix4f;
using Eigen::Vector2f;
using Eigen::Vector3f;
using view3d::Gesture;

namespace {
constexpr int nextButton = 3;

/// The diameter that the wheel's ring is measured by; larger than the view, so that the ring frames it.
float wheelSize(const Vector2f& view) { return view.y() > view.x() ? 0.8f * view.y() : view.x(); }
}

BBoxAdjustController::BBoxAdjustController(std::shared_ptr<OrientedBoundingBox> obb, std::shared_ptr<OBBVisuals> visuals, Save save)
    : obb_(std::move(obb)), visuals_(std::move(visuals)), save_(std::move(save)), originalObbPoints_(obb_->points), dragPoints_(obb_->points) {
    QJSEngine::setObjectOwnership(this, QJSEngine::CppOwnership);
}

void BBoxAdjustController::start(OVSCNView& view) {
    logEvent("bbox_adjust_start");
    sceneView_ = &view;
    toolbar_ = std::make_unique<ToolBottomBar>(std::vector<ToolbarItem>{
        {.title = "Cancel", .callback = [this] { cancel(); }, .color = ToolbarItem::Red},
        {.title = "Save", .callback = [this] { save(); }, .color = ToolbarItem::Green},
        {.kind = ToolbarItem::InfoLabel, .title = "Info"},
        {.title = "Next", .callback = [this] { if (currentStep_ < Review) goToStep(AdjustmentStep(currentStep_ + 1)); }}});
    QJSEngine::setObjectOwnership(toolbar_.get(), QJSEngine::CppOwnership);
    toolbar_->show();
    view.touchBegan();   // a flight under way would carry the camera off
    goToStep(Orientation);
}

void BBoxAdjustController::goToStep(AdjustmentStep step) {
    const AdjustmentStep previous = std::exchange(currentStep_, step);
    draggedHandle_.reset();
    if (step != Review) sceneView_->pointOfView->changeCamera([](view3d::Camera& camera) { camera.orthographic = true; });
    const char* info = "";
    switch (step) {
        case Initial: break;
        case Orientation:
            setCameraForStep();
            info = "Center the box, then turn it with the wheel";
            break;
        case LengthWidth:
            if (previous == Orientation) alignWidthToView();
            else setCameraForStep();
            info = "Drag the corners to set Length & Width";
            break;
        case Height:
            lookAtBox();
            info = "Drag the corners to set Height & Length";
            break;
        case Review:
            if (auto* controller = sceneView_->cameraController()) {
                controller->allowsDoubleTapOrtho = false;
                controller->setFocalPoint(obb_->center());
            }
            info = "Review and Save to keep changes";
            break;
    }
    if (step != Orientation) visuals_->setVisualState(step == Review ? OBBVisuals::OBBVisualState::viewing : OBBVisuals::OBBVisualState::editing);
    visuals_->setHidden(step == Orientation);
    toolbar_->setHidden(nextButton, step == Review);
    toolbar_->setInfo(info);
    Q_EMIT changed();
}

/// From above, with the longer side across the screen.
void BBoxAdjustController::setCameraForStep() {
    const auto [width, w] = obb_->widthAxis();
    const auto [length, l] = obb_->lengthAxis();
    const float above = std::max({0.2f, w, l});
    Matrix4f pose = Matrix4f::Identity();
    pose.col(0).head<3>() = w > l ? width : length;
    pose.col(1).head<3>() = w > l ? Vector3f(-length) : width;
    pose.col(2).head<3>() = Vector3f::UnitY();
    pose.col(3).head<3>() = obb_->center() + Vector3f(0, above, 0);
    placeCamera(pose, 0.75f * above, above);
}

/// Level with the box, from the side that lay at the lower border of the screen.
void BBoxAdjustController::lookAtBox() {
    const Matrix4f camera = sceneView_->pointOfView->worldTransform();
    const Vector3f width = obb_->widthAxis().first, length = obb_->lengthAxis().first, center = obb_->center();
    auto towards = [&](const Vector3f& direction) {
        const Vector3f alongWidth = direction.dot(width) * width, alongLength = direction.dot(length) * length;
        return alongLength.norm() >= alongWidth.norm() ? alongLength : alongWidth;
    };
    Vector3f forward = towards(camera.col(1).head<3>());
    if (forward.norm() < 0.001f) forward = towards(-camera.col(2).head<3>());   // already level
    if (forward.norm() < 0.001f) return;
    const float widest = std::max({obb_->lengthAxis().second, obb_->widthAxis().second, obb_->heightAxis().second}), away = 1.5f * widest;
    placeCamera(view3d::lookAt(center - forward.normalized() * away, center), 0.5f * away, widest);
}

/// In a narrow window the view is wider than asked for, or there would be no corner to drag.
void BBoxAdjustController::placeCamera(const Matrix4f& pose, float orthographicScale, float widest) {
    const float aspect = sceneView_->size().x() / sceneView_->size().y();
    sceneView_->pointOfView->setWorldTransform(pose);
    sceneView_->pointOfView->changeCamera([&](view3d::Camera& camera) {
        camera.orthographicScale = std::max(orthographicScale, 0.65f * widest / aspect);
    });
    sceneView_->cameraPositionDidChange();
}

/// Renumbers the corners so that the width runs up the screen, as the labels said.
void BBoxAdjustController::alignWidthToView() {
    const Vector3f up = sceneView_->pointOfView->worldTransform().col(1).head<3>();
    float best = 100000;
    int turns = 0;
    for (int i = 0; i < 4; ++i) {
        const float angle = angleBetweenVectors(obb_->widthAxis().first, up);
        if (angle < best) best = angle, turns = i;
        obb_->rotateCornerOrder();
    }
    for (int i = 0; i < turns; ++i) obb_->rotateCornerOrder();
}

// --- handles ---

std::vector<BBoxAdjustController::Thumb> BBoxAdjustController::visibleFaceHandles() const {
    std::vector<Thumb> thumbs;
    if (currentStep_ != LengthWidth && currentStep_ != Height) return thumbs;
    const Matrix4f camera = sceneView_->pointOfView->worldTransform();
    int face = 0;
    float smallest = INFINITY;
    for (int i = 0; i < 6; ++i) {
        const float angle = angleBetweenVectors(obb_->faceNormal(i), Vector3f(camera.col(2).head<3>()));
        if (angle < smallest) smallest = angle, face = i;
    }
    if (!(smallest < 0.05f)) return thumbs;
    auto add = [&](int handle, const Vector3f& direction) {
        const Vector3f way = camera.topLeftCorner<3, 3>().transpose() * direction;
        thumbs.push_back({handle, sceneView_->projectPoint(obb_->handlePosition(handle)).head<2>(), Vector2f(way.x(), -way.y()).normalized()});
    };
    const Vector3f middle = obb_->faceTransform(face).col(3).head<3>();
    for (int handle : OrientedBoundingBox::faceEdges[size_t(face)]) add(handle, obb_->handlePosition(handle) - middle);
    for (int corner : OrientedBoundingBox::faceCorners[size_t(face)]) add(corner, obb_->cornerBisector(corner, face));
    return thumbs;
}

std::vector<SceneMark> BBoxAdjustController::marks() const {
    std::vector<SceneMark> marks;
    for (const Thumb& thumb : visibleFaceHandles()) {
        const QPointF place(thumb.place.x(), thumb.place.y());
        marks.push_back({.kind = SceneMark::Grip, .from = place, .to = place + QPointF(thumb.direction.x(), thumb.direction.y()), .text = ""});
    }
    return marks;
}

Vector3f BBoxAdjustController::inWorld(const Vector2f& by) const {
    const Matrix4f camera = sceneView_->pointOfView->worldTransform();
    const float metres = 2 * sceneView_->pointOfView->camera()->orthographicScale / sceneView_->size().y();   // a point
    return (camera.col(0) * by.x() - camera.col(1) * by.y()).head<3>() * metres;
}

// --- gestures ---

bool BBoxAdjustController::gesture(const Gesture& gesture) {
    if (currentStep_ == Review) return false;
    if (gesture.kind == Gesture::Pan) handlePan(gesture);
    if (gesture.kind == Gesture::Pinch) handlePinch(gesture);
    return true;
}

void BBoxAdjustController::handlePan(const Gesture& pan) {
    if (pan.phase == Gesture::Began && pan.fingers == 1) {
        float nearest = 37.5f;   // the radius of a thumb
        for (const Thumb& thumb : visibleFaceHandles())
            if (const float away = (thumb.place - pan.at).norm(); away <= nearest) nearest = away, draggedHandle_ = thumb.handle;
        dragPoints_ = obb_->points;
        dragged_ = {0, 0};
    }
    if (draggedHandle_) handleThumbPan(pan);
    else if (currentStep_ == Orientation) rotateWithWheel(pan);
    else sceneView_->pointOfView->setWorldPosition(sceneView_->pointOfView->worldPosition() - inWorld(pan.by));
    if (pan.phase == Gesture::Ended || pan.phase == Gesture::Cancelled) draggedHandle_.reset();
}

/// Each face at the handle follows the finger along its normal, so the box stays a box.
void BBoxAdjustController::handleThumbPan(const Gesture& pan) {
    dragged_ += pan.by;
    const Vector3f way = inWorld(dragged_);
    OrientedBoundingBox box(dragPoints_);
    for (int face : OrientedBoundingBox::handleFaces[size_t(*draggedHandle_)]) box.moveFace(face, way.dot(box.faceNormal(face)), /*mayPass*/ true);
    obb_->points = box.points;
    if (obb_->changed) obb_->changed();
}

/// On the ring the model turns under the box, within it the model slides.
void BBoxAdjustController::rotateWithWheel(const Gesture& pan) {
    const Vector2f middle = sceneView_->size() / 2, now = pan.phase == Gesture::Began ? Vector2f(pan.at + pan.by) : pan.at;
    if (pan.phase == Gesture::Began) {
        const bool onRing = pan.fingers == 1 && (pan.at - middle).norm() >= 0.33f * wheelSize(sceneView_->size());
        orientationGesture_ = onRing ? OrientationGesture::Rotation : OrientationGesture::Pan;
    }
    view3d::Node& camera = *sceneView_->pointOfView;
    if (orientationGesture_ == OrientationGesture::Pan) {
        const Vector3f way = -inWorld(pan.by);
        camera.setWorldPosition(camera.worldPosition() + way);
        obb_->translate(way);
    } else if (orientationGesture_ == OrientationGesture::Rotation) {
        auto angle = [&](const Vector2f& point) { return std::atan2(point.y() - middle.y(), point.x() - middle.x()); };
        const float turn = std::remainder(angle(now) - angle(now - pan.by), 2 * float(M_PI));
        const Vector3f eye = camera.worldPosition();
        camera.rotateBy(Eigen::Quaternionf(Eigen::AngleAxisf(turn, Vector3f::UnitY())), eye);
        obb_->rotate({eye.x(), obb_->center().y(), eye.z()}, Vector3f::UnitY(), turn);
        wheelAngle_ += double(turn) * 180 / M_PI;
        Q_EMIT changed();
    }
    if (pan.phase == Gesture::Ended || pan.phase == Gesture::Cancelled) orientationGesture_ = OrientationGesture::None;
}

void BBoxAdjustController::handlePinch(const Gesture& pinch) {
    if (!(pinch.scale > 0) || !std::isfinite(pinch.scale)) return;
    sceneView_->pointOfView->changeCamera([&](view3d::Camera& camera) { camera.orthographicScale /= pinch.scale; });
}

// --- the end ---

void BBoxAdjustController::save() {
    if (auto saved = save_(*obb_); !saved) return Shell::get().alert("Alert", QString::fromStdString(saved.reason()));
    logEvent("bbox_adjust_save");
    close();
}

void BBoxAdjustController::cancel() {
    obb_->points = originalObbPoints_;
    close();
}

void BBoxAdjustController::close() {
    toolbar_->hide();
    view3d::Node& camera = *sceneView_->pointOfView;
    if (auto* controller = sceneView_->cameraController()) {
        controller->allowsDoubleTapOrtho = true;
        controller->setFocalPoint(obb_->center());
    }
    // In perspective the same picture needs the right distance; up close the camera would stand within the model.
    if (camera.camera()->orthographic) {
        const float away = camera.camera()->orthographicScale / std::tan(camera.camera()->fieldOfView * float(M_PI) / 360);
        const Vector3f back = camera.worldTransform().col(2).head<3>(), eye = camera.worldPosition();
        camera.setWorldPosition(eye + back * (away + (obb_->center() - eye).dot(back)));
        camera.changeCamera([](view3d::Camera& c) { c.orthographic = false; });
    }
    visuals_->setHidden(false);
    visuals_->setVisualState(OBBVisuals::OBBVisualState::viewing);
    if (obb_->changed) obb_->changed();
    sceneView_->cameraPositionDidChange();
    if (delegate) delegate->toolClosed(*this);
}
