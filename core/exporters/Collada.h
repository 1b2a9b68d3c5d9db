#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"

#include <filesystem>
#include <string>

/// Writes a textured OBJ model of one shape as COLLADA. `texture` is the picture's address, escaped.
/// The document is `text` with each placeholder filled where it first stands: "__texture_name__", "__positions_count__",
/// "__vertex_count__", "__coord_count__", "__uv_count__", "__face_count__", and the lists "__positions__", "__uvs__", "__faces__".
Result<void> convertObjToDAE_textured(const std::filesystem::path& obj, const std::filesystem::path& dae, const std::string& texture,
                                      std::string text, const Job& job = {});
