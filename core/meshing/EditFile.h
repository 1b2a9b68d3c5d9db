#pragma once

#include "core/base/Job.h"
#include "core/geometry/ObjText.h"
#include "core/geometry/SaveAnchorReturnInfo.h"

#include <functional>
#include <optional>
#include <string>

/// How an edit reads and judges, besides its work.
struct MeshFileEdit {
    std::optional<float> fraction = {};  ///< of the faces that a simplification keeps
    bool materials = false;              ///< the work keeps them with their faces
};

/// The work of an edit on a welded mesh. What a cancelled one leaves doesn't matter.
using MeshWork = std::function<Result<void>(ObjText& content, const Job& job)>;

/// The frame around every edit from mesh file to mesh file, which may be the same: reads, welds, works, checks and
/// writes. `success` is 0, the reason in `job` and the output file as it was, when anything failed, after a cancel, and
/// for a result that no one can use: one without faces or, when simplifying, with no fewer of them. The counts before
/// are filled as soon as the mesh is read; until it is written, those after are the same. Notes in `job` tell of
/// colours, texture coordinates and materials that the input has and the output hasn't.
SaveAnchorReturnInfo editMeshFile(const std::string& input, const std::string& output, const MeshFileEdit& edit, const Job& job,
                                  const MeshWork& work);
