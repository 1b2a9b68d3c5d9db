#include "platform/ar/DepthSurface.h"

#include "core/geometry/Camera2.h"

#include <Eigen/Eigenvalues>
#include <Eigen/Geometry>
#include <cmath>

namespace ar {
namespace {
using Eigen::Vector2i;
using Eigen::Vector3f;

constexpr int reach = 9;                                  // pixels around the middle of a patch
constexpr float outlier = 0.02f;                          // metres from the plane
constexpr float leastDepth = 0.1f, mostDepth = 10;        // metres
constexpr float sameSpot = 0.1f;                          // metres between a known point and what is seen there
}

CameraParameters depthCamera(const Frame& frame, int width, int height) {
    const Eigen::Matrix3f& k = frame.intrinsics;
    const float sx = float(width) / float(frame.imageWidth), sy = float(height) / float(frame.imageHeight);
    const float shift = frame.depthReading.throughCentres ? 0.5f : 0;
    return {.image_width = width, .image_height = height, .focal_x = k(0, 0) * sx, .focal_y = k(1, 1) * sy,
            .principal_x = (k(0, 2) + shift) * sx - shift, .principal_y = (k(1, 2) + shift) * sy - shift};
}

DepthSurface::DepthSurface(const Frame& frame) : worldFromImage_(flipCameraAxes(frame.worldFromCamera)) {
    const FrameContent::Depth* measured = frame.depth();
    if (!measured) return;
    metres_ = withoutOffset(measured->metres, frame.depthReading.offset);
    camera_ = depthCamera(frame, metres_.width, metres_.height);
    for (size_t i = 0; i < metres_.data.size(); ++i)
        if (!(metres_.data[i] >= leastDepth && metres_.data[i] <= mostDepth) || measured->confidence.data[i] < 1) metres_.data[i] = 0;
}

DepthSurface::Line DepthSurface::line(const Vector3f& origin, const Vector3f& direction) const {
    const Eigen::Matrix3f turn = worldFromImage_.topLeftCorner<3, 3>().transpose();
    return {turn * (origin - worldFromImage_.col(3).head<3>()), turn * direction.normalized()};
}

std::optional<Vector2i> DepthSurface::pixel(const Vector3f& point) const {
    if (point.z() < 0.01f) return {};
    const float x = camera_.focal_x * point.x() / point.z() + camera_.principal_x, y = camera_.focal_y * point.y() / point.z() + camera_.principal_y;
    if (!(x > -0.5f && y > -0.5f && x < float(metres_.width) - 0.5f && y < float(metres_.height) - 0.5f)) return {};
    return Vector2i(int(std::lround(x)), int(std::lround(y)));
}

/// In image axes. The second fit leaves out what doesn't lie on the first one.
std::optional<DepthSurface::Hit> DepthSurface::planeAround(Vector2i middle) const {
    std::array<Vector3f, size_t((2 * reach + 1) * (2 * reach + 1))> points;
    size_t count = 0;
    for (int y = std::max(middle.y() - reach, 0); y <= std::min(middle.y() + reach, metres_.height - 1); ++y)
        for (int x = std::max(middle.x() - reach, 0); x <= std::min(middle.x() + reach, metres_.width - 1); ++x)
            if (const float z = metres_.at(x, y); z > 0)
                points[count++] = {(float(x) - camera_.principal_x) / camera_.focal_x * z, (float(y) - camera_.principal_y) / camera_.focal_y * z, z};
    std::optional<Hit> plane;
    for (int round = 0; round < 2; ++round) {
        Vector3f sum = Vector3f::Zero();
        Eigen::Matrix3f products = Eigen::Matrix3f::Zero();
        int used = 0;
        for (size_t i = 0; i < count; ++i) {
            if (plane && std::abs((points[i] - plane->point).dot(plane->normal)) > outlier) continue;
            sum += points[i], products += points[i] * points[i].transpose(), ++used;
        }
        if (used < 20) return {};
        const Vector3f mean = sum / float(used);
        Eigen::SelfAdjointEigenSolver<Eigen::Matrix3f> axes;
        axes.computeDirect(products / float(used) - mean * mean.transpose());
        plane = Hit{mean, axes.eigenvectors().col(0)};
    }
    if (plane->normal.dot(plane->point) > 0) plane->normal *= -1;
    return plane;
}

/// The plane around `pixel` met by the line, and again around the place where that was.
std::optional<DepthSurface::Hit> DepthSurface::meet(const Line& line, Vector2i at) const {
    std::optional<Hit> hit;
    for (int round = 0; round < 3; ++round) {
        const auto plane = planeAround(at);
        if (!plane) return {};
        const float slope = plane->normal.dot(line.direction);
        if (std::abs(slope) < 0.02f) return {};   // along the surface
        const float distance = plane->normal.dot(plane->point - line.origin) / slope;
        if (!(distance > 0 && distance < 2 * mostDepth)) return {};
        hit = Hit{line.origin + distance * line.direction, plane->normal};
        const auto next = pixel(hit->point);
        if (!next) return {};
        if ((*next - at).cwiseAbs().maxCoeff() <= 1) break;
        at = *next;
    }
    hit->point = (worldFromImage_ * hit->point.homogeneous()).head<3>();
    hit->normal = worldFromImage_.topLeftCorner<3, 3>() * hit->normal;
    return hit;
}

std::optional<DepthSurface::Hit> DepthSurface::hit(const Vector3f& origin, const Vector3f& direction) const {
    if (empty()) return {};
    const Line line = this->line(origin, direction);
    if (line.origin.norm() < 1e-3f) {
        const auto at = pixel(line.direction);
        return at ? meet(line, *at) : std::nullopt;
    }
    // The first place where the line passes behind what was seen.
    bool infront = false;
    for (float distance = leastDepth; distance < mostDepth; distance *= 1.02f) {
        const Vector3f point = line.origin + distance * line.direction;
        const auto at = pixel(point);
        const float seen = at ? metres_.at(at->x(), at->y()) : 0;
        if (!(seen > 0)) continue;
        if (point.z() >= seen && infront && point.z() < seen + 0.02f * distance + sameSpot) return meet(line, *at);
        infront = point.z() < seen;
    }
    return {};
}

std::optional<DepthSurface::Hit> DepthSurface::hitNear(const Vector3f& point, const Vector3f& origin, const Vector3f& direction) const {
    if (empty()) return {};
    const Vector3f expected = line(point, direction).origin;
    const auto at = pixel(expected);
    if (!at || std::abs(metres_.at(at->x(), at->y()) - expected.z()) > sameSpot) return {};
    const auto hit = meet(line(origin, direction), *at);
    return hit && (hit->point - point).norm() < 2 * sameSpot ? hit : std::nullopt;
}

}
