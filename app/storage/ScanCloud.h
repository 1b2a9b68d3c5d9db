#pragma once

#include "app/storage/Scan.h"
#include "core/base/Job.h"

/// Whether "points.ply" was only made from the scan's mesh, so that it can be made again. Another one is all that a
/// capture of points has.
bool hasCachedCloud(const Scan& scan);

/// The scan's points for aligning it, in the captured coordinates: "points.ply", made anew when it is missing or of another mesh.
Result<std::filesystem::path> cloudForAligning(const Scan& scan, const Job& job = {});
