#include "core/geometry/OrientedBoundingBox.h"

#include "core/geometry/MatrixCoding.h"

#include <Eigen/Geometry>

#include <algorithm>

using Vector3 = Eigen::Vector3f;

const std::array<std::array<int, 2>, 12> OrientedBoundingBox::edgeCorners{
    {{0, 1}, {1, 2}, {2, 3}, {3, 0}, {4, 5}, {5, 6}, {6, 7}, {7, 4}, {0, 4}, {1, 5}, {2, 6}, {3, 7}}};
const std::array<std::array<int, 4>, 6> OrientedBoundingBox::faceCorners{
    {{0, 1, 4, 5}, {1, 2, 5, 6}, {2, 3, 6, 7}, {0, 3, 4, 7}, {0, 1, 3, 2}, {4, 5, 7, 6}}};
const std::array<std::array<int, 4>, 6> OrientedBoundingBox::faceEdges{
    {{8, 12, 16, 17}, {9, 13, 17, 18}, {10, 14, 18, 19}, {11, 15, 16, 19}, {8, 9, 10, 11}, {12, 13, 14, 15}}};
const std::array<std::array<int, 3>, 8> OrientedBoundingBox::cornerNeighbours{
    {{1, 3, 4}, {0, 2, 5}, {1, 3, 6}, {0, 2, 7}, {0, 5, 7}, {1, 4, 6}, {2, 5, 7}, {3, 4, 6}}};
const std::array<std::vector<int>, 20> OrientedBoundingBox::handleFaces{
    {{0, 3, 4}, {0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {0, 3, 5}, {0, 1, 5}, {1, 2, 5}, {2, 3, 5}, {0, 4}, {1, 4},
     {2, 4}, {3, 4}, {0, 5}, {1, 5}, {2, 5}, {3, 5}, {0, 3}, {0, 1}, {1, 2}, {2, 3}}};

OrientedBoundingBox::Axis OrientedBoundingBox::axisTo(int corner) const {
    Vector3 side = points[size_t(corner)] - points[0];
    float length = side.norm();
    return {side / length, length};
}

Vector3 OrientedBoundingBox::center() const {
    Vector3 sum = Vector3::Zero();
    for (const Vector3& point : points) sum += point;
    return sum / 8;
}

Eigen::Matrix4f OrientedBoundingBox::faceTransform(int face) const {
    Eigen::Matrix4f transform = Eigen::Matrix4f::Identity();
    if (face < 0 || face > 5) return transform;
    auto [a, b, c, d] = faceCorners[size_t(face)];
    transform.col(0).head<3>() = (points[a] - points[b]).normalized();
    transform.col(1).head<3>() = (points[c] - points[a]).normalized();
    transform.col(2).head<3>() = faceNormal(face);
    transform.col(3).head<3>() = (points[a] + points[b] + points[c] + points[d]) * 0.25f;
    return transform;
}

Eigen::Vector2d OrientedBoundingBox::faceSize(int face) const {
    if (face < 0 || face > 5) return Eigen::Vector2d::Zero();
    auto [a, b, c, d] = faceCorners[size_t(face)];
    return {double((points[a] - points[b]).norm()), double((points[c] - points[a]).norm())};
}

Vector3 OrientedBoundingBox::faceNormal(int face) const {
    switch (face) {
        case 0: return -lengthAxis().first;
        case 1: return widthAxis().first;
        case 2: return lengthAxis().first;
        case 3: return -widthAxis().first;
        case 4: return -heightAxis().first;
        case 5: return heightAxis().first;
        default: return Vector3::UnitY();
    }
}

Vector3 OrientedBoundingBox::handlePosition(int handle) const {
    if (handle < 0 || handle > 19) return center();
    if (handle < 8) return points[size_t(handle)];
    auto [a, b] = edgeCorners[size_t(handle - 8)];
    return (points[a] + points[b]) * 0.5f;
}

Vector3 OrientedBoundingBox::cornerBisector(int corner, int face) const {
    Vector3 sum = Vector3::Zero();
    if (corner < 0 || corner > 7 || face < 0 || face > 5) return sum;
    const auto& onFace = faceCorners[size_t(face)];
    for (int neighbour : cornerNeighbours[size_t(corner)])
        if (std::find(onFace.begin(), onFace.end(), neighbour) != onFace.end())
            sum += (points[size_t(neighbour)] - points[size_t(corner)]).normalized();
    return sum * 0.5f;
}

void OrientedBoundingBox::translate(const Vector3& offset) {
    for (Vector3& point : points) point += offset;
    tell();
}

void OrientedBoundingBox::applyTransform(const Eigen::Matrix4f& transform) {
    for (Vector3& point : points) point = (transform * point.homogeneous()).head<3>();
    tell();
}

void OrientedBoundingBox::rotate(const Vector3& pivot, const Vector3& axis, float radians) {
    Eigen::Matrix4f turn = Eigen::Matrix4f::Identity();
    if (axis.norm() > 0) turn.topLeftCorner<3, 3>() = Eigen::AngleAxisf(radians, axis.normalized()).matrix();
    translate(-pivot);
    applyTransform(turn);
    translate(pivot);
}

void OrientedBoundingBox::offsetFace(float metres) {
    for (int face = 0; face < 6; ++face) {
        Vector3 step = faceNormal(face) * metres;
        for (int corner : faceCorners[size_t(face)]) points[size_t(corner)] += step;
    }
}

void OrientedBoundingBox::moveFace(int face, float metres, bool mayPass) {
    constexpr float thinnest = 0.001f;
    if (face < 0 || face > 5) return;
    const float thickness = (face > 3 ? heightAxis() : face % 2 ? widthAxis() : lengthAxis()).second, left = thickness + metres;
    if (!(left >= thinnest) && !(mayPass && left <= -thinnest)) metres = std::min(thinnest, thickness) - thickness;
    const Vector3 step = faceNormal(face) * metres;
    if (!step.allFinite()) return;
    for (int corner : faceCorners[size_t(face)]) points[size_t(corner)] += step;
    tell();
}

void OrientedBoundingBox::rotateCornerOrder() {
    std::rotate(points.begin(), points.begin() + 1, points.begin() + 4);
    std::rotate(points.begin() + 4, points.begin() + 5, points.end());
    tell();
}

void OrientedBoundingBox::alignLengthAxis(const Vector3& direction) {
    float best = 100000;
    int turns = 0;
    for (int i = 0; i < 4; ++i) {
        float angle = angleBetweenVectors(lengthAxis().first, direction);
        if (angle < best) best = angle, turns = i;
        rotateCornerOrder();
    }
    for (int i = 0; i < turns; ++i) rotateCornerOrder();
}
