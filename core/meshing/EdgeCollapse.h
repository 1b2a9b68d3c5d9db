#pragma once

#include "core/base/Job.h"
#include "core/geometry/SimpleObjMesh.h"

/// Collapses edges, always the one that harms shape and triangles least, until `targetFaces` remain or no edge
/// can go without folding the surface or harm to the shape. Small holes close, loose crumbs vanish. Slower and
/// better than the fast simplifier. Texture coordinates are dropped, unused vertices too. A cancelled run leaves
/// a valid mesh of more faces.
void collapseEdges(SimpleObjMesh& mesh, size_t targetFaces, const Job& job = {});
