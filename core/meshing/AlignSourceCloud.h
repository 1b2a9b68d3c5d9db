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

/// Whether it has colours that tell something: a cloud made from a mesh without texture is black all over.
bool isPainted(const SimpleCloud& cloud);

/// Lays `source` on `target`. Both must be upright with the source at `start`; else that may be anywhere. If both are painted,
/// a strip of shared surface is enough, and of places that look the same the one within a metre of `start` is taken. If not, two
/// thirds must be shared, in one place only. What is shared must face in all three directions: one or two planes are refused,
/// as is a mere rim. A cancelled job ends it soon, without success.
ICPResult alignSourceCloud(const SimpleCloud& source, const SimpleCloud& target, const Eigen::Matrix4f& start, const Job& job = {});
