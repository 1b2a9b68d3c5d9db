#pragma once

#include "core/Fusion/DepthView.h"
#include "core/base/Pixels.h"

/// A cube of voxels fused the plainest way: every voxel takes the depth of the pixel that it falls on, and all
/// frames count the same. Slow, but easy to trust: what an engine makes of the same frames is compared with it.
/// Memory is touched only where frames measured something.
class ReferenceGrid : public VoxelVolume {
public:
    /// `size` in voxels along each edge, `truncation` in metres.
    ReferenceGrid(int size, float voxelScale, float truncation);
    int find(const Eigen::Vector3i& block) const override;

    /// `depth` in metres, 0 where nothing was measured; the camera belongs to it. Poses are in image axes.
    void integrate(const PixelsF& depth, const CameraParameters& camera, const Eigen::Matrix4f& gridFromCamera);

private:
    const int size_, blocks_;  ///< along each edge
};
