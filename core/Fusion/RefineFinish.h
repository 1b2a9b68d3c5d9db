#pragma once

#include "core/Fusion/Refine.h"
#include "core/geometry/SimpleObjMesh.h"

/// Which tools finish a fused mesh; the two ways to fuse differ in detail.
struct FinishOptions {
    int smoothingIterations = 0;
    bool mediumQuality = false;    ///< simplify by edge collapse in order of cost
    uint64_t images = 0;           ///< photographs, for the automatic fraction
};

/// Welds the fused mesh, frees it of crumbs, smooths and simplifies it. False, with the reason in `job`, when it is too large or after a cancel.
bool finishRefinedMesh(SimpleObjMesh& mesh, const RefineMeshArgs& args, const FinishOptions& options, const Job& job);
