#pragma once

#include "core/base/Result.h"
#include "core/geometry/Camera2.h"

#include <filesystem>
#include <string>

namespace mvicp {

/// The name of a frame's record: "frame_00012.json" for "calib_00012.json".
std::string recordName(const FrameData& frame);

/// Writes a record with its present pose for each frame of `load_frames`. Its
/// lens is that of the photograph. The folder is made when missing.
Result<void> write_frames_json(const std::vector<FrameData>& frames, const std::filesystem::path& folder);

}
