#pragma once

#include "core/base/Pixels.h"
#include "core/base/Result.h"
#include "core/geometry/SimpleObjMesh.h"
#include "core/scene/TriangleMesh.h"
#include "core/tex/texture_atlas.h"

#include <string>

namespace tex {

/// How a model is written.
struct ModelStyle {
    std::string head = {};  ///< the first lines
    std::string material = "Ka 0.100000 0.100000 0.100000\nKd 1.000000 1.000000 1.000000\nKs 0.000000 0.000000 0.000000\n"
                           "Tr 0.000000\nillum 1\nNs 1.000000\n";
    int texcoordDecimals = 5, jpegQuality = 90;
};

/// A mesh with one texture.
struct TexturedModel {
    SimpleObjMesh mesh;  ///< each vertex has its own texture coordinate
    Pixels8 texture;     ///< of one or three channels

    /// Writes `prefix` with ".mtl", ".jpg" and ".obj" behind it: all three files or none.
    Result<void> save_to_files(const std::string& prefix, const ModelStyle& style = {}) const;
};

/// The textured faces of the mesh. Vertices keep their numbers; one that has several places in the texture is
/// doubled, with its copies behind all others.
TexturedModel assemble_model(const zol::TriangleMesh& mesh, TextureAtlas atlas, bool single_channel);

}
