#pragma once

#include "core/base/Job.h"
#include "core/geometry/SimpleObjMesh.h"

#include <cstddef>
#include <cstdint>
#include <vector>

/// A surface cut from a voxel grid.
struct IsoMesh {
    std::vector<float> vertices;    ///< x, y, z per vertex
    std::vector<float> normals;     ///< the same, or empty
    std::vector<uint32_t> indices;  ///< three vertex numbers per triangle

    size_t num_vertices() const { return vertices.size() / 3; }
    size_t num_triangles() const { return indices.size() / 3; }
};

/// Fills `normals`, weighted by area. They point to the side from which triangles run clockwise.
void compute_vertex_normals(IsoMesh& mesh);

/// Moves every vertex to the mean of itself and its neighbours, all at once, `iterations` times.
/// Normals follow the same way, if there are any, and lose their length. A cancelled run does fewer iterations.
void laplacian_smooth(IsoMesh& mesh, int iterations, const Job& job = {});
void smoothMesh(SimpleObjMesh& mesh, int iterations, const Job& job = {});
/// With OpenMesh's Laplacian, which shrinks less.
void smoothGently(SimpleObjMesh& mesh, int iterations, const Job& job = {});
