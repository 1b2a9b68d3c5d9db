#pragma once

#include "platform/scene/OVSCNView.h"

/// The point of the world that lies `distance` metres from the camera under a point of the view.
Eigen::Vector3f worldPoint(const OVSCNView& view, const Eigen::Vector2f& screenPoint, float distance);

/// Where a ray meets the horizontal plane at that height: its origin when it runs within the plane. Nothing when the plane lies behind it.
std::optional<Eigen::Vector3f> intersectRayWithHorizontalPlane(const view3d::Ray& ray, float planeY);

/// Where a point of the view meets the horizontal plane at that height. Nothing when it looks along the plane or away from it.
std::optional<Eigen::Vector3f> hitHorizontalPlane(const OVSCNView& view, const Eigen::Vector2f& screenPoint, float planeY);
