#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"
#include "core/geometry/SimpleObjMesh.h"

// OpenMesh's decimaters, down to a share of the vertices. A cancelled run leaves more of them.

/// Collapses that improve the triangles' shape come first; none turns a face by more than 15 degrees.
Result<void> decimateForShape(SimpleObjMesh& mesh, float fraction, const Job& job = {});
/// In order of the quadric error, until the shape would suffer; none turns a face by more than 60 degrees.
Result<void> decimateQuadric(SimpleObjMesh& mesh, float fraction, const Job& job = {});
