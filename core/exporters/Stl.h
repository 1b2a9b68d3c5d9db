#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"

#include <filesystem>

/// Writes the triangles of an OBJ file as binary STL, in metres.
Result<void> convertObjToSTL(const std::filesystem::path& obj, const std::filesystem::path& stl, const Job& job = {});
