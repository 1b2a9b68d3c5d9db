#include "core/meshing/AlignClouds.h"

#include "core/base/Log.h"

#include <open3d/geometry/PointCloud.h>
#include <open3d/pipelines/registration/ColoredICP.h>
#include <open3d/pipelines/registration/Registration.h>
#include <stdexcept>

using namespace open3d::pipelines::registration;
using open3d::geometry::PointCloud;

namespace {
std::shared_ptr<PointCloud> thinned(const PointCloud& cloud, double voxel) {
    auto thin = cloud.VoxelDownSample(voxel);
    if (!thin->IsEmpty()) thin->EstimateNormals(open3d::geometry::KDTreeSearchParamHybrid(3 * voxel, 30));
    return thin;
}
}

PairwiseICPResult icp_align_clouds(const PointCloud& source, const PointCloud& target, std::vector<float>& voxelSizes, std::vector<float>& maxDistances,
                                   const Job& job) {
    if (voxelSizes.empty()) voxelSizes = {0.04f, 0.02f, 0.01f};
    if (maxDistances.size() != voxelSizes.size()) {
        maxDistances.clear();
        for (float voxel : voxelSizes) maxDistances.push_back(1.75f * voxel);
    }
    PairwiseICPResult result;
    for (size_t level = 0; level < voxelSizes.size() && !job.cancelled(); ++level) {
        const auto from = thinned(source, double(voxelSizes[level])), to = thinned(target, double(voxelSizes[level]));
        const double distance = double(maxDistances[level]);
        logFormat(" [icp]  downsampled with %5.2f radius, max dist: %4.2f, source to %5zu points, target %5zu points", double(voxelSizes[level]), distance,
                  from->points_.size(), to->points_.size());
        result.sourceCount = uint32_t(from->points_.size()), result.targetCount = uint32_t(to->points_.size());
        result.registration = {};
        if (from->IsEmpty() || to->IsEmpty()) continue;

        RegistrationResult found;
        // What hasn't settled after 30 steps goes round in circles of micrometres.
        const ICPConvergenceCriteria settled(1e-6, 1e-6, 30);
        try {
            if (from->HasColors() && to->HasColors()) {
                found = RegistrationColoredICP(*from, *to, distance, result.transformation, TransformationEstimationForColoredICP(), settled);
            } else {
                logLine(" Using regular ICP since cloud has no colors");
                found = RegistrationICP(*from, *to, distance, result.transformation, TransformationEstimationPointToPlane(), settled);
            }
        } catch (const std::runtime_error&) {   // the library's way to say that no point has a partner
            continue;
        }
        result.transformation = found.transformation_;
        result.registration = {found.fitness_, found.inlier_rmse_, std::move(found.correspondence_set_)};
        logFormat(" [icp]  fitness:  %5.2f   translation:  (%4.2f,%4.2f,%4.2f)", result.registration.fitness, result.transformation(0, 3),
                  result.transformation(1, 3), result.transformation(2, 3));
        if (level + 1 < voxelSizes.size()) continue;

        const auto& matched = result.registration.correspondences;
        result.sourcePoints.resize(3, Eigen::Index(matched.size())), result.targetPoints.resize(3, Eigen::Index(matched.size()));
        for (size_t i = 0; i < matched.size(); ++i) {
            result.sourcePoints.col(Eigen::Index(i)) = from->points_[size_t(matched[i].x())];
            result.targetPoints.col(Eigen::Index(i)) = to->points_[size_t(matched[i].y())];
        }
    }
    return result;
}
