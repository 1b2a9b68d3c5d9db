#pragma once

#include "core/Fusion/DepthView.h"
#include "core/base/Pixels.h"

#include <Eigen/Geometry>

/// A cube of voxels fused the plainest way: every voxel takes the depth of the pixel that it falls on, and all
/// frames count the same. Slow, but easy to trust: what an engine makes of the same frames is compared with it.
/// Memory is touched only where frames measured something.
class ReferenceGrid : public VoxelVolume {
public:
    /// `size` in voxels along each edge, `truncation` in metres.
    ReferenceGrid(int size, float voxelScale, float truncation);
    int find(const Eigen::Vector3i& block) const override;

    int size() const { return size_; }

    /// `depth` in metres, 0 where nothing was measured; the camera belongs to it. Poses are in image axes.
    void integrate(const PixelsF& depth, const CameraParameters& camera, const Eigen::Matrix4f& gridFromCamera);

private:
    const int size_, blocks_;  ///< along each edge
};

/// The voxels that frames saw and that lie closer to a surface than `nearest` truncation distances, as a binary PLY file of
/// points, first along x, last along z. Fails when there are none.
Result<void> write_ply_points(const std::filesystem::path& path, const ReferenceGrid& grid, const Eigen::Affine3f& targetFromGrid,
                              float nearest = 0.2f);
