#pragma once

#include "app/recording/SampleScan.h"
#include "core/geometry/FrameLoader.h"

#include <algorithm>

/// How far the distance of each two cameras of a sample scan, a third of the walk apart, is from the truth: the median in metres.
template <class Frames>
float walkError(const SampleScan& sample, const Frames& frames) {
    auto truth = [&](size_t i) { return Eigen::Vector3f(sample.truePose(double(i)).template topRightCorner<3, 1>()); };
    std::vector<float> errors;
    for (size_t i = 0, j = frames.size() / 3; j < frames.size(); ++i, ++j)
        errors.push_back(std::abs((frames[i].camera.position - frames[j].camera.position).norm() - (truth(i) - truth(j)).norm()));
    std::sort(errors.begin(), errors.end());
    return errors[errors.size() / 2];
}
