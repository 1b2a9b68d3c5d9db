#pragma once

#include "core/geometry/Camera2.h"

#include <vector>

namespace mvicp {

/// Nobody told where the world's origin is: moves all cameras together so that it lies in the middle of what they see.
std::vector<FrameData> aboutTheMiddle(std::vector<FrameData> frames, float maxDepth);

}
