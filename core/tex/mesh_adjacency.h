#pragma once

#include "core/scene/TriangleMesh.h"
#include "core/tex/uni_graph.h"

#include <vector>

namespace tex {

struct VertexAdjacency {
    enum Class { simple, border, complex, unreferenced };
    Class vertex_class = unreferenced;  ///< one closed fan of faces, one open fan, no single fan, no face
    /// The neighbouring vertices and the faces around the vertex, in fan order; in ascending order when complex.
    std::vector<uint32_t> verts, faces;
};

/// What lies around each vertex of a mesh.
class MeshAdjacency {
public:
    explicit MeshAdjacency(const zol::TriangleMesh& mesh);

    size_t size() const { return records_.size(); }
    const VertexAdjacency& operator[](size_t vertex) const { return records_[vertex]; }

    /// Appends the faces on the sides of the edge a-b, in the order of a's faces.
    void get_faces_for_edge(size_t a, size_t b, std::vector<uint32_t>& faces) const;

private:
    std::vector<VertexAdjacency> records_;
};

/// One node per face, one edge for each two faces that share a mesh edge.
UniGraph build_adjacency_graph(const zol::TriangleMesh& mesh, const MeshAdjacency& adjacency);

}
