#pragma once

#include "core/base/Job.h"
#include "core/geometry/SaveAnchorReturnInfo.h"

#include <string>

/// Textures a mesh within seconds, for previews: writes "textured_output.obj", ".mtl" and ".jpg" into
/// `output_folder`, all three or none. Each face shows its best photograph in a small cell of its own.
/// `frames_folder` holds the frame records, and their images unless `images_folder` does. After a failure `success` is 0,
/// the job tells the reason, and an earlier textured model is still there.
SaveAnchorReturnInfo quick_texture_mesh_full(const std::string& mesh_path, const std::string& frames_folder,
                                             const std::string& output_folder, const Job& job = {},
                                             const std::string& images_folder = {});

/// The same with a single colour per face, averaged over all photographs that see it.
SaveAnchorReturnInfo quick_texture_mesh(const std::string& mesh_path, const std::string& frames_folder,
                                        const std::string& output_folder, const Job& job = {},
                                        const std::string& images_folder = {});
