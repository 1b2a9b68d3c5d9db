/*
 * Finds the faces and vertices around each vertex, puts them in order around it, and derives from
 * them which faces are neighbours. The constructor first collects the faces of each vertex and
 * then orders every vertex by itself, in parallel. build_adjacency_graph needs that finished
 * record, as it finds a face's neighbours by intersecting the face lists of two vertices.
 */
#include "core/tex/mesh_adjacency.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"

#include <algorithm>

namespace tex {
namespace {

// A face as its vertex sees it: the edge on the other side.
struct FanEdge {
    uint32_t face, first, second;
};

void update_vertex(const zol::TriangleMesh& mesh, uint32_t vertex, VertexAdjacency& record) {
    std::vector<FanEdge> rest;
    for (uint32_t f : record.faces) {
        const uint32_t* face = mesh.face(f);
        size_t at = size_t(std::find(face, face + 3, vertex) - face);
        // Turning the face so that the vertex comes first keeps its winding: seen from 7, the face
        // (4, 7, 9) gives the edge from 9 to 4.
        rest.push_back({f, face[(at + 1) % 3], face[(at + 2) % 3]});
    }
    if (rest.empty()) return;

    std::vector<FanEdge> fan{rest.front()};
    rest.erase(rest.begin());
    while (!rest.empty()) {
        // The fan grows at both ends, since the face it started from may lie in its middle. Faces
        // join only where their windings agree.
        auto next = std::find_if(rest.begin(), rest.end(), [&](const FanEdge& e) {
            return e.second == fan.front().first || e.first == fan.back().second;
        });
        if (next == rest.end()) break;
        if (next->second == fan.front().first) fan.insert(fan.begin(), *next);
        else fan.push_back(*next);
        rest.erase(next);
    }

    record.verts.clear();
    if (rest.empty()) {
        record.vertex_class = fan.front().first == fan.back().second ? VertexAdjacency::simple : VertexAdjacency::border;
        record.faces.clear();
        // Each face gives its first vertex, so the edges 1-2 and 2-3 give 1 and 2. An open fan
        // still lacks its last vertex, 3, while in a closed one that is the first again.
        for (const FanEdge& e : fan) record.faces.push_back(e.face), record.verts.push_back(e.first);
        if (record.vertex_class == VertexAdjacency::border) record.verts.push_back(fan.back().second);
    } else {
        // The face list stays as the constructor filled it, in ascending order.
        record.vertex_class = VertexAdjacency::complex;
        rest.insert(rest.end(), fan.begin(), fan.end());
        for (const FanEdge& e : rest) record.verts.insert(record.verts.end(), {e.first, e.second});
        std::sort(record.verts.begin(), record.verts.end());
        record.verts.erase(std::unique(record.verts.begin(), record.verts.end()), record.verts.end());
    }
}

}

MeshAdjacency::MeshAdjacency(const zol::TriangleMesh& mesh) : records_(mesh.vertices.size()) {
    for (size_t i = 0; i < mesh.faces.size(); ++i) {
        std::vector<uint32_t>& faces = records_[mesh.faces[i]].faces;
        // Faces arrive in ascending order, so comparing with the last one is enough to enter a
        // face once when it names a vertex twice.
        if (faces.empty() || faces.back() != i / 3) faces.push_back(uint32_t(i / 3));
    }
    parallelFor(records_.size(), [&](size_t v) { update_vertex(mesh, uint32_t(v), records_[v]); }, 1024);
}

void MeshAdjacency::get_faces_for_edge(size_t a, size_t b, std::vector<uint32_t>& faces) const {
    const std::vector<uint32_t>& others = records_[b].faces;
    for (uint32_t f : records_[a].faces)
        if (std::find(others.begin(), others.end(), f) != others.end()) faces.push_back(f);
}

UniGraph build_adjacency_graph(const zol::TriangleMesh& mesh, const MeshAdjacency& adjacency) {
    UniGraph graph(mesh.num_faces());
    std::vector<uint32_t> around;
    for (size_t f = 0; f < mesh.num_faces(); ++f) {
        const uint32_t* corner = mesh.face(f);
        around.clear();
        for (int k = 0; k < 3; ++k) adjacency.get_faces_for_edge(corner[k], corner[(k + 1) % 3], around);
        for (uint32_t g : around)
            if (g != f) graph.add_edge(uint32_t(f), g);
    }
    logFormat("\t%zu total edges.", graph.num_edges());
    return graph;
}

}
