#pragma once

#include "core/geometry/SimpleObjMesh.h"

/// Keeps the faces that `stays` names, in their order, and the vertices that they use.
void keepFaces(SimpleObjMesh& mesh, const std::vector<uint8_t>& stays);
