#pragma once

#include "core/base/Result.h"
#include "core/mvicp/MultiViewIcp.h"

namespace mvicp {

/// Follows the camera from frame to frame by colour and depth, beginning at the first frame's pose. All keep their recorded
/// directions. Fails where two frames show too little of the same.
Result<std::vector<FrameData>> followByOdometry(const std::vector<FrameData>& frames, const MVICPArgs& args, Observer* observer, const Job& job);

}
