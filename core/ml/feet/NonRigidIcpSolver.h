#pragma once

#include "core/base/Job.h"
#include "core/ml/feet/WarpIncrement.h"

struct NonRigidIcpSettings : WarpIncrementSettings {
    size_t maxIterations = 15;
    float convergenceTolerance = 1e-5f;
};

/// Bends a template onto a target: each point of the template has a rigid transform of its own, like those of its neighbours.
/// Everything that it is given must outlive it.
class NonRigidIcpSolver {
public:
    NonRigidIcpSolver(const FloatCloud& target, const std::vector<Eigen::Vector3f>& source, const RegularizationGraph& graph, CorrespondenceSearch& search);

    NonRigidIcpSettings settings;

    /// Always begins with the template as it is. A cancelled run keeps what it has.
    void estimate(const Job& job = {});
    const WarpField& warpField() const { return warp_; }
    size_t iterationsPerformed() const { return iterations_; }
    bool hasConverged() const { return delta_ < settings.convergenceTolerance; }
    /// How badly each point lies on the target: its distances to the nearest point and to its plane, squared and weighted.
    std::vector<float> computeResiduals() const;

private:
    void performIteration();

    const FloatCloud& target_;
    const std::vector<Eigen::Vector3f>& source_;
    const RegularizationGraph& graph_;
    CorrespondenceSearch& search_;
    WarpField warp_, increments_;
    std::vector<Eigen::Vector3f> warped_;
    size_t iterations_ = 0;
    float delta_;   // how far the last step moved any point
};

/// Applies the increments after the transforms that are there, which stay rigid.
void composeWarp(WarpField& warp, const WarpField& increments);
