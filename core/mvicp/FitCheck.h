#pragma once

#include "core/base/Job.h"
#include "core/geometry/Camera2.h"

#include <filesystem>
#include <vector>

namespace mvicp {

/// How badly frames contradict each other, from 0 to 1: of all places where one frame's surface can be looked up in
/// another's depth, the share where that one looks right through it. Small for poses that are right, whatever is scanned.
/// `maxDepth` in metres.
double contradiction(const std::vector<FrameData>& frames, float maxDepth);

/// Whether the frames fit each other better in the poses of an earlier run, whose records lie in `earlier`. Not when that has
/// too few of them.
bool earlierFitsBetter(const std::filesystem::path& earlier, const std::vector<FrameData>& frames, float maxDepth, const Job& job);

}
