#include "core/ml/feet/NonRigidIcpSolver.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

using Eigen::Matrix3f, Eigen::Vector3f;

void composeWarp(WarpField& warp, const WarpField& increments) {
    for (size_t i = 0; i < warp.size(); ++i) {
        const Matrix3f turn = increments[i].topLeftCorner<3, 3>();
        warp[i].topRightCorner<3, 1>() = (turn * warp[i].topRightCorner<3, 1>() + increments[i].topRightCorner<3, 1>()).eval();
        warp[i].topLeftCorner<3, 3>() = rotationFactor(turn * warp[i].topLeftCorner<3, 3>());
    }
}

NonRigidIcpSolver::NonRigidIcpSolver(const FloatCloud& target, const std::vector<Vector3f>& source, const RegularizationGraph& graph, CorrespondenceSearch& search)
    : target_(target), source_(source), graph_(graph), search_(search), warp_(WarpField::identity(source.size())), delta_(INFINITY) {}

void NonRigidIcpSolver::estimate(const Job& job) {
    warp_ = WarpField::identity(source_.size());
    iterations_ = 0;
    delta_ = INFINITY;
    while (iterations_ < settings.maxIterations && job.report(float(iterations_) / float(settings.maxIterations))) {
        search_.findCorrespondences(warp_);
        performIteration();
        ++iterations_;
        if (hasConverged()) break;
    }
}

void NonRigidIcpSolver::performIteration() {
    warp_.applyToPoints(source_, warped_);
    estimateWarpIncrement(target_, warped_, search_.correspondences(), search_.correspondences(), graph_, settings, increments_);
    composeWarp(warp_, increments_);
    float longest = 0;
    for (const Eigen::Matrix4f& one : increments_) longest = std::max(longest, (one - Eigen::Matrix4f::Identity()).squaredNorm());
    delta_ = std::sqrt(longest);
}

std::vector<float> NonRigidIcpSolver::computeResiduals() const {
    std::vector<float> residuals(source_.size(), NAN);
    if (target_.points.empty()) return residuals;
    const PointTree tree(target_.points);
    std::vector<Vector3f> warped;
    warp_.applyToPoints(source_, warped);
    std::vector<NeighborEntry> near;
    for (size_t i = 0; i < warped.size(); ++i) {
        tree.nearest(warped[i], 1, FLT_MAX, near);
        if (near.empty()) continue;   // a point that isn't finite
        const Vector3f away = target_.points[near[0].index] - warped[i];
        const float height = target_.normals[near[0].index].dot(away);
        residuals[i] = settings.pointToPointWeight * away.squaredNorm() + settings.pointToPlaneWeight * height * height;
    }
    return residuals;
}
