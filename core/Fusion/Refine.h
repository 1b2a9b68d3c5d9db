#pragma once

#include "core/base/Job.h"
#include "core/geometry/SaveAnchorReturnInfo.h"

#include <cstdint>
#include <string>

/// How a saved scan is fused again, finer than live.
struct RefineMeshArgs {
    int32_t smoothing_iterations = 1;     ///< 0: none
    float simplification_fraction = 1;    ///< share of the faces to keep; 0.99 or more: all
    float voxel_size_mm = 10;
    float truncation_dist_mm = 40;
    int32_t min_confidence = 1;           ///< depth of lower confidence is left out; 0: all depth counts
    bool keeps_doubtful_lines = false;    ///< unless it shows something thin, such as a lamp's stand
    bool auto_set_simplification = true;  ///< the fraction follows from the mesh, see `automaticFraction`
    bool use_weird_depth_offset = true;   ///< the saved depth reads too far up close, see `readDepthFrame`
    bool is_phone = false;
    float max_depth = 5;                  ///< metres; of `processFramesOpen3d` only
    bool use_medium_hq = false;           ///< slower, better smoothing and simplification; of `processFramesOpen3d` only
};

/// Fuse the depth of the frames recorded in `framesFolder`, in the poses in use, into "export_refined.obj" in `outPath`, then weld,
/// smooth and simplify it. Images lie in `depthBase`. Frames whose depth can't be read are left out.
/// `success` is 0, the reason in `job` and the earlier file as it was, when no mesh came out.
/// The first takes depth up to `max_depth` and can finish in medium quality; the second takes 5 m.
SaveAnchorReturnInfo processFramesOpen3d(const std::string& framesFolder, const std::string& depthBase,
                                         const std::string& outPath, const RefineMeshArgs& args, const Job& job = {});
SaveAnchorReturnInfo processFramesChunks(const std::string& framesFolder, const std::string& depthBase,
                                         const std::string& outPath, const RefineMeshArgs& args, const Job& job = {});

/// A size in bytes by which `refineScan` chooses: the surface, finely divided. 0 when the frames can't be loaded.
uint64_t refineMemoryEstimate(const std::string& framesFolder, const std::string& depthBase, const RefineMeshArgs& args,
                              const Job& job = {});

/// The way that suits the scan: the first when `mayUseOneVolume` (the setting "autoChooseOpen3dForRefine") and the
/// estimate allow, else the second.
SaveAnchorReturnInfo refineScan(const std::string& framesFolder, const std::string& depthBase, const std::string& outPath,
                                const RefineMeshArgs& args, bool mayUseOneVolume, const Job& job = {});

/// The share of faces to keep, by size and by density (faces per photograph).
float automaticFraction(uint64_t faces, uint64_t images);
/// Lowers the share so that the device can work with the result.
float limitedFraction(float fraction, uint64_t vertices, bool isPhone);
