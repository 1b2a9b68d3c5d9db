#pragma once

#include "core/Fusion/VoxelVolume.h"
#include "core/base/OutputFile.h"
#include "core/geometry/SaveAnchorReturnInfo.h"
#include "core/meshing/Smooth.h"

struct CubeRules {
    int leastWeight = 1;       ///< of all eight corners of a cube that may hold surface
    bool interpolate = true;   ///< vertices lie where the distance is 0, else in the middle of the edge
};

/// The surface where the distance changes its sign, its vertices in voxels. Neighbouring cubes share their vertices, also across
/// blocks; every vertex belongs to a triangle. Triangles wind counter-clockwise seen from the front.
IsoMesh marching_cubes_tsdf(const VoxelVolume& volume, const CubeRules& rules);

/// Appends the OBJ lines of a mesh, its positions times `scale` plus `offset`, and its indices raised by
/// the number of vertices that the file already has. The result tells what was written.
SaveAnchorReturnInfo append_mesh_obj(const IsoMesh& mesh, OutputFile& file, uint64_t indexBase, float scale,
                                     const Eigen::Vector3f& offset);
