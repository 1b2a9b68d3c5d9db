#pragma once

#include "core/base/Job.h"
#include "core/tex/mesh_adjacency.h"
#include "core/tex/settings.h"
#include "core/tex/texture_patch.h"
#include "core/tex/texture_view.h"

namespace tex {

struct TexturePatches {
    std::vector<TexturePatch> patches;  ///< of the views, in their order, then filled holes
    VertexProjections projections;
};

/// Gives each view the size at which its texels are as large on the surface as the others', and the smallest with which
/// all patches fit into a texture of that size. No view gets larger than its photograph.
void scale_views(const UniGraph& graph, const zol::TriangleMesh& mesh, std::vector<TextureView>& views, int textureSize,
                 const Job& job = {});

/// Cuts a patch from its view for every connected group of faces with one label, and closes small holes
/// between them with black patches for the seam leveling to paint. Faces of other holes are in no patch.
TexturePatches generate_texture_patches(const UniGraph& graph, const zol::TriangleMesh& mesh, const MeshAdjacency& adjacency,
                                        std::vector<TextureView>& views, const Settings& settings, const Job& job = {});

enum class HoleFill { filled, too_many_verts, no_disk, no_border, border_mismatch, low_length, numeric };

/// Flattens a connected group of faces without view into a disk. Appends its black patch when that is possible.
HoleFill fill_hole(const std::vector<uint32_t>& hole, const zol::TriangleMesh& mesh, const MeshAdjacency& adjacency,
                   const VertexProjections& projections, std::vector<TexturePatch>& patches);

}
