#pragma once

#include "core/geometry/Camera2.h"

#include <filesystem>
#include <vector>

namespace mvicp {

/// Nobody told where the world's origin is: moves all cameras together so that it lies in the middle of what they see.
std::vector<FrameData> aboutTheMiddle(std::vector<FrameData> frames, float maxDepth);

/// Turns and moves all cameras together onto those of an earlier run, whose records lie in `earlier`: the scan may have been levelled or
/// placed since. Without such records they are moved by `otherwise`.
std::vector<FrameData> laidOnEarlier(std::vector<FrameData> frames, const std::filesystem::path& earlier, const Eigen::Matrix4f& otherwise);

}
