#pragma once

#include "core/BundleAdjustment/Matching.h"
#include "core/geometry/PoseFit.h"

struct BAReturnInfo {
    bool success = false;      ///< usable poses; whether they are better, the photographs must tell
    double initial_cost = 0, final_cost = 0;
};

/// Moves all cameras at once so that matched keypoints meet in space, while the steps between consecutive cameras
/// hold together what is never seen again. `refined` receives a pose for every frame.
BAReturnInfo optimize_poses(const std::vector<FrameData>& frames, const std::vector<KeypointMatch>& matches,
                            const std::vector<KeypointData>& keypoints, Poses& refined, const Job& job = {});
