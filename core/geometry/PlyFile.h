#pragma once

#include "core/base/Result.h"
#include "core/geometry/CloudPoints.h"

#include <filesystem>

/// What a PLY file holds of a cloud or a mesh.
struct PlyContent : CloudPoints {
    std::vector<uint32_t> indices;   ///< three valid ones per triangle, polygons as fans; empty for a cloud
};

/// Reads text and both binary forms. A truncated or senseless file is a failure.
Result<PlyContent> readPly(const std::filesystem::path& path);

/// Writes a cloud in the binary form, whole or not at all.
Result<void> writePly(const std::filesystem::path& path, const CloudPoints& cloud);
