#include "core/scene/TriangleMesh.h"

#include "core/base/Parallel.h"
#include "core/geometry/ObjText.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <numeric>
#include <stdexcept>

namespace zol {
namespace {

// Vertices at exactly the same place become the first of them.
void joinDoubled(std::vector<Eigen::Vector3f>& vertices, std::vector<uint32_t>& faces) {
    auto before = [&](uint32_t a, uint32_t b) {
        const Eigen::Vector3f &p = vertices[a], &q = vertices[b];
        return std::tuple(p.x(), p.y(), p.z(), a) < std::tuple(q.x(), q.y(), q.z(), b);
    };
    std::vector<uint32_t> order(vertices.size()), first(vertices.size());
    std::iota(order.begin(), order.end(), 0u);
    std::sort(order.begin(), order.end(), before);
    for (size_t i = 0; i < order.size(); ++i)
        first[order[i]] = i && vertices[order[i]] == vertices[order[i - 1]] ? first[order[i - 1]] : order[i];

    std::vector<uint32_t> moved(vertices.size());
    size_t kept = 0;
    for (size_t v = 0; v < vertices.size(); ++v)
        if (first[v] == v) moved[v] = uint32_t(kept), vertices[kept++] = vertices[v];
    vertices.resize(kept);
    for (uint32_t& v : faces) v = moved[first[v]];
}

}

void TriangleMesh::ensure_normals() {
    if (face_normals.size() == num_faces()) return;
    face_normals.resize(num_faces());
    parallelFor(num_faces(), [&](size_t f) {
        Eigen::Vector3f normal = (corner(f, 1) - corner(f, 0)).cross(corner(f, 2) - corner(f, 0));
        float length = normal.norm();
        face_normals[f] = length > 0 ? Eigen::Vector3f(normal / length) : Eigen::Vector3f(0, 0, 0);
    }, 4096);
}

TriangleMesh load_obj_mesh(const std::string& path) {
    auto content = readObj(path, {.materials = true});
    if (!content) throw std::runtime_error(content.reason());
    if (content->mesh.indices.empty()) throw std::runtime_error("\"" + path + "\" holds no faces");
    TriangleMesh mesh;
    mesh.faces = std::move(content->mesh.indices);
    mesh.vertices.resize(content->mesh.numVertices());
    for (size_t v = 0; v < mesh.vertices.size(); ++v) mesh.vertices[v] = Eigen::Vector3f::Map(&content->mesh.positions[3 * v]);
    if (!content->materialLibrary.empty()) joinDoubled(mesh.vertices, mesh.faces);
    return mesh;
}

}
