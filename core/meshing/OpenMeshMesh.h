#pragma once

#include "core/geometry/SimpleObjMesh.h"

#include <OpenMesh/Core/Mesh/TriMesh_ArrayKernelT.hh>

/// Fills an OpenMesh mesh. Faces that its half-edges can't hold (the third at one edge) get vertices
/// of their own or, without area, are left out; so are those with two equal corners.
template <class Mesh>
void toOpenMesh(const SimpleObjMesh& from, Mesh& to) {
    omerr().disable();  // it would print a line for each such face
    using Vertex = typename Mesh::VertexHandle;
    to.clear();
    to.reserve(from.numVertices(), from.numFaces() * 3 / 2, from.numFaces());
    for (size_t i = 0; i < from.positions.size(); i += 3)
        to.add_vertex({from.positions[i], from.positions[i + 1], from.positions[i + 2]});
    for (size_t i = 0; i < from.indices.size(); i += 3) {
        Vertex corners[3];
        for (size_t k = 0; k < 3; ++k) corners[k] = Vertex(int(from.indices[i + k]));
        if (corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0]) continue;
        if (to.add_face(corners, 3).is_valid()) continue;
        if (((to.point(corners[1]) - to.point(corners[0])) % (to.point(corners[2]) - to.point(corners[0]))).sqrnorm() == 0) continue;
        for (Vertex& corner : corners) {
            typename Mesh::Point point = to.point(corner);  // a copy: the array may move
            corner = to.add_vertex(point);
        }
        to.add_face(corners, 3);
    }
}

template <class Mesh>
SimpleObjMesh fromOpenMesh(const Mesh& from) {
    SimpleObjMesh to;
    to.positions.reserve(from.n_vertices() * 3);
    to.indices.reserve(from.n_faces() * 3);
    for (auto vertex : from.vertices())
        for (int axis = 0; axis < 3; ++axis) to.positions.push_back(float(from.point(vertex)[size_t(axis)]));
    for (auto face : from.faces())
        for (auto vertex : from.fv_range(face)) to.indices.push_back(uint32_t(vertex.idx()));
    return to;
}
