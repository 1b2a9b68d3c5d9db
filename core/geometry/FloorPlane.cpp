#include "core/geometry/FloorPlane.h"

#include "core/base/Parallel.h"

#include <Eigen/Eigenvalues>
#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <random>

using Eigen::Vector3f;

namespace {
constexpr float steepest = 0.9063f;         // cosine of 25 degrees, for faces and for the floor
constexpr float alike = 0.94f;              // of 20 degrees: a face of a noisy surface against its plane
constexpr float smallestShare = 0.05f;      // of the whole surface; the top of a ball has less
constexpr size_t sampleCount = 20'000, tries = 250;
constexpr int mostSurfaces = 12;

struct Sample {
    Vector3f point, normal;
};

/// Points spread evenly over the faces that look up, so that a simplified floor counts as much as a fine one.
struct Samples {
    std::vector<Sample> points;
    float perPoint = 0;      ///< share of the whole surface
    float tolerance = 0;     ///< metres that a surface may lie off its plane
};

Samples sampleLevelFaces(const SimpleObjMesh& mesh) {
    auto corner = [&](size_t face, size_t k) { return Vector3f(Vector3f::Map(&mesh.positions[3 * mesh.indices[3 * face + k]])); };
    std::vector<float> level(mesh.numFaces()), all(mesh.numFaces());
    parallelFor(mesh.numFaces(), [&](size_t face) {
        const Vector3f a = corner(face, 0), normal = (corner(face, 1) - a).cross(corner(face, 2) - a);
        const float size = normal.norm();
        if (!std::isfinite(size)) return;
        all[face] = size;
        if (normal.y() > steepest * size) level[face] = size;
    }, 4096);
    double whole = 0, upward = 0;
    for (size_t face = 0; face < all.size(); ++face) whole += all[face], upward += level[face];
    Samples samples;
    if (!(upward > 0)) return samples;

    Eigen::AlignedBox3f box;
    std::mt19937 random(1);
    std::uniform_real_distribution<float> unit(0, 1);
    const double step = upward / sampleCount;
    double reached = 0, next = step / 2;
    for (size_t face = 0; face < level.size(); ++face) {
        reached += level[face];
        if (level[face] == 0 || next >= reached) continue;
        const Vector3f a = corner(face, 0), b = corner(face, 1) - a, c = corner(face, 2) - a, normal = b.cross(c).normalized();
        for (; next < reached; next += step) {
            float u = unit(random), v = unit(random);
            if (u + v > 1) u = 1 - u, v = 1 - v;
            samples.points.push_back({a + u * b + v * c, normal});
            box.extend(samples.points.back().point);
        }
    }
    samples.perPoint = float(step / whole);
    samples.tolerance = std::min(0.02f, 0.01f * box.sizes().maxCoeff());
    return samples;
}

struct Surface {
    FloorPlane plane;
    size_t support = 0;
};

bool lies(const Sample& sample, const FloorPlane& plane, float tolerance) {
    return std::abs(plane.normal.dot(sample.point - plane.middle)) < tolerance && plane.normal.dot(sample.normal) > alike;
}

/// The plane through the points that lie near `plane` already.
Surface fitted(const std::vector<Sample>& samples, const FloorPlane& plane, float tolerance) {
    Eigen::Vector3d sum = Eigen::Vector3d::Zero();
    Eigen::Matrix3d products = Eigen::Matrix3d::Zero();
    size_t count = 0;
    for (const Sample& sample : samples) {
        if (!lies(sample, plane, tolerance)) continue;
        const Eigen::Vector3d offset = (sample.point - plane.middle).cast<double>();
        sum += offset, products += offset * offset.transpose(), ++count;
    }
    if (count < 3) return {plane, count};
    const Eigen::Vector3d mean = sum / double(count);
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> axes(products / double(count) - mean * mean.transpose());
    Vector3f normal = axes.eigenvectors().col(0).cast<float>();
    if (normal.y() < 0) normal = -normal;
    if (!(normal.y() > steepest)) return {plane, 0};
    return {{plane.middle + mean.cast<float>(), normal}, count};
}

Surface largestSurface(const std::vector<Sample>& samples, float tolerance, std::mt19937& random) {
    std::uniform_int_distribution<size_t> any(0, samples.size() - 1);
    std::vector<FloorPlane> planes;
    for (size_t i = 0; i < tries; ++i) {
        const Vector3f a = samples[any(random)].point;
        Vector3f normal = (samples[any(random)].point - a).cross(samples[any(random)].point - a).normalized();
        if (normal.y() < 0) normal = -normal;
        if (normal.y() > steepest) planes.push_back({a, normal});
    }
    std::vector<size_t> support(planes.size());
    parallelFor(planes.size(), [&](size_t i) {
        support[i] = size_t(std::count_if(samples.begin(), samples.end(), [&](const Sample& sample) { return lies(sample, planes[i], tolerance); }));
    });
    if (planes.empty()) return {};
    Surface best{planes[size_t(std::max_element(support.begin(), support.end()) - support.begin())], 0};
    for (float reach : {2.0f, 1.5f, 1.0f, 1.0f, 1.0f}) {
        best = fitted(samples, best.plane, reach * tolerance);
        if (best.support < 3) return {};
    }
    return best;
}
}

std::optional<FloorPlane> findFloor(const SimpleObjMesh& mesh) {
    Samples samples = sampleLevelFaces(mesh);
    std::mt19937 random(2);
    std::optional<FloorPlane> floor;
    size_t largest = 0;
    for (int i = 0; i < mostSurfaces && samples.points.size() >= 3; ++i) {
        const Surface surface = largestSurface(samples.points, samples.tolerance, random);
        if (i == 0 && float(surface.support) * samples.perPoint < smallestShare) return {};
        largest = std::max(largest, surface.support);
        if (3 * surface.support < largest) break;
        // Which one is lower shows where they lie above each other, not at their own middles.
        const auto below = [](const FloorPlane& a, const FloorPlane& b) { return a.normal.dot(a.middle - b.middle) + b.normal.dot(a.middle - b.middle) < 0; };
        if (!floor || below(surface.plane, *floor)) floor = surface.plane;
        std::erase_if(samples.points, [&](const Sample& sample) {
            return std::abs(surface.plane.normal.dot(sample.point - surface.plane.middle)) < 2 * samples.tolerance;
        });
    }
    return floor;
}

float floorHeight(const SimpleObjMesh& mesh) {
    if (const auto floor = findFloor(mesh)) return floor->middle.y();
    float lowest = INFINITY;
    for (uint32_t vertex : mesh.indices) lowest = std::min(lowest, mesh.positions[3 * vertex + 1]);
    return std::isfinite(lowest) ? lowest : 0;
}
