#pragma once

#include "core/geometry/Camera2.h"

#include <vector>

namespace mvicp {

/// How badly frames contradict each other, from 0 to 1: of all places where one frame's surface can be looked up in
/// another's depth, the share where that one looks right through it. Small for poses that are right, whatever is scanned.
/// `maxDepth` in metres.
double contradiction(const std::vector<FrameData>& frames, float maxDepth);

}
