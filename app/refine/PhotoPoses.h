#pragma once

#include "app/storage/Scan.h"
#include "core/base/Job.h"
#include "core/geometry/PoseFit.h"
#include "core/sfm/Reconstruction.h"

struct PhotoPoses {
    sfm::Report found;
    std::optional<FitChange> fit;   ///< against the poses in use; none for a scan without depth, which can't be judged
    bool used = true;               ///< else they are only as good as the poses in use, which stay, and their points are kept
    std::vector<ClosedJump> jumps = {};        ///< of the poses in use; told only where there is a `fit`
    double medianMove = 0, farthestMove = 0;   ///< of the photographs' cameras from where they were recorded, metres
};

/// Finds the poses of a scan's photographs from the photographs alone, and keeps them with the points that they show in
/// the scan's folder "zol", from where refining, texturing and clouds take them; optimized poses that are worse go.
/// What was captured, and after a failure or a worse result the earlier one, stay as they are.
Result<PhotoPoses> findPhotoPoses(const Scan& scan, const Job& job = {});

/// Takes the folder away. Fails when there is none.
Result<void> removePhotoPoses(const Scan& scan);

bool hasPhotoPoses(const Scan& scan);

/// What a run found, in sentences for the user.
std::string describe(const PhotoPoses& poses);
