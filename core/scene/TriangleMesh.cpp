/*
 * Makes triangle meshes from other data, namely a bundle's features or an OBJ file, and computes
 * their face normals on demand. Neither source fills the normals, so code that needs them calls
 * ensure_normals first.
 */
#include "core/scene/TriangleMesh.h"

#include "core/base/Parallel.h"
#include "core/geometry/Bundle.h"
#include "core/geometry/ObjText.h"
#include "core/meshing/Weld.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <stdexcept>

namespace zol {
TriangleMesh Bundle::get_features_as_mesh() const {
    TriangleMesh mesh;
    for (const Feature3D& feature : features) {
        mesh.vertices.push_back(feature.pos);
        mesh.vertex_colors.push_back({feature.color.x(), feature.color.y(), feature.color.z(), 1});
    }
    return mesh;
}

void TriangleMesh::ensure_normals() {
    // Only the count is compared. Whoever moves vertices or reorders faces must clear face_normals
    // first, or the old ones stay.
    if (face_normals.size() == num_faces()) return;
    face_normals.resize(num_faces());
    parallelFor(num_faces(), [&](size_t f) {
        Eigen::Vector3f normal = (corner(f, 1) - corner(f, 0)).cross(corner(f, 2) - corner(f, 0));
        float length = normal.norm();
        // Without the test, a face without area would divide zero by zero and hold NaN.
        face_normals[f] = length > 0 ? Eigen::Vector3f(normal / length) : Eigen::Vector3f(0, 0, 0);
    }, 4096);
}

TriangleMesh load_obj_mesh(const std::string& path) {
    auto content = readObj(path);
    if (!content) throw std::runtime_error(content.reason());
    if (content->mesh.indices.empty()) throw std::runtime_error("\"" + path + "\" holds no faces");
    // Welding comes before the copy because it changes both indices and positions.
    weld(content->mesh);
    TriangleMesh mesh;
    mesh.faces = std::move(content->mesh.indices);
    mesh.vertices.resize(content->mesh.numVertices());
    for (size_t v = 0; v < mesh.vertices.size(); ++v) mesh.vertices[v] = Eigen::Vector3f::Map(&content->mesh.positions[3 * v]);
    return mesh;
}

}
