#pragma once

#include "app/storage/Scan.h"
#include "core/ml/ScanLines.h"

/// The straight edges that a scan's photographs show, where they were captured: metres. `merge` makes one line of those
/// that show the same edge. The scan stays as it is.
Result<std::vector<ml::Line3d>> findLines(const Scan& scan, bool merge, const Job& job = {});
