#pragma once

#include "core/geometry/SimpleObjMesh.h"

#include <vector>

/// Halves a mesh again and again until no part has more than `mostFaces`. Every face goes whole to the side of its centre,
/// so the parts meet in the mesh's own edges. `atCuts` tells for each part which of its vertices others have too.
std::vector<SimpleObjMesh> splitIntoChunks(SimpleObjMesh mesh, size_t mostFaces, std::vector<std::vector<uint8_t>>* atCuts = nullptr);

/// Puts meshes into one, with shared vertices where they have equal ones.
SimpleObjMesh joinChunks(const std::vector<SimpleObjMesh>& chunks);
