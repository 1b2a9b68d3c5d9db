#pragma once

#include "core/base/Pixels.h"
#include "core/base/Result.h"

#include <cstdint>
#include <filesystem>

/// The image files of a captured frame, beside its record. Each appears whole or not at all.

/// "frame_00000.jpg" as the camera saw it, and of frame 0 the scan's thumbnail, turned upright
/// when the device was held in portrait.
Result<void> writeFrameImage(const std::filesystem::path& folder, int64_t index, const Pixels8& image, bool portrait = false);

/// "thumb_00000.jpg", a quarter as wide.
Result<void> writeThumbnail(const std::filesystem::path& folder, const Pixels8& image, bool portrait = false);

/// "depth_00000.png" in millimetres.
Result<void> writeDepthImage(const std::filesystem::path& folder, int64_t index, const PixelsF& metres);

/// "conf_00000.png" with the levels 0 (low) to 2 (high).
Result<void> writeConfidenceImage(const std::filesystem::path& folder, int64_t index, const Pixels8& levels);
