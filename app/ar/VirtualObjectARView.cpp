/*
 * Ties the scene's camera to the frames of the session and converts between view points, camera
 * picture and world. follow() stores the frame that the raycast and visibility tests then use, so
 * before the first one they give nothing. The same clip matrix serves all three, which keeps
 * touches in line with what is drawn.
 */
#include "app/ar/VirtualObjectARView.h"

#include "platform/ar/CameraPicture.h"

#include <Eigen/LU>
#include <cmath>

using namespace view3d;
using Eigen::Matrix4f;
using Eigen::Vector2f;
using Eigen::Vector3f;

// No controller may move the camera, as follow() sets it from the frame.
VirtualObjectARView::VirtualObjectARView() { setCameraController(nullptr); }

void VirtualObjectARView::follow(const ar::FramePtr& frame) {
    frame_ = frame;
    const Matrix4f clip = ar::clipFromCamera(*frame, size().x(), size().y());
    pointOfView->setTransform(frame->worldFromCamera);
    pointOfView->changeCamera([&](Camera& camera) {
        // The vertical angle in degrees: a clip(1, 1) of 1 gives 90. The shift below carries the
        // off-centre part of the projection.
        camera.fieldOfView = 2 * std::atan(1 / clip(1, 1)) * 180 / float(M_PI);
        camera.shift = {-clip(0, 2), -clip(1, 2)};
    });
}

std::optional<ar::RaycastQuery> VirtualObjectARView::raycastQuery(const Vector2f& point, ar::RaycastTarget target, ar::RaycastAlignment alignment) const {
    if (!frame_) return {};
    const Matrix4f clip = ar::clipFromCamera(*frame_, size().x(), size().y());
    const Eigen::Matrix3f& k = frame_->intrinsics;
    // Undoes the projection: view point to the range -1 to 1, then to a direction at depth 1. View
    // y runs down and camera y up, hence the flipped sign.
    const float x = (point.x() / size().x() * 2 - 1 + clip(0, 2)) / clip(0, 0), y = (1 - point.y() / size().y() * 2 + clip(1, 2)) / clip(1, 1);
    // The half turns pixel centres into a fraction of the width: a principal point of 959.5 in
    // 1920 pixels gives 0.5 for x = 0.
    const Vector2f fraction((k(0, 0) * x + k(0, 2) + 0.5f) / float(frame_->imageWidth), (-k(1, 1) * y + k(1, 2) + 0.5f) / float(frame_->imageHeight));
    return frame_->raycastQuery(fraction, target, alignment);
}

std::shared_ptr<ScanVirtualObject> VirtualObjectARView::objectAtPoint(const Vector2f& point) const {
    // Hits that belong to no scan are passed over, and the search goes on.
    for (const NodePtr& node : hitTestBoxes(point))
        if (auto* object = dynamic_cast<ScanVirtualObject*>(VirtualObject::owningObject(node.get()))) return std::static_pointer_cast<ScanVirtualObject>(object->shared_from_this());
    return nullptr;
}

bool VirtualObjectARView::isInView(const Node& node) const {
    const Box box = node.worldBounds();
    if (!frame_ || !node.scene() || box.empty()) return false;
    const Matrix4f clipFromWorld = ar::clipFromCamera(*frame_, size().x(), size().y()) * frame_->worldFromCamera.inverse();
    int left = 0, right = 0, below = 0, above = 0, behind = 0;
    for (int i = 0; i < 8; ++i) {
        const Eigen::Vector4f corner = clipFromWorld * box.corner(i).homogeneous();
        // Compares with w instead of dividing by it, which would fail at w = 0. The box is out of
        // view only if all eight corners lie beyond the same edge or behind the camera, so a box
        // passing a picture corner may still count as seen.
        left += corner.x() < -corner.w(), right += corner.x() > corner.w();
        below += corner.y() < -corner.w(), above += corner.y() > corner.w();
        behind += corner.w() <= 0;
    }
    return left < 8 && right < 8 && below < 8 && above < 8 && behind < 8;
}

void VirtualObjectARView::reanchorObject(VirtualObject& object) {
    if (!session) return;
    // The old anchor leaves the session before emplace() overwrites the copy needed to remove it.
    if (object.anchor) session->remove(*object.anchor);
    object.anchor.emplace().transform = object.worldTransform();
    session->add(*object.anchor);
}
