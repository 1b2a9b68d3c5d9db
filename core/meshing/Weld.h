#pragma once

#include "core/geometry/SimpleObjMesh.h"

/// Merges vertices with equal coordinates into the first of them; the others keep their order.
/// Faces stay as they are, even without area. Texture coordinates are dropped.
void weld(SimpleObjMesh& mesh);
