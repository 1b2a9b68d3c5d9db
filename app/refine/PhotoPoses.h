#pragma once

#include "app/storage/Scan.h"
#include "core/base/Job.h"
#include "core/sfm/Reconstruction.h"

/// Finds the poses of a scan's photographs from the photographs alone, and keeps them with the points that they show in
/// the scan's folder "zol", from where refining, texturing and clouds take them; optimized poses go before them.
/// What was captured, and after a failure the earlier result, stay as they are.
Result<sfm::Report> findPhotoPoses(const Scan& scan, const Job& job = {});

/// Takes the folder away. Fails when there is none.
Result<void> removePhotoPoses(const Scan& scan);

bool hasPhotoPoses(const Scan& scan);

/// What a run found, in sentences for the user.
std::string describe(const sfm::Report& report);
