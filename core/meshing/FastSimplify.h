#pragma once

#include "core/base/Job.h"
#include "core/geometry/ObjText.h"

struct FastSimplifyOptions {
    bool keepBorder = false;    ///< vertices on open edges never move; else borders collapse only along themselves
};

/// Collapses edges, the cheapest of the whole mesh first, until at most `targetFaces` remain or none can go without harm to the
/// shape. Small holes close, loose crumbs vanish. The mesh may have any unit. A large one is cut into pieces that are worked on
/// side by side; what the cuts hold back goes in further rounds, which cut elsewhere or, at last, not at all. The result is the
/// same on any number of cores.
/// Materials stay with their faces; texture coordinates are dropped, unused vertices too.
/// A cancelled run leaves a valid mesh of more faces.
void simplify_mesh(ObjText& content, size_t targetFaces, const FastSimplifyOptions& options = {}, const Job& job = {});
void simplifyFast(SimpleObjMesh& mesh, size_t targetFaces, const Job& job = {});
