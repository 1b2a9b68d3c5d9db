#include "core/meshing/AlignSourceCloud.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/meshing/AlignClouds.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <tuple>
#include <open3d/geometry/KDTreeFlann.h>
#include <open3d/geometry/PointCloud.h>

using open3d::geometry::PointCloud;

namespace {
constexpr double finest = 0.02;   // metres between points

/// A cloud made from a mesh without texture is black all over.
bool isPainted(const SimpleCloud& cloud) {
    return cloud.hasColors() && std::any_of(cloud.colors().begin(), cloud.colors().end(), [&](const auto& color) { return color != cloud.colors()[0]; });
}

/// The points within `region`, placed by `transform`, one for every 2 cm.
std::shared_ptr<PointCloud> prepared(const SimpleCloud& cloud, const Eigen::Matrix4d& transform, bool colored, const Eigen::AlignedBox3d& region = {}) {
    PointCloud kept;
    const Eigen::Affine3d placed(transform);
    for (size_t i = 0; i < cloud.numPoints(); ++i) {
        const Eigen::Vector3d point = placed * cloud.points()[i];
        if (!region.isEmpty() && !region.contains(point)) continue;
        kept.points_.push_back(point);
        if (colored) kept.colors_.push_back(cloud.colors()[i]);
    }
    return kept.IsEmpty() ? std::make_shared<PointCloud>() : kept.VoxelDownSample(finest);
}

Eigen::AlignedBox3d boundsOf(const PointCloud& cloud) {
    Eigen::AlignedBox3d box;
    for (const Eigen::Vector3d& point : cloud.points_) box.extend(point);
    return box;
}

/// The target's nearest point to each of the source's, or -1 beyond `reach`.
std::vector<int> partners(const PointCloud& source, const PointCloud& target, double reach) {
    const open3d::geometry::KDTreeFlann tree(target);
    std::vector<int> found(source.points_.size(), -1);
    parallelFor(found.size(), [&](size_t i) {
        std::vector<int> index;
        std::vector<double> squared;
        if (tree.SearchKNN(source.points_[i], 1, index, squared) == 1 && squared[0] <= reach * reach) found[i] = index[0];
    }, 256);
    return found;
}

struct Agreement {
    double paired = 0, agreeing = 0;   ///< shares of the source's points, and of the paired ones
};

/// Brightness may differ from one capture to the next; what remains must match within a tenth.
Agreement agreement(const PointCloud& source, const PointCloud& target, bool colored) {
    const std::vector<int> pairs = partners(source, target, colored ? 0.03 : 0.04);
    size_t paired = 0, agreeing = 0;
    double ours = 0, theirs = 0;
    for (size_t i = 0; i < pairs.size(); ++i) {
        if (pairs[i] < 0) continue;
        ++paired;
        if (colored) ours += source.colors_[i].sum(), theirs += target.colors_[size_t(pairs[i])].sum();
    }
    if (!paired) return {};
    const double exposure = ours > 0 ? theirs / ours : 1;
    for (size_t i = 0; colored && i < pairs.size(); ++i)
        if (pairs[i] >= 0 && (exposure * source.colors_[i] - target.colors_[size_t(pairs[i])]).cwiseAbs().maxCoeff() < 0.1) ++agreeing;
    return {double(paired) / double(pairs.size()), double(agreeing) / double(paired)};
}
}

ICPResult alignSourceCloud(const SimpleCloud& source, const SimpleCloud& target, const Eigen::Matrix4f& start, const Job& job) try {
    ICPResult result{start, false, 0};
    const bool colored = isPainted(source) && isPainted(target);
    const auto moved = prepared(source, start.cast<double>(), colored);
    if (moved->IsEmpty() || !job.report(0.1f)) return result;

    // Of a large reference only the neighbourhood counts.
    Eigen::AlignedBox3d region = boundsOf(*moved);
    const Eigen::Vector3d margin = (0.375 * region.sizes()).cwiseMax(1);
    region = {region.min() - margin, region.max() + margin};
    const auto fixed = prepared(target, Eigen::Matrix4d::Identity(), colored, region);
    if (fixed->IsEmpty() || !job.report(0.4f)) return result;
    float done = 0.4f;

    Agreement fit;
    for (const auto& [voxel, reach, share] : {std::tuple{0.08f, 0.27f, 0.3f}, {0.04f, 0.1f, 0.3f}, {float(finest), 0.04f, 0.4f}}) {
        std::vector<float> voxels{voxel}, reaches{reach};
        const PairwiseICPResult found = icp_align_clouds(*moved, *fixed, voxels, reaches, job);
        moved->Transform(found.transformation);
        result.transform = found.transformation.cast<float>() * result.transform;
        if (!job.report(done += 0.5f * share)) return result;
        if (voxel > 0.05f) continue;
        fit = agreement(*moved, *fixed, colored);
        if (colored && fit.agreeing < 0.35) break;   // a wrong place; the last and longest step mends only millimetres
    }
    result.fitness = float(colored ? fit.agreeing : fit.paired);
    result.success = result.transform.allFinite() && (colored ? fit.paired >= 0.2 && fit.agreeing >= 0.45 : fit.paired >= 2.0 / 3);
    return result;
} catch (const std::exception& error) {   // the library's way to say that no point has a partner
    logLine(std::string("[icp] ") + error.what());
    return {start, false, 0};
}
