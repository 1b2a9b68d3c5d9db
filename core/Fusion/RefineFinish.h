#pragma once

#include "core/Fusion/Refine.h"
#include "core/geometry/Camera2.h"

#include <functional>
#include <vector>

/// Which tools finish a fused mesh; the two ways to fuse differ in detail.
struct FinishOptions {
    int smoothingIterations = 0;
    bool weldOnly = false;         ///< weld when nothing is smoothed
    bool mediumQuality = false;    ///< smooth with OpenMesh, simplify by edge collapse in order of cost
    uint64_t images = 0;           ///< photographs, for the automatic fraction
};

/// Smooths and simplifies the fused mesh in the file `path`, in place. `fused` has its counts. A step that
/// fails leaves the mesh as it was before. `success` is 0 only when the mesh is too large or the job was cancelled.
SaveAnchorReturnInfo finishRefinedMesh(const std::string& path, SaveAnchorReturnInfo fused, const RefineMeshArgs& args,
                                       const FinishOptions& options, const Job& job);

/// Fuses frames into the OBJ file `path`. `success` is 0, the reason in `job`, when no surface came out.
using FuseFrames = std::function<SaveAnchorReturnInfo(const std::string& path, const std::vector<FrameData>& frames, const Job& job)>;

/// What both ways share: loads the frames, fuses and finishes them aside, then puts "export_refined.obj" in place.
/// `options.images` follows from the frames. Nothing is thrown.
SaveAnchorReturnInfo refineFrames(const std::string& framesFolder, const std::string& depthBase, const std::string& outPath,
                                  const RefineMeshArgs& args, FinishOptions options, const Job& job, const FuseFrames& fuse);
