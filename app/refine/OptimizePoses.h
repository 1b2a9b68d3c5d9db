#pragma once

#include "app/storage/Scan.h"
#include "core/base/Job.h"
#include "core/geometry/PoseReport.h"

/// How the poses of a scan are made better after the capture.
enum class PoseMethod {
    Photographs,  ///< the same spots found again in the photographs
    Depth,        ///< the same places found again in the depth
};

/// Fails for a scan of the front camera, which has but the poses that its processing worked out.
Result<void> checkRecordedPoses(const Scan& scan);

/// Corrects the poses of all frames and keeps them in the scan's "optimized_poses", from where refining, texturing and
/// clouds take them. Fails when the frames don't fit each other better then. What was captured, and after a failure all else,
/// stay as they are. `dropTexture` takes
/// a textured model away once the new poses are there. `pictures`: see BundleAdjustmentOptions.
Result<PoseReport> optimizePoses(Scan& scan, PoseMethod method, bool dropTexture, const std::filesystem::path& pictures = {}, const Job& job = {});

/// Back to the recorded poses. Fails when there are no others, or none to go back to.
Result<void> removeOptimizedPoses(const Scan& scan);

bool hasOptimizedPoses(const Scan& scan);

/// What a run found, in sentences for the user.
std::string describe(const PoseReport& report);
/// The sentences on closed jumps and on the misfit in metres, each after a space. Those that have nothing to tell are left out.
std::string describeFit(const std::vector<ClosedJump>& jumps, double before, double after);
/// What to tell the user once other poses are in use, since the mesh stays.
std::string adviceOnMesh(const Scan& scan);
