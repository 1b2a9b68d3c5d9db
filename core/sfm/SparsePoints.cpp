#include "core/sfm/SparsePoints.h"

#include "core/base/Log.h"
#include "core/geometry/Bundle.h"
#include "core/scene/PlyMesh.h"

#include <exception>

int bundle2ply(const std::string& bundle, const std::string& ply, int as_icosahedra, float radius) {
    zol::TriangleMesh mesh;
    try {
        mesh = bundle::load_bundle(bundle)->get_features_as_mesh();
    } catch (const std::exception& error) {
        logLine(std::string("Error reading bundle: ") + error.what());
        return 1;
    }
    try {
        if (as_icosahedra && radius > 0) mesh = points_to_icosahedra(mesh, radius);
        zol::save_ply_mesh(mesh, ply);
    } catch (const std::exception& error) {
        logLine(std::string("Error writing PLY: ") + error.what());
        return 1;
    }
    return 0;
}

zol::TriangleMesh points_to_icosahedra(const zol::TriangleMesh& points, float radius) {
    constexpr float a = 0.525731086730957f, b = 0.8506507873535156f;
    constexpr float corners[12][3] = {{0, -a, b}, {0, a, b}, {0, -a, -b}, {0, a, -b}, {b, 0, a}, {b, 0, -a},
                                      {-b, 0, a}, {-b, 0, -a}, {a, b, 0}, {a, -b, 0}, {-a, b, 0}, {-a, -b, 0}};
    constexpr uint32_t faces[20][3] = {{0, 4, 1}, {0, 9, 4}, {9, 5, 4}, {4, 5, 8}, {4, 8, 1}, {8, 10, 1}, {8, 3, 10}, {5, 3, 8}, {5, 2, 3}, {2, 7, 3},
                                       {7, 10, 3}, {7, 6, 10}, {7, 11, 6}, {11, 0, 6}, {0, 1, 6}, {6, 1, 10}, {9, 0, 11}, {9, 11, 2}, {9, 2, 5}, {7, 2, 11}};
    zol::TriangleMesh mesh;
    for (size_t i = 0; i < points.vertices.size(); ++i) {
        for (const auto& corner : corners) {
            mesh.vertices.push_back(points.vertices[i] + radius * Eigen::Vector3f(corner[0], corner[1], corner[2]));
            mesh.vertex_colors.push_back(points.vertex_colors[i]);
        }
        for (const auto& face : faces)
            for (const uint32_t corner : face) mesh.faces.push_back(uint32_t(12 * i) + corner);
    }
    return mesh;
}
