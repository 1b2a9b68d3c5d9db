#include "platform/scene/ScreenRays.h"

#include <cmath>

using Eigen::Vector2f;
using Eigen::Vector3f;

Vector3f worldPoint(const OVSCNView& view, const Vector2f& screenPoint, float distance) {
    const view3d::Ray ray = view.ray(screenPoint);
    // Orthographic rays begin beside the camera, perhaps behind it.
    const float camera = view.pointOfView ? (view.pointOfView->worldPosition() - ray.origin).dot(ray.direction) : 0;
    return ray.origin + ray.direction * (camera + distance);
}

std::optional<Vector3f> hitHorizontalPlane(const OVSCNView& view, const Vector2f& screenPoint, float planeY) {
    const view3d::Ray ray = view.ray(screenPoint);
    if (std::abs(ray.direction.y()) < 0.01f) return {};
    const float distance = (planeY - ray.origin.y()) / ray.direction.y();
    if (!(distance >= 0)) return {};
    return Vector3f(ray.origin + ray.direction * distance);
}
