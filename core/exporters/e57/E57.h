#pragma once

#include "core/base/Result.h"
#include "core/geometry/ColorCloud.h"

#include <filesystem>

/// Writes a coloured cloud as an E57 file with one scan. Coordinates are rounded to multiples of `scale` metres.
/// A cloud without points is a failure.
Result<void> saveE57File(const std::filesystem::path& path, const ColorCloud& cloud, const float& scale);
