#pragma once

#include "platform/scene/OVSCNView.h"

/// The point of the world that lies `distance` metres from the camera under a point of the view.
Eigen::Vector3f worldPoint(const OVSCNView& view, const Eigen::Vector2f& screenPoint, float distance);

/// Where a point of the view meets the horizontal plane at that height. Nothing when it looks along the plane or away from it.
std::optional<Eigen::Vector3f> hitHorizontalPlane(const OVSCNView& view, const Eigen::Vector2f& screenPoint, float planeY);
