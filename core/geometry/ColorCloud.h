#pragma once

#include <cstdint>
#include <vector>

/// A point of a cloud that is on its way to a file. Metres; the normal is a unit vector or zero.
struct ColorPoint {
    float position[3] = {0, 0, 0}, normal[3] = {0, 0, 0};
    uint8_t color[3] = {0, 0, 0};  ///< red, green, blue
};
using ColorCloud = std::vector<ColorPoint>;

/// One point for every cube of `voxelSize` metres that holds any: the mean of its points.
/// A cloud of more than 2 million cubes along an axis stays as it is.
ColorCloud thinned(const ColorCloud& cloud, float voxelSize);
