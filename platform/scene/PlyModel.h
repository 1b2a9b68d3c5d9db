#pragma once

#include "platform/scene/Geometry.h"

#include <filesystem>

namespace view3d {

/// Reads a PLY file, text or binary: as mesh when it has faces, else as points.
Result<GeometryPtr> readPlyModel(const std::filesystem::path& path);

}
