#pragma once

#include "core/base/Job.h"
#include "core/geometry/SimpleCloud.h"

#include <string>

/// How a cloud lies on another.
struct ICPResult {
    Eigen::Matrix4f transform = Eigen::Matrix4f::Identity();   ///< target from source, including the start; without success the start
    bool success = false;   ///< this is the one place where both fit
    float fitness = 0;      ///< 0 to 1: the share of the points with a partner that agree with it in colour, without colours the share that has a partner
    std::string reason;     ///< without success: a sentence for the user
};

/// Lays `source` on `target`. Both must be upright with the source at `start`; else that may be anywhere, but near the right
/// place it takes a fraction of the time. With colours in both clouds a strip of shared surface is enough, without them two
/// thirds must be shared. A cancelled job ends it soon, without success.
ICPResult alignSourceCloud(const SimpleCloud& source, const SimpleCloud& target, const Eigen::Matrix4f& start, const Job& job = {});
