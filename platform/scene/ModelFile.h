#pragma once

#include "core/base/Result.h"
#include "platform/scene/Shapes.h"

#include <filesystem>
#include <string>

namespace view3d {

/// A model as the screens show it.
struct ModelFile {
    GeometryPtr geometry;    ///< never empty
    TexturePtr texture;      ///< null without one
    bool cloud = false;      ///< points, not triangles
    std::string notice;      ///< a sentence for the user when something of the model can't be shown, such as its texture

    bool colored() const { return texture || !geometry->data().colors.empty(); }
};

/// Whether the name ends as those that `readModel` reads: ".obj" or ".ply", in any capitals.
bool isModelFile(const std::filesystem::path& file);

/// Reads any OBJ or PLY file. An OBJ brings `picture` or, without one, what its material library names, as long as
/// that lies in the model's folder; a PLY brings the colours of its points. A file without faces and points is a
/// failure. Takes a moment for large models: call it on a worker.
/// `mostPixels` as for `readTexture`.
Result<ModelFile> readModel(const std::filesystem::path& file, const std::filesystem::path& picture = {}, int mostPixels = 1 << 30);

}
