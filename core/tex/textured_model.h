#pragma once

#include "core/base/Pixels.h"
#include "core/base/Result.h"
#include "core/geometry/SimpleObjMesh.h"
#include "core/scene/TriangleMesh.h"
#include "core/tex/texture_atlas.h"

#include <string>

namespace tex {

/// A mesh with one texture.
struct TexturedModel {
    SimpleObjMesh mesh;  ///< each vertex has its own texture coordinate
    Pixels8 texture;     ///< of one or three channels

    /// Writes `prefix` with ".mtl", ".jpg" and ".obj" behind it: all three files or none.
    Result<void> save_to_files(const std::string& prefix) const;
};

/// The textured faces of the mesh. Vertices keep their numbers; one that has several places in the texture is
/// doubled, with its copies behind all others.
TexturedModel assemble_model(const zol::TriangleMesh& mesh, TextureAtlas atlas, bool single_channel);

}
