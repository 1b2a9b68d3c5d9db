#pragma once

#include "app/storage/Scan.h"
#include "core/base/Job.h"
#include "core/geometry/SaveAnchorReturnInfo.h"
#include "core/geometry/SimpleMesh.h"

#include <functional>

/// Writes the mesh in the file `from`, changed, to the file `to`, which may be the same.
Result<void> changeMesh(const std::filesystem::path& from, const std::filesystem::path& to, const std::function<void(SimpleMesh&)>& change);

/// Work from one mesh file to another, such as `SmoothMeshFile` with its settings.
using MeshFileWork = std::function<SaveAnchorReturnInfo(const std::string& input, const std::string& output, const Job& job)>;

/// Runs `work` on the refined mesh, else on the captured one. The result becomes the refined mesh, so the captured one stays, and its counts
/// go into the scan's record. A texture no longer fits then: a textured scan is refused unless `dropTexture`
/// is set, which deletes the textured model once the new mesh is there. Its crop stays, in the refined mesh.
Result<SaveAnchorReturnInfo> editMesh(Scan& scan, const MeshFileWork& work, bool dropTexture, const Job& job = {});
