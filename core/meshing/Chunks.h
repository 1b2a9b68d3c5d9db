#pragma once

#include "core/geometry/SimpleObjMesh.h"

#include <vector>

/// Parts a mesh by a grid of cubes that hold about 7.5 million faces each, 2 to 20 m wide. Every face goes whole to the
/// cube with its centre, so the parts meet in the mesh's own edges, whatever the size of a face. Only cubes with faces
/// are returned, in the order of the grid.
std::vector<SimpleObjMesh> splitIntoChunks(SimpleObjMesh mesh);

/// The side of those cubes in metres.
float chunkSide(size_t faces, const float extent[3]);

/// Puts meshes into one, with shared vertices where they have equal ones.
SimpleObjMesh joinChunks(const std::vector<SimpleObjMesh>& chunks);
