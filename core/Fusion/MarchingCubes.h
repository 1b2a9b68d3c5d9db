#pragma once

#include "core/Fusion/VoxelVolume.h"
#include "core/geometry/SimpleObjMesh.h"
#include "core/meshing/Smooth.h"

struct CubeRules {
    int leastWeight = 1;       ///< of a voxel behind the surface; of the air before it any will do
    bool interpolate = true;   ///< vertices lie where the distance is 0, else in the middle of the edge
};

/// The surface where the distance changes its sign, its vertices in voxels. Neighbouring cubes share their vertices, also across
/// blocks; every vertex belongs to a triangle. Triangles wind counter-clockwise seen from the front.
IsoMesh marching_cubes_tsdf(const VoxelVolume& volume, const CubeRules& rules);
/// Only the triangles of some blocks, whose numbers rise. They are the same to the last bit.
IsoMesh marching_cubes_tsdf(const VoxelVolume& volume, const CubeRules& rules, const std::vector<int>& blocks);

/// Its positions times `scale` plus `offset`.
SimpleObjMesh inMetres(IsoMesh mesh, float scale, const Eigen::Vector3f& offset);
