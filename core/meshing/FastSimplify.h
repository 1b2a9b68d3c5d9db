#pragma once

#include "core/base/Job.h"
#include "core/geometry/ObjText.h"

struct FastSimplifyOptions {
    bool keepBorder = false;    ///< vertices on open edges never move; else borders collapse only along themselves
    double aggressiveness = 7;  ///< how fast the allowed error grows from pass to pass
};

/// Collapses edges in passes of a rising error threshold until at most `targetFaces` remain, or nothing
/// cheap enough is left. Materials stay with their faces; texture coordinates are dropped, unused vertices too.
/// A cancelled run leaves a valid mesh of more faces.
void simplify_mesh(ObjText& content, size_t targetFaces, const FastSimplifyOptions& options = {}, const Job& job = {});
