#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"
#include "core/mvicp/Tracking.h"

#include <filesystem>

namespace mvicp {

/// Makes the photographs that a scan lacks from its "frames.mp4", which has a picture for each calibration, in their order.
/// They go into `folder` as "frame_00012.jpg", their small copies into its "images_resized". Returns a folder in which
/// these lie together with all that the scan has, under the same names.
Result<std::filesystem::path> convert_video(const std::filesystem::path& scan, const std::vector<std::string>& calibrations, const std::filesystem::path& folder, const Job& job);

/// Draws the tracks over the photographs into a video.
Result<void> render_tracks_video(const std::vector<FrameData>& frames, const Tracks& tracks, const std::filesystem::path& file, double picturesPerSecond, const Job& job);

}
