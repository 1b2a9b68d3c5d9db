#pragma once

#include "core/base/Result.h"
#include "core/geometry/Camera2.h"

#include <filesystem>
#include <map>
#include <string>

namespace mvicp {

/// The name of a frame's record: "frame_00012.json" for "calib_00012.json".
std::string recordName(const FrameData& frame);

/// Writes a record with its present pose for each frame of `load_frames`. Its
/// lens is that of the photograph. The folder is made when missing.
Result<void> write_frames_json(const std::vector<FrameData>& frames, const std::filesystem::path& folder);

/// The poses that it wrote, in image axes, by the names of their records. Damaged ones are left out; none without such a folder.
std::map<std::string, Eigen::Matrix4f> writtenPoses(const std::filesystem::path& folder);

}
