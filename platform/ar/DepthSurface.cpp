#include "platform/ar/DepthSurface.h"

#include "core/geometry/Camera2.h"

#include <Eigen/Eigenvalues>
#include <Eigen/Geometry>
#include <climits>
#include <cmath>

namespace ar {
namespace {
using Eigen::Vector2i;
using Eigen::Vector3f;

constexpr int inner = 3, reach = 9;                       // pixels around the middle of a patch
constexpr float tilt = 10 * float(M_PI) / 180, noise = 5 * float(M_PI) / 180;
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

bool isAligned(const Vector3f& normal, RaycastAlignment alignment) {
    return alignment == RaycastAlignment::Any || (alignment == RaycastAlignment::Horizontal ? normal.y() >= std::cos(tilt) : std::abs(normal.y()) <= std::sin(tilt));
}

Vector3f leveled(const Vector3f& normal) {
    if (std::abs(normal.y()) >= std::cos(noise)) return {0, std::copysign(1.f, normal.y()), 0};
    if (std::abs(normal.y()) <= std::sin(noise)) return Vector3f(normal.x(), 0, normal.z()).normalized();
    return normal;
}

Eigen::Matrix4f surfaceAxes(const Vector3f& point, const Vector3f& normal, const Vector3f& direction) {
    Vector3f heading = Vector3f::UnitY();
    if (std::abs(normal.y()) > 0.7f) {
        heading = {direction.x(), 0, direction.z()};
        if (heading.norm() < 0.01f * direction.norm()) heading = -Vector3f::UnitZ();   // straight down
    }
    Eigen::Matrix4f transform = Eigen::Matrix4f::Identity();
    const Vector3f back = -(heading - heading.dot(normal) * normal).normalized();
    transform.col(0).head<3>() = normal.cross(back), transform.col(1).head<3>() = normal;
    transform.col(2).head<3>() = back, transform.col(3).head<3>() = point;
    return transform;
}

DepthSurface::DepthSurface(const Frame& frame) : worldFromImage_(flipCameraAxes(frame.worldFromCamera)) {
    const Depth* measured = frame.depth();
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

/// Where nothing was measured, the nearest depth counts.
float DepthSurface::metresAt(Vector2i middle) const {
    float metres = 0;
    int nearest = INT_MAX;
    for (int y = std::max(middle.y() - inner, 0); y <= std::min(middle.y() + inner, metres_.height - 1); ++y)
        for (int x = std::max(middle.x() - inner, 0); x <= std::min(middle.x() + inner, metres_.width - 1); ++x)
            if (const int away = (Vector2i(x, y) - middle).squaredNorm(); metres_.at(x, y) > 0 && away < nearest) nearest = away, metres = metres_.at(x, y);
    return metres;
}

/// In image axes. Begins with the plane of the few pixels in the middle, so that an edge close by doesn't tilt it.
std::optional<DepthSurface::Hit> DepthSurface::planeAround(Vector2i middle) const {
    struct Sums {
        Vector3f points = Vector3f::Zero();
        Eigen::Matrix3f products = Eigen::Matrix3f::Zero();
        int count = 0;
    };
    const float centre = metresAt(middle), sameSide = 0.02f + 0.015f * centre * centre;   // not beyond an edge
    if (!(centre > 0)) return {};
    std::optional<Hit> plane;
    for (const int around : {inner, reach, reach}) {
        Sums sums;
        for (int y = std::max(middle.y() - around, 0); y <= std::min(middle.y() + around, metres_.height - 1); ++y)
            for (int x = std::max(middle.x() - around, 0); x <= std::min(middle.x() + around, metres_.width - 1); ++x) {
                const float z = metres_.at(x, y);
                if (!(z > 0) || (!plane && std::abs(z - centre) > sameSide)) continue;
                const Vector3f point((float(x) - camera_.principal_x) / camera_.focal_x * z, (float(y) - camera_.principal_y) / camera_.focal_y * z, z);
                if (plane && std::abs((point - plane->point).dot(plane->normal)) > outlier) continue;
                sums.points += point, sums.products += point * point.transpose(), ++sums.count;
            }
        if (sums.count < 12) return {};
        const Vector3f mean = sums.points / float(sums.count);
        Eigen::SelfAdjointEigenSolver<Eigen::Matrix3f> axes;
        axes.computeDirect(sums.products / float(sums.count) - mean * mean.transpose());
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
    if (!at || std::abs(metresAt(*at) - expected.z()) > sameSpot) return {};
    const auto hit = meet(line(origin, direction), *at);
    return hit && (hit->point - point).norm() < 2 * sameSpot ? hit : std::nullopt;
}

}
