#pragma once

#include "core/base/Job.h"
#include "core/scene/TriangleMesh.h"
#include "core/tex/generate_texture_patches.h"
#include "core/tex/mesh_adjacency.h"

namespace tex {

/// An edge of the mesh in one patch that shows it.
struct EdgeProjection {
    uint32_t patch_id;
    Eigen::Vector2f p1, p2;
};

/// The patches that hold the edge va-vb, in their order.
std::vector<EdgeProjection> find_edge_projections(const VertexProjections& projections, size_t va, size_t vb);

/// Evens out the brightness and tint of neighbouring patches: colours meet at the seams, and what that takes
/// fades smoothly across each patch.
void global_seam_leveling(const UniGraph& graph, const zol::TriangleMesh& mesh, const MeshAdjacency& adjacency,
                          const VertexProjections& projections, std::vector<TexturePatch>& patches, const Job& job = {});

/// Paints what the patches of a seam have in common along it, and blends every patch towards that: filled holes
/// as a whole, others in a strip along their edge and only if `settings` ask for it. Runs after global leveling.
void local_seam_leveling(const UniGraph& graph, const zol::TriangleMesh& mesh, const VertexProjections& projections,
                         std::vector<TexturePatch>& patches, const Settings& settings, const Job& job = {});

}
