/*
 * Thins a cloud to one averaged point per occupied voxel. Each point gets a cell number, sorting
 * brings the points of a cell together, and each run of equal cells is then averaged in parallel.
 * A cloud spanning too many cells is returned unchanged.
 */
#include "core/geometry/ColorCloud.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"

#include <Eigen/Core>
#include <algorithm>
#include <cmath>
#include <tbb/parallel_sort.h>

ColorCloud thinned(const ColorCloud& cloud, float voxelSize) {
    if (cloud.empty()) return {};
    constexpr size_t grain = 16384;
    // Three axes of 21 bits fit into the 63 lower bits of a cell number.
    constexpr int64_t cellsPerAxis = 1 << 21;
    // Rounds down rather than towards zero, so that the cells on both sides of 0 stay separate.
    auto cellOf = [&](float coordinate) { return std::floor(double(coordinate) / voxelSize); };
    double low[3], high[3];
    for (int axis = 0; axis < 3; ++axis) {
        auto [least, most] = std::minmax_element(cloud.begin(), cloud.end(), [&](const ColorPoint& a, const ColorPoint& b) {
            return a.position[axis] < b.position[axis];
        });
        low[axis] = cellOf(least->position[axis]), high[axis] = cellOf(most->position[axis]);
        if (!(high[axis] - low[axis] < cellsPerAxis)) {
            logLine("[cloud] too large for its voxel size: not thinned");
            return cloud;
        }
    }

    struct Member {
        uint64_t cell;
        uint32_t point;
        // Ordering by point within a cell fixes the order of summing, so the result doesn't depend
        // on how the threads sort.
        bool operator<(const Member& other) const { return cell != other.cell ? cell < other.cell : point < other.point; }
    };
    std::vector<Member> members(cloud.size());
    parallelFor(cloud.size(), [&](size_t i) {
        uint64_t cell = 0;
        // Subtracting the lowest cell makes the numbers start at 0, as the unsigned conversion
        // needs.
        for (int axis = 2; axis >= 0; --axis) cell = cell * cellsPerAxis + uint64_t(cellOf(cloud[i].position[axis]) - low[axis]);
        members[i] = {cell, uint32_t(i)};
    }, grain);
    tbb::parallel_sort(members.begin(), members.end());

    std::vector<uint32_t> starts;
    for (size_t i = 0; i < members.size(); ++i)
        if (i == 0 || members[i].cell != members[i - 1].cell) starts.push_back(uint32_t(i));
    ColorCloud result(starts.size());
    parallelFor(starts.size(), [&](size_t i) {
        const size_t begin = starts[i], end = i + 1 < starts.size() ? starts[i + 1] : members.size();
        Eigen::Vector3d position(0, 0, 0), normal(0, 0, 0), color(0, 0, 0);
        for (size_t m = begin; m < end; ++m) {
            const ColorPoint& point = cloud[members[m].point];
            position += Eigen::Vector3f::Map(point.position).cast<double>();
            normal += Eigen::Vector3f::Map(point.normal).cast<double>();
            color += Eigen::Vector3d(point.color[0], point.color[1], point.color[2]);
        }
        const double count = double(end - begin);
        Eigen::Vector3f::Map(result[i].position) = (position / count).cast<float>();
        // Opposite normals may cancel out; Eigen leaves a zero vector as it is.
        Eigen::Vector3f::Map(result[i].normal) = normal.normalized().cast<float>();
        for (int channel = 0; channel < 3; ++channel) result[i].color[channel] = uint8_t(std::lround(color[channel] / count));
    }, grain);
    return result;
}
