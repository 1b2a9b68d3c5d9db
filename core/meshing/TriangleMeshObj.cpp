#include "core/meshing/TriangleMeshObj.h"

#include "core/base/Log.h"
#include "core/geometry/ObjText.h"

#include <open3d/geometry/TriangleMesh.h>
#include <stdexcept>

bool write_triangle_mesh_obj(const std::string& path, const open3d::geometry::TriangleMesh& mesh) {
    if (mesh.HasTriangleNormals() || mesh.HasTriangleUvs() || mesh.HasVertexColors())
        throw std::runtime_error("Normals/UVs/Colors not supported");
    SimpleObjMesh plain;
    plain.positions.reserve(mesh.vertices_.size() * 3);
    plain.indices.reserve(mesh.triangles_.size() * 3);
    for (const Eigen::Vector3d& vertex : mesh.vertices_)
        for (double value : vertex) plain.positions.push_back(float(value));
    for (const Eigen::Vector3i& triangle : mesh.triangles_)
        for (int corner : triangle) plain.indices.push_back(uint32_t(corner));
    auto written = writeObj(path, plain, {"# Obj  \n"});
    if (!written) logLine("Write OBJ failed: unable to open file. " + written.reason());
    return bool(written);
}
