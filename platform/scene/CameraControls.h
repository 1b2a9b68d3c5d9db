#pragma once

#include "platform/scene/OVSCNView.h"
#include "platform/scene/Shapes.h"

/// The buttons beside a 3D view, from top to bottom, each with a coloured dot.
enum class CameraControl { front, top, side, ortho };

struct CameraControlButton {
    CameraControl control;
    const char* title;
    view3d::Color dot;
};
inline constexpr CameraControlButton cameraControlButtons[] = {
    {CameraControl::front, "FRONT", view3d::systemRed},
    {CameraControl::top, "TOP", view3d::systemGreen},
    {CameraControl::side, "SIDE", view3d::systemBlue},
    {CameraControl::ortho, "ORTHO", {0.67f, 0.67f, 0.67f}},
};

/// What the buttons do: in 0.75 s the camera flies to the model's front (+x), top or side (+z), at the distance
/// that it has, and looks at the model's middle. `ortho` switches the projection at once.
void useCameraControl(CameraControl control, OVSCNView& view, const view3d::Node& model);
