#pragma once

#include "core/base/Result.h"
#include "core/geometry/ColorCloud.h"

#include <filesystem>

/// Writes a cloud as LAS 1.2 in the scan's own metres. Points that the format can't hold are left out.
Result<void> writeLas(const std::filesystem::path& path, const ColorCloud& cloud);

/// Writes longitude, latitude (degrees) and height (metres above WGS 84), placed by the GPS fixes of the scan's frames.
Result<void> writeGeoLas(const std::filesystem::path& path, const ColorCloud& cloud, const std::filesystem::path& scanFolder);
