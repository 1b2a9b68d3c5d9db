#pragma once

#include "core/base/Job.h"
#include "core/geometry/SimpleCloud.h"

/// How a cloud lies on another.
struct ICPResult {
    Eigen::Matrix4f transform = Eigen::Matrix4f::Identity();   ///< target from source, including the start
    /// Whether it belongs there. Points that only lie near others prove little, since half a room fits into the other half.
    bool success = false;
    float fitness = 0;   ///< 0 to 1: the share of the points with a partner that agree with it in colour, without colours the share that has a partner
};

/// Lays `source` on `target`. `start` puts it roughly in place: up to 30 degrees and 70 cm away. With colours in both
/// clouds these count too. A cancelled job ends it soon, without success.
ICPResult alignSourceCloud(const SimpleCloud& source, const SimpleCloud& target, const Eigen::Matrix4f& start, const Job& job = {});
