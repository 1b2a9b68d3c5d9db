#pragma once

#include "core/ml/feet/FloatCloud.h"

struct WarpIncrementSettings {
    float pointToPointWeight = 0, pointToPlaneWeight = 1, stiffnessWeight = 1;
    float huberBoundary = 1e-4f;          ///< neighbours that differ more pull no harder; above 0
    float regularizationSigma = 1;        ///< metres; neighbours farther apart hold each other less
    size_t maxGaussNewtonIterations = 10;
    float gaussNewtonTolerance = 1e-5f;
    size_t maxConjugateGradientIterations = 1000;
    float conjugateGradientTolerance = 1e-5f;
};

/// Finds a small rigid move for every point of a warped template that takes it towards its targets, by the two lists, and
/// leaves neighbours of the graph together. True when the search settled; without any target nothing moves.
bool estimateWarpIncrement(const FloatCloud& target, const std::vector<Eigen::Vector3f>& warped, const std::vector<Correspondence>& toPoints,
                           const std::vector<Correspondence>& toPlanes, const RegularizationGraph& graph, const WarpIncrementSettings& settings,
                           WarpField& increments);

/// The rotation in a matrix that also scales and shears.
Eigen::Matrix3f rotationFactor(const Eigen::Matrix3f& matrix);
