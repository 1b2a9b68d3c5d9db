#pragma once

#include "core/base/Job.h"

#include <Eigen/Core>
#include <cstdint>
#include <vector>

namespace open3d::geometry { class PointCloud; }

struct PairwiseICPResult {
    /// The outcome of the last, finest level.
    struct Registration {
        double fitness = 0;      ///< the share of the source's points that found a partner; 0 when none did
        double inlierRmse = 0;   ///< metres
        std::vector<Eigen::Vector2i> correspondences;
    } registration;
    Eigen::Matrix4d transformation = Eigen::Matrix4d::Identity();   ///< target from source
    uint32_t sourceCount = 0, targetCount = 0;                      ///< points of the thinned clouds
    /// The matched points as the clouds have them, column by column: the source's, not moved, and the target's.
    Eigen::Matrix3Xd sourcePoints, targetPoints;
};

/// Moves `source` onto `target`, coarse to fine: one level for each voxel size, in metres. With colours in both clouds
/// these count too, otherwise the distance from the target's planes. Without voxel sizes there are three levels, of
/// 4, 2 and 1 cm; `maxDistances` of another number are replaced by 1.75 voxels. The caller sees both.
/// A cancelled job ends it after the level at hand. The libraries' loops take as many threads as the caller leaves them: one within `parallelFor`.
PairwiseICPResult icp_align_clouds(const open3d::geometry::PointCloud& source, const open3d::geometry::PointCloud& target,
                                   std::vector<float>& voxelSizes, std::vector<float>& maxDistances, const Job& job = {});
