#pragma once

#include "core/base/Result.h"

#include <cstddef>
#include <filesystem>
#include <functional>
#include <string>

/// Writes a point cloud as PLY text. `append(text, i)` appends point i as one line of its position, colour
/// (0 to 255), normal and curvature. The file also holds a camera at the origin, as readers of clouds expect.
Result<void> writePlyText(const std::filesystem::path& path, size_t count, const std::function<void(std::string& text, size_t i)>& append);
