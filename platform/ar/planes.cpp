#include "platform/ar/planes.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <opencv2/rgbd.hpp>

namespace ar {
namespace {
using Eigen::Matrix4f;
using Eigen::Vector2f;
using Eigen::Vector3f;

constexpr int block = 16, leastPixels = 4 * block * block;
constexpr float leastLength = 0.25f, leastWidth = 0.12f;   // metres: smaller ones are mostly pieces of something round
constexpr double threshold = 0.015;                   // metres from the plane
constexpr int every = 4;                              // pixels between the points that are kept
constexpr float samePlane = 0.02f, sameBand = 0.3f;   // metres across the plane, and along it
const float sameNormal = std::cos(3 * float(M_PI) / 180);
constexpr float mostWeight = 1e6f;                    // old views fade, as tracking may drift

struct Extent {
    Vector2f low = Vector2f::Constant(INFINITY), high = Vector2f::Constant(-INFINITY);   // along x and z
};

/// Without the outermost points, which may be others that happen to lie in the plane.
Extent extentIn(const Matrix4f& transform, const std::vector<Vector3f>& points) {
    const Matrix4f inverse = transform.inverse();
    Extent extent;
    for (int axis = 0; axis < 2; ++axis) {
        std::vector<float> values;
        for (const Vector3f& point : points) values.push_back(inverse.row(2 * axis).dot(point.homogeneous()));
        const size_t strays = values.size() / 50;
        std::nth_element(values.begin(), values.begin() + ptrdiff_t(strays), values.end());
        extent.low[axis] = values[strays];
        std::nth_element(values.begin(), values.end() - 1 - ptrdiff_t(strays), values.end());
        extent.high[axis] = values[values.size() - 1 - strays];
    }
    return extent;
}

Extent extentOf(const Anchor& anchor) { return {-anchor.plane->extent / 2, anchor.plane->extent / 2}; }

Vector3f mean(const std::vector<Vector3f>& points) {
    Vector3f sum = Vector3f::Zero();
    for (const Vector3f& point : points) sum += point;
    return sum / float(points.size());
}

/// Keeps the heading of `transform`.
void setNormal(Matrix4f& transform, const Vector3f& normal) {
    const Vector3f x = transform.col(0).head<3>(), across = (x - x.dot(normal) * normal).normalized();
    transform.col(0).head<3>() = across, transform.col(1).head<3>() = normal, transform.col(2).head<3>() = across.cross(normal);
}

Anchor placed(Anchor anchor, const Extent& extent) {
    const Vector2f middle = (extent.low + extent.high) / 2;
    anchor.transform.col(3) += anchor.transform.col(0) * middle.x() + anchor.transform.col(2) * middle.y();
    anchor.plane->extent = extent.high - extent.low;
    return anchor;
}
}

std::vector<SeenPlane> findPlanes(const DepthSurface& surface) {
    const PixelsF& metres = surface.metres();
    const CameraParameters& camera = surface.camera();
    cv::Mat3f points(metres.height, metres.width);
    for (int y = 0; y < metres.height; ++y)
        for (int x = 0; x < metres.width; ++x) {
            const float z = metres.at(x, y) > 0 ? metres.at(x, y) : NAN;
            points(y, x) = {(float(x) - camera.principal_x) / camera.focal_x * z, (float(y) - camera.principal_y) / camera.focal_y * z, z};
        }
    cv::Mat1b owners;
    std::vector<cv::Vec4f> equations;
    cv::rgbd::RgbdPlane(cv::rgbd::RgbdPlane::RGBD_PLANE_METHOD_DEFAULT, block, leastPixels, threshold)(points, owners, equations);

    const Matrix4f& worldFromImage = surface.worldFromImage();
    std::vector<SeenPlane> planes(equations.size());
    for (int y = every / 2; y < metres.height; y += every)
        for (int x = every / 2; x < metres.width; x += every) {
            const size_t owner = owners(y, x);
            if (owner >= planes.size()) continue;
            const cv::Vec3f& p = points(y, x);
            planes[owner].points.push_back((worldFromImage * Eigen::Vector4f(p[0], p[1], p[2], 1)).head<3>());
            planes[owner].weight += 1 / (1 + p[2] * p[2] * p[2] * p[2]);
        }
    const Vector3f eye = worldFromImage.col(3).head<3>();
    for (size_t i = 0; i < planes.size(); ++i) {
        SeenPlane& plane = planes[i];
        if (plane.points.empty()) continue;
        plane.normal = leveled(worldFromImage.topLeftCorner<3, 3>() * Vector3f(equations[i][0], equations[i][1], equations[i][2]).normalized());
        if (plane.normal.dot(eye - plane.points.front()) < 0) plane.normal *= -1;
    }
    std::erase_if(planes, [](const SeenPlane& plane) {
        if (plane.points.size() < 20 || !(isAligned(plane.normal, RaycastAlignment::Horizontal) || isAligned(plane.normal, RaycastAlignment::Vertical))) return true;
        const Vector2f size = anchorOf(plane).plane->extent;
        return size.maxCoeff() < leastLength || size.minCoeff() < leastWidth;
    });
    return planes;
}

Anchor anchorOf(const SeenPlane& plane) {
    Anchor anchor;
    anchor.plane = Plane{.horizontal = isAligned(plane.normal, RaycastAlignment::Horizontal), .extent = Vector2f::Zero(), .weight = plane.weight};
    anchor.transform = surfaceAxes(mean(plane.points), plane.normal, -Vector3f::UnitZ());
    return placed(anchor, extentIn(anchor.transform, plane.points));
}

bool isSame(const Anchor& anchor, const SeenPlane& plane) {
    const Vector3f normal = anchor.transform.col(1).head<3>();
    if (!anchor.plane || normal.dot(plane.normal) < sameNormal) return false;
    if (std::abs(normal.dot(mean(plane.points) - anchor.transform.col(3).head<3>())) > samePlane) return false;
    const Extent known = extentOf(anchor), seen = extentIn(anchor.transform, plane.points);
    return ((seen.low - known.high).array() < sameBand).all() && ((known.low - seen.high).array() < sameBand).all();
}

Anchor merged(const Anchor& anchor, const SeenPlane& plane) {
    Anchor better = anchor;
    const float share = plane.weight / (plane.weight + anchor.plane->weight);
    const Vector3f before = anchor.transform.col(1).head<3>(), normal = leveled((before + share * (plane.normal - before)).normalized());
    const Vector3f middle = anchor.transform.col(3).head<3>();
    setNormal(better.transform, normal);
    better.transform.col(3).head<3>() += share * normal.dot(mean(plane.points) - middle) * normal;
    better.plane->weight = std::min(anchor.plane->weight + plane.weight, mostWeight);
    const Extent known = extentOf(anchor), seen = extentIn(better.transform, plane.points);
    return placed(better, {known.low.cwiseMin(seen.low), known.high.cwiseMax(seen.high)});
}

SeenPlane asSeen(const Anchor& anchor) {
    SeenPlane plane{anchor.transform.col(1).head<3>(), {}, anchor.plane->weight};
    for (const float x : {-0.5f, 0.5f})
        for (const float z : {-0.5f, 0.5f})
            plane.points.push_back((anchor.transform * Eigen::Vector4f(x * anchor.plane->extent.x(), 0, z * anchor.plane->extent.y(), 1)).head<3>());
    return plane;
}

}
