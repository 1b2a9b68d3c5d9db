#pragma once

#include "app/storage/Scan.h"
#include "core/base/Job.h"
#include "core/geometry/SaveAnchorReturnInfo.h"

/// Makes "points.ply" of the depth images, coloured by the photographs, and returns how many points it has. Nothing for a
/// capture of points, which keeps its own.
Result<std::optional<size_t>> makePointsOfDepth(const Scan& scan, const Job& job = {});

/// Whether a mesh can be made of the scan's points: it has some, and no captured mesh that this would replace.
bool canMeshPoints(const Scan& scan);

/// Writes the mesh of the scan's points into `folder` as "export.obj"; the scan stays as it is. The reconstruction runs in a
/// process of its own (`program`, this one if empty), since its library can't be interrupted: cancelling ends it at once,
/// and a crash costs only the run.
Result<SaveAnchorReturnInfo> meshOfPoints(const Scan& scan, const std::filesystem::path& folder, const Job& job = {}, const std::filesystem::path& program = {});

/// The same for the scan itself. What was made of an earlier mesh goes. After a failure the scan is as it was.
Result<SaveAnchorReturnInfo> makeMeshOfPoints(Scan& scan, const Job& job = {}, const std::filesystem::path& program = {});
