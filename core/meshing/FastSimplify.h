#pragma once

#include "core/base/Job.h"
#include "core/geometry/ObjText.h"

struct FastSimplifyOptions {
    bool keepBorder = false;    ///< vertices on open edges never move; else borders collapse only along themselves
};

/// Collapses edges in passes of a rising error threshold until at most `targetFaces` remain or none can go any more. The mesh
/// may have any unit. A large one of one material is cut into parts that are worked on side by side, then once as a whole.
/// Materials stay with their faces; texture coordinates are dropped, unused vertices too.
/// A cancelled run leaves a valid mesh of more faces.
void simplify_mesh(ObjText& content, size_t targetFaces, const FastSimplifyOptions& options = {}, const Job& job = {});
void simplifyFast(SimpleObjMesh& mesh, size_t targetFaces, const Job& job = {});
