#pragma once

#include "core/base/Result.h"

#include <Eigen/Core>
#include <cstdint>
#include <filesystem>
#include <vector>

/// What a PLY file holds of a cloud or a mesh. Normals and colours (0 to 1) exist for every point or for none.
struct PlyContent {
    std::vector<Eigen::Vector3d> points, normals, colors;
    std::vector<uint32_t> indices;   ///< three valid ones per triangle, polygons as fans; empty for a cloud
};

/// Reads text and both binary forms. A truncated or senseless file is a failure.
Result<PlyContent> readPly(const std::filesystem::path& path);

/// Writes a cloud in the binary form, whole or not at all. `normals` and `colors` are as long as `points`, or empty.
Result<void> writePly(const std::filesystem::path& path, const std::vector<Eigen::Vector3d>& points, const std::vector<Eigen::Vector3d>& normals,
                      const std::vector<Eigen::Vector3d>& colors);
