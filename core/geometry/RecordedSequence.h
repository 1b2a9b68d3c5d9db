#pragma once

#include "core/base/Result.h"
#include "core/geometry/FrameLoader.h"

#include <filesystem>

/// A recorded sequence is a folder with "camera-intrinsics.txt" (3 × 3, of pictures with 640 × 480 pixels) and "rgbd-frames/",
/// which holds for each frame "frame-000000.pose.txt" (4 × 4, world from camera in image axes) and "frame-000000.depth.png"
/// (16 bits, millimetres).
bool isRecordedSequence(const std::filesystem::path& folder);

/// The frames in order, like those of a scan without photographs. Depth may have any size; each camera is that of its image.
/// Frames without a rigid pose or without depth are left out, and a log line names the reason. Fails when no frame remains
/// or the intrinsics are no lens's.
Result<LoadedFrames> loadSequence(const std::filesystem::path& folder);

/// The first numbers of a text file, row by row. Fails when there are fewer, or one that isn't finite.
Result<std::vector<float>> read_float_matrix(const std::filesystem::path& path, int rows, int columns);
