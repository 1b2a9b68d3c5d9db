/*
 * Converts between the pose conventions of a captured frame and maps points between world and
 * pixels. setImagePose derives position, view and viewProjection from one pose, and project relies
 * on them being current.
 */
#include "core/geometry/Camera2.h"

#include <Eigen/Geometry>
#include <Eigen/LU>

Eigen::Matrix4f flipCameraAxes(const Eigen::Matrix4f& worldFromCamera) {
    Eigen::Matrix4f flipped = worldFromCamera;
    flipped.block<3, 2>(0, 1) *= -1;
    return flipped;
}

Eigen::Matrix4f projectionOf(const Eigen::Matrix3f& k, uint32_t width, uint32_t height) {
    const float w = float(width), h = float(height), near = 0.001f, far = 1000;
    Eigen::Matrix4f p = Eigen::Matrix4f::Zero();
    p(0, 0) = 2 * k(0, 0) / w, p(1, 1) = 2 * k(1, 1) / h;
    // The half pixel counts from the image's edge instead of a pixel's centre: for width 640 and a
    // centre at 319.5 the offset is 1 - 2 * 320 / 640 = 0.
    p(0, 2) = 1 - 2 * (k(0, 2) + 0.5f) / w, p(1, 2) = 2 * (k(1, 2) + 0.5f) / h - 1;
    p(2, 2) = (far + near) / (near - far), p(2, 3) = 2 * far * near / (near - far), p(3, 2) = -1;
    return p;
}

void Camera2::setImagePose(const Eigen::Matrix4f& pose) {
    imagePose = pose;
    position = pose.topRightCorner<3, 1>();
    Eigen::Matrix4f flipped = flipCameraAxes(pose);
    flipped.topLeftCorner<3, 3>() *= -1;
    view = flipped.inverse();
    // Uses the projection as it is now, so that must be set first; changing it later leaves
    // viewProjection stale.
    viewProjection = projection * view;
}

Eigen::Vector2f Camera2::project(const Eigen::Vector3f& world) const {
    Eigen::Vector4f clip = viewProjection * world.homogeneous();
    float x = clip.x() / clip.w(), y = clip.y() / clip.w();
    return {float((x * 0.5 + 0.5) * imageWidth), float((1 - (y * 0.5 + 0.5)) * imageHeight)};
}

Eigen::Vector3f Camera2::unproject(const Eigen::Vector2f& pixel, float depthMetres) const {
    // The ray has z = 1 for intrinsics ending in the row 0 0 1, so the depth scales along the
    // viewing axis, not along the ray.
    Eigen::Vector3f ray = intrinsics.inverse() * pixel.homogeneous();
    return position + depthMetres * (imagePose.topLeftCorner<3, 3>() * ray);
}

void Camera2::setImageSize(uint32_t width, uint32_t height) {
    imageWidth = width;
    imageHeight = height;
}

namespace {
template <class Matrix>
std::vector<float> rowByRow(const Matrix& matrix) {
    std::vector<float> numbers;
    for (int row = 0; row < matrix.rows(); ++row)
        for (int column = 0; column < matrix.cols(); ++column) numbers.push_back(matrix(row, column));
    return numbers;
}
}

std::vector<float> Camera2::intrinsicsVector() const { return rowByRow(intrinsics); }

std::vector<float> Camera2::poseVector() const {
    Eigen::Matrix4f pose = flippedPose;
    // Negating the first column back leaves the second and third negated, which is the image axes.
    pose.block<3, 1>(0, 0) *= -1;
    return rowByRow(pose);
}
