/*
 * Turns a button press into a camera flight that keeps the camera's distance, or hands the
 * projection switch to the view's camera controller; without a camera in the view nothing happens.
 */
#include "platform/scene/CameraControls.h"

#include "platform/scene/DefaultCameraController.h"

using Eigen::Vector3f;

void useCameraControl(CameraControl control, OVSCNView& view, const view3d::Node& model) {
    if (!view.pointOfView || !view.pointOfView->camera()) return;
    if (control == CameraControl::ortho) {
        if (view.cameraController()) view.cameraController()->toggleOrthographic();
        return;
    }
    const Vector3f center = model.worldBounds().center();
    const Vector3f side = Vector3f::Unit(control == CameraControl::front ? 0 : control == CameraControl::top ? 1 : 2);
    // At least 5 cm, so that a camera in the model's very middle still gets an eye apart from its
    // target.
    const float away = std::max((view.pointOfView->worldPosition() - center).norm(), 0.05f);
    // From above the picture's top is the model's back, wherever the camera came from.
    const Eigen::Matrix4f pose = view3d::lookAt(center + side * away, center, control == CameraControl::top ? Vector3f(0, 0, -1) : Vector3f(0, 1, 0));
    view.touchBegan();
    view3d::animate(0.75, [&] { view.pointOfView->setWorldTransform(pose); });
    // Later orbits then turn around the model's middle.
    if (view.cameraController()) view.cameraController()->setFocalPoint(center);
}
