#include "platform/scene/Camera.h"

#include "core/base/Log.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>

namespace view3d {

using Eigen::Matrix4f;
using Eigen::Vector3f;

Matrix4f Camera::clipFromView(float aspect) const {
    Matrix4f clip = Matrix4f::Zero();
    if (orthographic) {
        const float scale = std::max(orthographicScale, 1e-6f);
        clip(0, 0) = 1 / (scale * aspect), clip(1, 1) = 1 / scale;
        clip(2, 2) = 1 / (far - near), clip(2, 3) = far / (far - near), clip(3, 3) = 1;
        return clip;
    }
    const float y = 1 / std::tan(std::clamp(fieldOfView, 0.1f, 179.f) * float(M_PI) / 360);
    clip(0, 0) = y / aspect, clip(0, 2) = -shift.x(), clip(1, 1) = y, clip(1, 2) = -shift.y();
    clip(2, 2) = near / (far - near), clip(2, 3) = far * near / (far - near), clip(3, 2) = -1;
    return clip;
}

Matrix4f lookAt(const Vector3f& eye, const Vector3f& target, const Vector3f& up, const Matrix4f& otherwise) {
    Matrix4f pose = otherwise;
    pose.col(3).head<3>() = eye;
    const Vector3f back = eye - target;
    const float length = back.norm();
    if (!(length > 1e-9f) || !std::isfinite(length)) return pose;
    const Vector3f z = back / length;
    Vector3f x = up.cross(z);
    // Looking straight up or down, the picture's top is where the pose had it, else away from the viewer.
    if (x.norm() < 1e-4f * up.norm() || up.isZero()) x = otherwise.col(1).head<3>().cross(z);
    if (x.norm() < 1e-4f) x = Vector3f(0, 0, z.y() > 0 ? -1 : 1).cross(z);
    if (x.norm() < 1e-4f) x = Vector3f(1, 0, 0);
    x.normalize();
    pose.setIdentity();
    pose.col(0).head<3>() = x, pose.col(1).head<3>() = z.cross(x), pose.col(2).head<3>() = z, pose.col(3).head<3>() = eye;
    return pose;
}

Matrix4f showAll(const Box& box, const Vector3f& direction, const Camera& camera, float aspect) {
    const Vector3f center = box.center();
    Matrix4f pose = lookAt(center - direction, center);
    // As near as all corners allow: each gives the distance at which it touches the picture's border.
    const float y = std::tan(camera.fieldOfView * float(M_PI) / 360) * 0.88f, x = y * aspect;
    float away = 1e-4f;
    for (int i = 0; i < 8 && !box.empty(); ++i) {
        const Vector3f in = pose.topLeftCorner<3, 3>().transpose() * (box.corner(i) - center);
        away = std::max({away, in.z() + std::abs(in.x()) / x, in.z() + std::abs(in.y()) / y, in.z() + std::min(camera.near, 0.01f * box.radius()) * 2});
    }
    pose.col(3).head<3>() = center + pose.col(2).head<3>() * away;
    return pose;
}

Matrix4f bestCameraPose(const std::vector<Matrix4f>& poses, const Vector3f& center, float radius) {
    float length = 0;
    Vector3f sum = Vector3f::Zero();
    for (size_t i = 0; i < poses.size(); ++i) {
        if (i) length += (poses[i].col(3) - poses[i - 1].col(3)).head<3>().norm();
        sum -= Vector3f(poses[i].col(2).head<3>()).normalized();
    }
    const Vector3f mean = sum / float(std::max<size_t>(poses.size(), 1));
    logFormat(" setBestCameraPose:  total length: %.2f m  avg dir length: %.3f ", length, mean.norm());
    if (!poses.empty() && length < 0.5f && mean.norm() > 0.75f) {
        const Vector3f back = poses[0].col(2).head<3>();
        const Vector3f eye = Vector3f(poses[0].col(3).head<3>()) + back * std::max(radius, 0.5f);
        return lookAt(eye, eye - back * 100, {0, 1, 0}, poses[0]);
    }
    Vector3f along(mean.x(), mean.y() / 2, mean.z());
    if (along.norm() < 1e-3f) along = {0, 0, -1};   // looked all around
    else if (std::hypot(mean.x(), mean.z()) < 0.3f) {   // nearly so: what remains would look down on the top
        const Vector3f first = -poses[0].col(2).head<3>();
        along = {first.x(), std::clamp(first.y() / 2, -0.35f, 0.35f), first.z()};
        if (std::hypot(first.x(), first.z()) < 0.1f) along = {0, 0, -1};
    }
    return lookAt(center - along.normalized() * std::max(2.4f * radius, 0.5f), center);
}

}
