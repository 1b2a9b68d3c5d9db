#include "platform/ar/simulated/Steering.h"

#include "platform/ar/simulated/SimulatedScene.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace ar {

using Eigen::Vector3f;

namespace {
constexpr float steepest = 1.5f;                                          // radians up and down
constexpr float turning = 0.05f, walking = 0.12f, levelling = 0.5f;       // seconds to get two thirds there
float share(float seconds, float needed) { return 1 - std::exp(-seconds / needed); }

Vector3f gradient(const SimulatedScene& scene, const Vector3f& at) {
    Vector3f slope;
    for (int k = 0; k < 3; ++k) slope[k] = scene.distance(at + Vector3f::Unit(k) * 0.005f) - scene.distance(at - Vector3f::Unit(k) * 0.005f);
    return slope.norm() > 1e-6f ? Vector3f(slope.normalized()) : Vector3f::Zero();
}

/// Slides along what is in the way.
Vector3f keptOff(const SimulatedScene& scene, const Vector3f& from, Vector3f to) {
    const float least = std::min(Steering::closest, scene.distance(from));   // a recorded path may come closer
    for (int i = 0; i < 6; ++i) {
        const float missing = least - scene.distance(to);
        if (missing <= 0) return to;
        to += gradient(scene, to) * (missing + 0.001f);
    }
    return scene.distance(to) >= least ? to : from;
}
}

void Steering::look(float yaw, float pitch) {
    std::lock_guard lock(mutex_);
    touched_ = true, yaw_ += yaw, pitch_ += pitch;
}

void Steering::walk(const Vector3f& way) {
    std::lock_guard lock(mutex_);
    way_ = way.cwiseMax(-1).cwiseMin(1);
    touched_ |= !way_.isZero();
}

void Steering::step(float up) {
    std::lock_guard lock(mutex_);
    touched_ = true, lift_ = std::clamp(lift_ + up, -0.5f, 0.5f);
}

void Steering::stand(const Eigen::Matrix4f& placeFromCamera) {
    reset();
    std::lock_guard lock(mutex_);
    touched_ = true, stand_ = placeFromCamera;
}

bool Steering::isTouched() const {
    std::lock_guard lock(mutex_);
    return touched_;
}

void Steering::reset() {
    std::lock_guard lock(mutex_);
    touched_ = false, way_ = velocity_ = Vector3f::Zero(), yaw_ = pitch_ = lift_ = 0;
    stand_.reset();
}

Eigen::Matrix4f Steering::advance(const SimulatedScene& scene, const Eigen::Matrix4f& pose, float seconds) {
    std::lock_guard lock(mutex_);
    if (stand_) return *std::exchange(stand_, std::nullopt);
    const Vector3f back = pose.block<3, 1>(0, 2), right = pose.block<3, 1>(0, 0), position = pose.block<3, 1>(0, 3);
    float pitch = std::asin(std::clamp(-back.y(), -1.f, 1.f));
    // Looking straight up or down, the picture's right still tells the way.
    float yaw = std::abs(back.y()) < 0.9999f ? std::atan2(back.x(), back.z()) : std::atan2(-right.z(), right.x());
    const Vector3f level(std::cos(yaw), 0, -std::sin(yaw));
    float roll = std::atan2(right.dot(back.cross(level)), right.dot(level));
    const float turn = share(seconds, turning);
    yaw += yaw_ * turn, yaw_ -= yaw_ * turn;
    pitch = std::clamp(pitch + pitch_ * turn, -steepest, steepest), pitch_ -= pitch_ * turn;
    roll -= roll * share(seconds, levelling);

    Vector3f wish = way_ * fastest;
    wish.y() += lift_ / 0.4f;
    if (wish.norm() > fastest) wish *= fastest / wish.norm();
    velocity_ += (wish - velocity_) * share(seconds, walking);
    if (lift_ != 0) lift_ -= std::copysign(std::min(std::abs(lift_), std::abs(velocity_.y()) * seconds), lift_);
    const Vector3f ahead(-std::sin(yaw), 0, -std::cos(yaw)), side(std::cos(yaw), 0, -std::sin(yaw));
    const Vector3f reached = keptOff(scene, position, position + seconds * (side * velocity_.x() + Vector3f::UnitY() * velocity_.y() + ahead * velocity_.z()));

    Eigen::Matrix4f next = Eigen::Matrix4f::Identity();
    next.topLeftCorner<3, 3>() = (Eigen::AngleAxisf(yaw, Vector3f::UnitY()) * Eigen::AngleAxisf(pitch, Vector3f::UnitX()) *
                                  Eigen::AngleAxisf(roll, Vector3f::UnitZ())).toRotationMatrix();
    next.block<3, 1>(0, 3) = reached;
    return next;
}

}
