/*
 * Turns points of the view into points of the world, either at a distance from the camera or on a
 * horizontal plane.
 */
#include "platform/scene/ScreenRays.h"

#include <cmath>

using Eigen::Vector2f;
using Eigen::Vector3f;

Vector3f worldPoint(const OVSCNView& view, const Vector2f& screenPoint, float distance) {
    const view3d::Ray ray = view.ray(screenPoint);
    // Orthographic rays begin beside the camera, perhaps behind it.
    const float camera = view.pointOfView ? (view.pointOfView->worldPosition() - ray.origin).dot(ray.direction) : 0;
    // `camera` is signed: for a ray that begins 2 m behind the camera it is 2, so a `distance` of
    // 3 lies 5 m along the ray.
    return ray.origin + ray.direction * (camera + distance);
}

std::optional<Vector3f> intersectRayWithHorizontalPlane(const view3d::Ray& ray, float planeY) {
    const float way = planeY - ray.origin.y();
    if (ray.direction.y() == 0) return way == 0 ? std::optional(ray.origin) : std::nullopt;
    const float distance = way / ray.direction.y();
    // Written as a negation so that NaN is refused too.
    if (!(distance >= 0)) return {};
    return Vector3f(ray.origin + ray.direction * distance);
}

std::optional<Vector3f> hitHorizontalPlane(const OVSCNView& view, const Vector2f& screenPoint, float planeY) {
    const view3d::Ray ray = view.ray(screenPoint);
    // With a unit direction, a plane 1 m below would be met more than 100 m away.
    if (std::abs(ray.direction.y()) < 0.01f) return {};
    return intersectRayWithHorizontalPlane(ray, planeY);
}
