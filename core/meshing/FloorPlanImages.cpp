#include "core/meshing/FloorPlanImages.h"

#include "core/base/Log.h"
#include "core/geometry/FloorEstimate.h"

#include <algorithm>
#include <cmath>

using Eigen::Vector3d, Eigen::Vector3f;

namespace {
constexpr int pixels = FloorPlanFrame::pixels;

/// The most populated height among surfaces that look up: a ceiling is as large as its floor, and seen better.
float floorHeight(const SimpleCloud& cloud) {
    std::vector<Vector3f> upward;
    for (size_t i = 0; i < cloud.numPoints(); ++i)
        if (cloud.normal(i).y() > 0.8f) upward.push_back(cloud.point(i).cast<float>());
    if (upward.empty())
        for (size_t i = 0; i < cloud.numPoints(); ++i) upward.push_back(cloud.point(i).cast<float>());
    return EstimateFloorHeight(upward[0].data(), upward.size()).floorY;
}

uint8_t toByte(float value) { return value > 0 ? uint8_t(std::nearbyint(std::min(value, 255.f))) : 0; }
}

FloorPlanImages drawFloorPlanImages(const SimpleCloud& cloud) {
    Vector3d lowest = cloud.point(0), highest = lowest;
    for (size_t i = 0; i < cloud.numPoints(); ++i) lowest = lowest.cwiseMin(cloud.point(i)), highest = highest.cwiseMax(cloud.point(i));
    const Vector3d size = highest - lowest;
    // A single spot still has a place.
    const double range = std::max({size.x(), size.z(), 1e-3}), side = 1.1 * range;
    const Vector3d corner = (lowest + highest) / 2 - Vector3d::Constant(side / 2);

    struct Cell {
        Vector3f normal{0, 0, 0};
        float count = 0;
    };
    std::vector<Cell> cells(pixels * pixels);
    float most = 0;
    auto pixel = [&](double place) { return std::clamp(int(std::round(pixels * place / side)), 0, pixels - 1); };
    for (size_t i = 0; i < cloud.numPoints(); ++i) {
        const Vector3d place = cloud.point(i) - corner;
        Cell& cell = cells[size_t(pixel(place.z()) * pixels + pixel(place.x()))];
        cell.normal += cloud.normal(i);
        most = std::max(most, ++cell.count);
    }

    FloorPlanImages images{Pixels8(pixels, pixels, 3), Pixels8(pixels, pixels, 3),
                           {float(corner.x()), float(corner.z()), float(corner.y()), float(side), floorHeight(cloud)}};
    const float half = (most - 1) * 0.5f;
    for (size_t i = 0; i < cells.size(); ++i) {
        const Cell& cell = cells[i];
        const float grey = cell.count == 0 ? 0 : half > 0 ? (cell.count - 1) / half * 255 : 255;
        std::fill_n(&images.density.data[3 * i], 3, grey < 30 ? uint8_t(0) : toByte(grey));
        const Vector3f mean = cell.count > 0 ? Vector3f(cell.normal / cell.count) : Vector3f::Zero();
        const float channels[] = {mean.x(), mean.z(), mean.y()};
        for (size_t c = 0; c < 3; ++c) images.normal.data[3 * i + c] = toByte((channels[c] * 0.5f + 0.5f) * 255);
    }
    return images;
}

Result<FloorPlanFrame> CreateFloorPlanImages(const std::filesystem::path& file, const std::filesystem::path& density, const std::filesystem::path& normal) {
    SimpleCloud cloud;
    if (auto read = cloud.loadCloud(file); !read) return read.failure();
    if (!cloud.numPoints()) return Failure{"The cloud has no points"};
    cloud.needNormals();
    const FloorPlanImages images = drawFloorPlanImages(cloud);
    logFormat(" Max range: %.2f ", double(images.frame.side));
    if (auto written = writePng(density, images.density); !written) return written.failure();
    if (auto written = writePng(normal, images.normal); !written) return written.failure();
    return images.frame;
}
