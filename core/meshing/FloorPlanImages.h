#pragma once

#include "core/base/Pixels.h"
#include "core/base/Result.h"
#include "core/geometry/SimpleCloud.h"

#include <Eigen/Core>
#include <filesystem>

/// The square of a scan that floor-plan images show from above: columns along x, rows along z. Metres.
struct FloorPlanFrame {
    static constexpr int pixels = 256;   ///< along each side

    float x = 0, z = 0;       ///< of column and row 0
    float y = 0;              ///< the lower side of a cube around the cloud
    float side = 0;
    float floorHeight = 0;

    /// A pixel's place on the floor.
    Eigen::Vector3f onFloor(float column, float row) const {
        return {x + side * column / pixels, floorHeight, z + side * row / pixels};
    }
};

struct FloorPlanImages {
    Pixels8 density;   ///< grey in three channels: how many points lie above each other, walls brightest
    Pixels8 normal;    ///< the mean normal's x, z and y as red, green and blue; 128 stands for 0
    FloorPlanFrame frame;
};

/// Draws a cloud that has points, each with its normal.
FloorPlanImages drawFloorPlanImages(const SimpleCloud& cloud);

/// Draws a cloud's file into two PNG files. A cloud without points makes none.
Result<FloorPlanFrame> CreateFloorPlanImages(const std::filesystem::path& cloud, const std::filesystem::path& density, const std::filesystem::path& normal);
