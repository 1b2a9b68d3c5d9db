#include "core/geometry/MinimumBox.h"

#include "core/base/Log.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <cstring>
#include <limits>
#include <numbers>
#include <unordered_map>

namespace {
using Key = std::array<float, 3>;  // whole numbers; as floats they can't overflow

struct KeyHash {
    size_t operator()(const Key& key) const {
        uint32_t bits[3];
        std::memcpy(bits, key.data(), sizeof bits);
        uint64_t hash = bits[0] * 0x9E3779B97F4A7C15u + bits[1];
        hash = (hash ^ hash >> 29) * 0xBF58476D1CE4E5B9u + bits[2];
        return (hash ^ hash >> 32) * 0x94D049BB133111EBu >> 7;
    }
};

struct Voxel {
    size_t count = 0;
    Eigen::Vector3d sum = Eigen::Vector3d::Zero();
};

/// The means of well-filled voxels in the order of their keys; without heights, of whole columns.
template <class PointAt>
std::vector<Eigen::Vector3f> filter_points_by_voxel_density(size_t count, PointAt&& pointAt, bool dropHeights,
                                                            float voxelSize, float tolerance) {
    std::unordered_map<Key, Voxel, KeyHash> voxels;
    const float perMetre = 1 / voxelSize;
    Key lastKey{};
    Voxel* last = nullptr;  // neighbours in a mesh mostly share a voxel
    size_t total = 0;
    for (size_t i = 0; i < count; ++i) {
        Eigen::Vector3f point = pointAt(i);
        if (!point.allFinite()) continue;
        if (dropHeights) point.y() = 0;
        Key key;
        for (int axis = 0; axis < 3; ++axis) key[size_t(axis)] = std::floor(point[axis] * perMetre) + 0.0f;  // no -0
        if (!last || key != lastKey) last = &voxels[key], lastKey = key;
        ++last->count, ++total;
        last->sum += point.cast<double>();
    }
    logFormat(" Spatial map had %zu entries", voxels.size());
    if (voxels.empty()) return {};

    size_t most = 0;
    for (auto& [key, voxel] : voxels) most = std::max(most, voxel.count);
    float average = float(double(total) / double(voxels.size()));
    double atLeast = std::trunc(std::floor(0.2 * double(most) + 0.8 * average) * tolerance);
    logFormat(" >> Using %5.0f min points per voxel,  avg per vox: %.1f  max: %.1f", atLeast, average, double(most));

    std::vector<std::pair<Key, Eigen::Vector3f>> dense;
    for (auto& [key, voxel] : voxels)
        if (double(voxel.count) >= atLeast) dense.emplace_back(key, Eigen::Vector3f((voxel.sum / double(voxel.count)).template cast<float>()));
    std::sort(dense.begin(), dense.end(), [](auto& a, auto& b) { return a.first < b.first; });
    std::vector<Eigen::Vector3f> means;
    for (auto& [key, mean] : dense) means.push_back(mean);
    logFormat(" Final filtered: %zu", means.size());
    return means;
}

/// A rectangle on the ground in axes turned by whole degrees.
struct Footprint {
    float minA, maxA, minB, maxB, area = std::numeric_limits<float>::infinity();
    int degrees = 0;
};

Footprint smallestFootprint(const std::vector<Eigen::Vector3f>& points) {
    Footprint best;
    for (int degrees = 0; degrees < 360; ++degrees) {
        float angle = float(degrees) * float(std::numbers::pi / 180), s = std::sin(angle), c = std::cos(angle);
        float minA = 1e30f, maxA = -1e30f, minB = 1e30f, maxB = -1e30f;
        for (const Eigen::Vector3f& p : points) {
            float a = c * p.x() - s * p.z(), b = s * p.x() + c * p.z();
            minA = std::min(minA, a), maxA = std::max(maxA, a);
            minB = std::min(minB, b), maxB = std::max(maxB, b);
        }
        float area = std::abs((maxA - minA) * (maxB - minB));
        if (area < best.area) best = {minA, maxA, minB, maxB, area, degrees};
    }
    return best;
}

template <class PointAt>
bool findBox(size_t count, PointAt&& pointAt, OBBPoints& box, float tolerance, float voxelSize) {
    box = {};
    if (!(voxelSize > 0) || !std::isfinite(voxelSize)) {
        logLine("[Error] The minimum box needs a positive voxel size");
        return false;
    }
    auto start = std::chrono::steady_clock::now();
    logFormat(" get_min_vertical_obb_mesh - vertices: %zu", count);
    auto columns = filter_points_by_voxel_density(count, pointAt, true, voxelSize, tolerance);
    logLine(" ------ Y -------");
    auto voxels = filter_points_by_voxel_density(count, pointAt, false, voxelSize, tolerance);
    logFormat(" Filtered %zu points to %zu points", count, columns.size());
    if (columns.empty() || voxels.empty()) return false;

    auto [lowest, highest] = std::minmax_element(voxels.begin(), voxels.end(), [](auto& a, auto& b) { return a.y() < b.y(); });
    const Footprint f = smallestFootprint(columns);
    const float angle = -float(f.degrees) * float(std::numbers::pi / 180), s = std::sin(angle), c = std::cos(angle);
    const float around[4][2] = {{f.minA, f.minB}, {f.maxA, f.minB}, {f.maxA, f.maxB}, {f.minA, f.maxB}};
    for (int i = 0; i < 8; ++i) {
        auto [a, b] = around[i % 4];
        box.corners[i] = {a * c - b * s, i < 4 ? lowest->y() : highest->y(), a * s + b * c};
        box.center += box.corners[i] / 8;
    }
    box.width = (box.corners[1] - box.corners[0]).norm();
    box.height = highest->y() - lowest->y();
    box.depth = (box.corners[3] - box.corners[0]).norm();
    box.volume = box.height * box.width * box.depth;
    std::chrono::duration<double, std::milli> took = std::chrono::steady_clock::now() - start;
    logFormat(" >> OBB took %.2f ms", took.count());
    return true;
}
}

bool get_min_vertical_obb_mesh(std::span<const float> positions, OBBPoints& box, float tolerance, float voxelSize) {
    auto pointAt = [&](size_t i) { return Eigen::Vector3f(positions[3 * i], positions[3 * i + 1], positions[3 * i + 2]); };
    return findBox(positions.size() / 3, pointAt, box, tolerance, voxelSize);
}

bool get_min_vertical_obb_cloud(std::span<const Eigen::Vector3d> points, OBBPoints& box, float tolerance, float voxelSize) {
    return findBox(points.size(), [&](size_t i) { return Eigen::Vector3f(points[i].cast<float>()); }, box, tolerance, voxelSize);
}
