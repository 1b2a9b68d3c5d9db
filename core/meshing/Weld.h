#pragma once

#include "core/geometry/SimpleObjMesh.h"

/// Merges vertices with equal coordinates into the first of them; the others keep their order.
/// Faces with two equal corners go, with their numbers in `faceMaterials`. Texture coordinates are dropped.
void weld(SimpleObjMesh& mesh, std::vector<int32_t>* faceMaterials = nullptr);

/// Welds, and gives faces without area one: the face at their longest side is cut at their third corner, so the surface stays closed.
void removeFlatFaces(SimpleObjMesh& mesh);

/// Rounds as text files do, so that what is made sound now stays so there.
void roundPositions(SimpleObjMesh& mesh);
