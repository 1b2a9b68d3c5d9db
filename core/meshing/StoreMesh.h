#pragma once

#include "core/geometry/SimpleObjMesh.h"

/// Fills an empty mesh from a simplifier's vertices (`position`) and triangles (`corners`, `deleted`).
/// Deleted triangles and vertices that none uses are left out; all keep their order.
template <class Vertices, class Triangles>
void storeMesh(const Vertices& vertices, const Triangles& triangles, SimpleObjMesh& mesh) {
    std::vector<uint32_t> number(vertices.size(), 0);
    size_t left = 0;
    for (const auto& triangle : triangles) {
        if (triangle.deleted) continue;
        ++left;
        for (uint32_t corner : triangle.corners) number[corner] = 1;
    }
    uint32_t count = 0;
    for (size_t v = 0; v < vertices.size(); ++v) {
        if (!number[v]) continue;
        number[v] = count++;
        for (double value : vertices[v].position) mesh.positions.push_back(float(value));
    }
    mesh.indices.reserve(left * 3);
    for (const auto& triangle : triangles)
        if (!triangle.deleted)
            for (uint32_t corner : triangle.corners) mesh.indices.push_back(number[corner]);
}
