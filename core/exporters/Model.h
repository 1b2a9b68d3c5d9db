#pragma once

#include "core/geometry/ObjText.h"

/// The OBJ file that becomes another format. One without faces is refused. Without texture coordinates, vertices that
/// differ only in these are one.
Result<ObjText> readModel(const std::filesystem::path& obj, ObjKeep keep = {});

/// A model of one shape with a texture coordinate for every vertex. Vertices stand in order of their first use.
Result<SimpleObjMesh> readTexturedModel(const std::filesystem::path& obj);
