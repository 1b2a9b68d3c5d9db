#pragma once

#include "core/geometry/SimpleObjMesh.h"

#include <vector>

/// Cuts a mesh along a grid of cubes that hold about 7.5 million faces each, 2 to 20 m wide. Both sides of a cut
/// have exactly the same points on it. Only cubes with faces are returned, in the order of the grid.
std::vector<SimpleObjMesh> splitIntoChunks(const SimpleObjMesh& mesh);

/// The side of those cubes in metres.
float chunkSide(size_t faces, const float extent[3]);

/// Puts meshes into one, with shared vertices where they have equal ones.
SimpleObjMesh joinChunks(const std::vector<SimpleObjMesh>& chunks);
