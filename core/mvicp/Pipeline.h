#pragma once

#include "core/base/Job.h"
#include "core/geometry/SaveAnchorReturnInfo.h"
#include "core/mvicp/MVICPArgs.h"
#include "core/mvicp/Observer.h"

#include <filesystem>

/// One run from the front camera's files in `scan` to a textured model. It writes into `output` alone: the frames' records
/// with their poses ("optimized_poses"), "export_refined.obj", the textured model, and where the options or the scan ask
/// for them "tracks.mp4" and the photographs of the video. The model lies where the scan's earlier one did.
struct MVICPRun {
    std::filesystem::path scan, output;
    MVICPArgs args;
    mvicp::Observer* observer = nullptr;   ///< hears of the run when the options say so
    Eigen::Matrix4f firstPlace = Eigen::Matrix4f::Identity();   ///< carries a first model, which is found round the origin
};

// The counts are those of the textured model. Without one `success` is 0 and the job tells why.

/// Follows points through the photographs, measures how far frames lie apart, and lets all depth settle.
SaveAnchorReturnInfo mvicp_run_all(const MVICPRun& run, const Job& job = {});
/// Lays what all frames show onto each other, and lets it settle, twice. Needs no texture to follow.
SaveAnchorReturnInfo mvicp_run_fragments(const MVICPRun& run, const Job& job = {});
/// Follows the camera from frame to frame, and lets all depth settle.
SaveAnchorReturnInfo mvicp_run_odometry(const MVICPRun& run, const Job& job = {});
/// There is no way to merge yet: always fails.
SaveAnchorReturnInfo run_merging(const MVICPRun& run, const Job& job = {});

/// The one that the options name.
SaveAnchorReturnInfo runMultiViewIcp(const MVICPRun& run, const Job& job = {});
