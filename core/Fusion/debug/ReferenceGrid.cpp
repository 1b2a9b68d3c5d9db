#include "core/Fusion/debug/ReferenceGrid.h"

#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>

namespace {
int blocksFor(int size) { return (size + blockEdge - 1) / blockEdge; }
}

ReferenceGrid::ReferenceGrid(int size, float voxelScale, float truncation)
    : VoxelVolume(blocksFor(size) * blocksFor(size) * blocksFor(size), voxelScale, truncation), size_(size), blocks_(blocksFor(size)) {
    for (int z = 0; z < blocks_; ++z)
        for (int y = 0; y < blocks_; ++y)
            for (int x = 0; x < blocks_; ++x) create({x, y, z});
}

int ReferenceGrid::find(const Eigen::Vector3i& block) const {
    if ((block.array() < 0).any() || (block.array() >= blocks_).any()) return -1;
    return block.x() + blocks_ * (block.y() + blocks_ * block.z());
}

void ReferenceGrid::integrate(const PixelsF& depth, const CameraParameters& camera, const Eigen::Matrix4f& gridFromCamera) {
    const Eigen::Matrix4f cameraFromGrid = gridFromCamera.inverse();
    const Eigen::Matrix3f axes = cameraFromGrid.topLeftCorner<3, 3>() * voxelScale;
    const Eigen::Vector3f origin = cameraFromGrid.topRightCorner<3, 1>();
    const float radius = 0.9f * blockEdge * voxelScale;  // of a block
    const float farthest = *std::max_element(depth.data.begin(), depth.data.end()) + truncation;
    parallelFor(size_t(numBlocks()), [&](size_t number) {
        const Eigen::Vector3i corner = position(int(number)) * blockEdge;
        const Eigen::Vector3f middle = origin + axes * (corner.cast<float>() + Eigen::Vector3f::Constant(blockEdge / 2));
        if (middle.z() < -radius || middle.z() - radius > farthest) return;
        const Eigen::Vector3i end = (corner + Eigen::Vector3i::Constant(blockEdge)).cwiseMin(size_);
        bool inside = hasInside(int(number));
        for (int z = corner.z(); z < end.z(); ++z)
            for (int y = corner.y(); y < end.y(); ++y)
                for (int x = corner.x(); x < end.x(); ++x) {
                    const Eigen::Vector3f point = origin + axes * Eigen::Vector3f(float(x), float(y), float(z));
                    if (point.z() <= 0) continue;
                    const float u = camera.focal_x * point.x() / point.z() + camera.principal_x + 0.5f;
                    const float v = camera.focal_y * point.y() / point.z() + camera.principal_y + 0.5f;
                    if (!(u >= 0 && v >= 0 && u < float(depth.width) && v < float(depth.height))) continue;
                    const float measured = depth.at(int(u), int(v)), distance = measured - point.z();
                    if (!(measured > 0) || distance < -truncation) continue;
                    Voxel& voxel = voxels(int(number))[(x & 7) + 8 * (y & 7) + 64 * (z & 7)];
                    if (voxel.weight == UINT16_MAX) continue;
                    const float now = std::min(distance / truncation, 1.f) * 32767, before = float(voxel.weight);
                    voxel.tsdf = int16_t(std::lround((float(voxel.tsdf) * before + now) / (before + 1)));
                    ++voxel.weight;
                    inside |= voxel.tsdf < 0;
                }
        setInside(int(number), inside);
    }, 64);
}

Result<void> write_ply_points(const std::filesystem::path& path, const ReferenceGrid& grid, const Eigen::Affine3f& targetFromGrid, float nearest) {
    const int size = grid.size();
    std::vector<std::vector<Eigen::Vector3f>> layers{size_t(size)};
    parallelFor(layers.size(), [&](size_t z) {
        for (int y = 0; y < size; ++y)
            for (int x = 0; x < size; x += blockEdge) {
                const int block = grid.find(blockOfVoxel({x, y, int(z)}));
                const Voxel* row = grid.voxels(block) + blockEdge * (y % blockEdge) + blockEdge * blockEdge * (int(z) % blockEdge);
                for (int i = 0; i < std::min(blockEdge, size - x); ++i)
                    if (row[i].weight && std::abs(float(row[i].tsdf)) < nearest * 32767)
                        layers[z].push_back(targetFromGrid * (grid.voxelScale * Eigen::Vector3f(float(x + i), float(y), float(z))));
            }
    });
    size_t count = 0;
    for (const auto& layer : layers) count += layer.size();
    if (!count) return Failure{"No surface lies in the grid, which begins half a meter before the first camera and ends 3 m behind that"};
    OutputFile file(path);
    file.write("ply\nformat binary_little_endian 1.0\nelement vertex " + std::to_string(count) +
               "\nproperty float x\nproperty float y\nproperty float z\nend_header\n");
    for (const auto& layer : layers) file.write(layer.data(), layer.size() * sizeof(layer[0]));
    return file.commit();
}
