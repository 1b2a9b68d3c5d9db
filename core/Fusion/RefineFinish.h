#pragma once

#include "core/Fusion/Refine.h"

/// Which tools finish a fused mesh; the two ways to fuse differ in detail.
struct FinishOptions {
    int smoothingIterations = 0;
    bool mediumQuality = false;    ///< smooth with OpenMesh, simplify by edge collapse in order of cost
    uint64_t images = 0;           ///< photographs, for the automatic fraction
};

/// Welds, smooths and simplifies the fused mesh in the file `path`, in place. `fused` has its counts. A step that
/// fails leaves the mesh as it was before. `success` is 0 only when the mesh is too large or the job was cancelled.
SaveAnchorReturnInfo finishRefinedMesh(const std::string& path, SaveAnchorReturnInfo fused, const RefineMeshArgs& args,
                                       const FinishOptions& options, const Job& job);
