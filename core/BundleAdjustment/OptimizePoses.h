#pragma once

#include "core/BundleAdjustment/Matching.h"
#include "core/geometry/PoseCorrections.h"

struct BAReturnInfo {
    bool success = false;      ///< usable poses, whose matched points lie no farther apart than before
    double initial_cost = 0, final_cost = 0;
    double gapBefore = 0, gapAfter = 0;   ///< median distance of matched points, metres
};

/// Moves all cameras at once so that matched keypoints meet in space, while the steps between consecutive cameras
/// hold together what is never seen again. `refined` receives a pose for every frame.
BAReturnInfo optimize_poses(const std::vector<FrameData>& frames, const std::vector<KeypointMatch>& matches,
                            const std::vector<KeypointData>& keypoints, RefinedPoses& refined, const Job& job = {});
