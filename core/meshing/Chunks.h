#pragma once

#include "core/geometry/SimpleObjMesh.h"

#include <vector>

/// The faces of a mesh in parts that lie together.
struct MeshParts {
    std::vector<uint32_t> faces;    ///< their numbers, part by part, ascending in each
    std::vector<size_t> ends;       ///< of each part in that list
    std::vector<uint8_t> shared;    ///< 1 for vertices that more than one part has
};

/// Halves the mesh again and again until no part has many more than `mostFaces`. Every face goes whole to the side of its
/// centre, so the parts meet in the mesh's own edges. Cuts cross flat surfaces rather than follow them, where one of the axes
/// allows it. `elsewhere` cuts at other places than without.
MeshParts partsOf(const SimpleObjMesh& mesh, size_t mostFaces, bool elsewhere = false);
