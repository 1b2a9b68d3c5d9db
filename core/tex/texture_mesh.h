#pragma once

#include "core/base/Job.h"
#include "core/geometry/SaveAnchorReturnInfo.h"
#include "core/tex/settings.h"

#include <string>

/// Textures a mesh from a scan's photographs: writes "textured_output.obj", ".mtl" and ".jpg" into `out_dir`,
/// all three or none. `frames_dir` holds the frame records, `images_dir` their images.
/// `options` are bits of `tex::Option`. Faces that no photograph shows are filled in when they form small holes
/// and left out otherwise. After a failure `success` is 0, the job tells the reason,
/// and an earlier textured model is still there.
SaveAnchorReturnInfo texture_mesh(const std::string& mesh_path, const std::string& frames_dir, const std::string& images_dir,
                                  const std::string& out_dir, uint32_t options, const Job& job = {});
