#include "core/geometry/Camera2.h"

#include <Eigen/Geometry>
#include <Eigen/LU>

Eigen::Matrix4f flipCameraAxes(const Eigen::Matrix4f& worldFromCamera) {
    Eigen::Matrix4f flipped = worldFromCamera;
    flipped.block<3, 2>(0, 1) *= -1;
    return flipped;
}

void Camera2::setImagePose(const Eigen::Matrix4f& pose) {
    imagePose = pose;
    position = pose.topRightCorner<3, 1>();
    Eigen::Matrix4f flipped = flipCameraAxes(pose);
    flipped.topLeftCorner<3, 3>() *= -1;
    view = flipped.inverse();
    viewProjection = projection * view;
}

Eigen::Vector2f Camera2::project(const Eigen::Vector3f& world) const {
    Eigen::Vector4f clip = viewProjection * world.homogeneous();
    float x = clip.x() / clip.w(), y = clip.y() / clip.w();
    return {float((x * 0.5 + 0.5) * imageWidth), float((1 - (y * 0.5 + 0.5)) * imageHeight)};
}

Eigen::Vector3f Camera2::unproject(const Eigen::Vector2f& pixel, float depthMetres) const {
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
    pose.block<3, 1>(0, 0) *= -1;
    return rowByRow(pose);
}
