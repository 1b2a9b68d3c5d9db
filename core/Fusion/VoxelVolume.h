#pragma once

#include "core/Fusion/GpuMat.h"

#include <Eigen/Core>
#include <cstdint>

/// One sample of the signed distance to the surface, positive in front of it.
struct Voxel {
    int16_t tsdf = 32767;  ///< the truncation distance is 32767
    uint16_t weight = 0;   ///< of all that was measured; at 0 the distance is unknown and `tsdf` means nothing
};
constexpr int sureWeight = 4;  ///< of what a frame is sure of; what is less sure weighs 1

constexpr int blockEdge = 8;  ///< voxels
constexpr int voxelsPerBlock = blockEdge * blockEdge * blockEdge;

/// Cubes of 8 × 8 × 8 voxels, x fastest, that get memory when a surface comes near. Voxel (x, y, z)
/// samples the point (x, y, z) × voxelScale. Blocks are numbered as they were created and stay for good.
class VoxelVolume {
public:
    VoxelVolume(int maxBlocks, float voxelScale, float truncation);
    virtual ~VoxelVolume() = default;

    /// The number of the block at these block coordinates, or -1.
    virtual int find(const Eigen::Vector3i& block) const = 0;

    Voxel* voxels(int number) { return storage_.data + size_t(number) * voxelsPerBlock; }
    const Voxel* voxels(int number) const { return storage_.data + size_t(number) * voxelsPerBlock; }
    const Eigen::Vector3i& position(int number) const { return positions_[size_t(number)]; }
    /// Whether a block has voxels behind a surface.
    bool hasInside(int number) const { return inside_[size_t(number)]; }
    int numBlocks() const { return numBlocks_; }
    int maxBlocks() const { return positions_.width; }

    /// The voxel at these voxel coordinates; an unknown one where no block is.
    Voxel voxel(const Eigen::Vector3i& at) const;

    const float voxelScale;  ///< metres
    const float truncation;  ///< metres

protected:
    /// Makes a block of unknown voxels. -1 when the volume is full.
    int create(const Eigen::Vector3i& block);
    void setInside(int number, bool inside) { inside_[size_t(number)] = inside; }

private:
    GpuMat<Voxel> storage_;  ///< the last block stays unknown, for who looks where none is
    GpuMat<Eigen::Vector3i> positions_;
    GpuMat<bool> inside_;
    int numBlocks_ = 0;
};

/// Coordinates of the block that holds a voxel.
inline Eigen::Vector3i blockOfVoxel(const Eigen::Vector3i& voxel) { return {voxel.x() >> 3, voxel.y() >> 3, voxel.z() >> 3}; }
