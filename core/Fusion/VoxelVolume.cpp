#include "core/Fusion/VoxelVolume.h"

VoxelVolume::VoxelVolume(int maxBlocks, float voxelScale, float truncation)
    : voxelScale(voxelScale), truncation(truncation), storage_(voxelsPerBlock, maxBlocks + 1), positions_(maxBlocks), inside_(maxBlocks) {}

int VoxelVolume::create(const Eigen::Vector3i& block) {
    if (numBlocks_ == maxBlocks()) return -1;
    positions_[size_t(numBlocks_)] = block;
    return numBlocks_++;  // untouched memory is zero, thus unknown
}

Voxel VoxelVolume::voxel(const Eigen::Vector3i& at) const {
    const int number = find(blockOfVoxel(at));
    if (number < 0) return {};
    const Voxel& voxel = voxels(number)[(at.x() & 7) + 8 * (at.y() & 7) + 64 * (at.z() & 7)];
    return voxel.weight ? voxel : Voxel();
}
