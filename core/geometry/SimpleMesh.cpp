#include "core/geometry/SimpleMesh.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/FloorEstimate.h"
#include "core/geometry/FloorPlane.h"
#include "core/geometry/ObjText.h"

#include <Eigen/LU>

int SimpleMesh::loadObj(const std::string& path) { return simple_obj_load(path.c_str(), mesh) ? 0 : 1; }

int SimpleMesh::loadObj(const std::string& path, const std::string& texturePath) {
    texture_path = texturePath;
    return loadObj(path);
}

int SimpleMesh::saveObj(const std::string& path) const {
    std::string head = "# Obj  \n";
    if (mesh.isTextured()) head += "mtllib textured_output.mtl\nusemtl material_0\n";
    auto written = writeObj(path, mesh, {head});
    if (!written) logFormat("[Error] Could not open obj file %s", written.reason().c_str());
    return written ? 0 : 1;
}

bool SimpleMesh::mergeWith(const SimpleMesh& other) {
    if (!mesh.texcoords.empty() || !other.mesh.texcoords.empty()) return false;
    const SimpleObjMesh added = other.mesh;  // a copy: `other` may be this mesh
    const auto first = uint32_t(numVertices());
    mesh.positions.insert(mesh.positions.end(), added.positions.begin(), added.positions.end());
    for (uint32_t index : added.indices) mesh.indices.push_back(first + index);
    return true;
}

void SimpleMesh::applyTranslation(const Eigen::Vector3f& translation) {
    Eigen::Matrix4f transform = Eigen::Matrix4f::Identity();
    transform.topRightCorner<3, 1>() = translation;
    applyTransform(transform);
}

void SimpleMesh::applyTransform(const Eigen::Matrix4f& transform) {
    const Eigen::Matrix3f turn = transform.topLeftCorner<3, 3>();
    const Eigen::Vector3f move = transform.topRightCorner<3, 1>();
    parallelFor(numVertices(), [&](size_t i) {
        Eigen::Map<Eigen::Vector3f> vertex(&mesh.positions[3 * i]);
        vertex = (turn * vertex + move).eval();
    }, 4096);
    if (turn.determinant() < 0) parallelFor(numFaces(), [&](size_t face) { std::swap(mesh.indices[3 * face + 1], mesh.indices[3 * face + 2]); }, 4096);
}

Eigen::Vector3f SimpleMesh::alignModelToMinY() {
    Eigen::Vector3f offset(0, 0, 0);
    if (numFaces()) offset.y() = -floorHeight(mesh);
    else if (numVertices()) offset.y() = -EstimateFloorHeight(mesh.positions.data(), numVertices()).floorY;
    applyTranslation(offset);
    return offset;
}

Eigen::Vector3f SimpleMesh::alignModelToCentroidXZ() {
    if (!numVertices()) return {0, 0, 0};
    const FloorEstimate estimate = EstimateFloorHeight(mesh.positions.data(), numVertices());
    const Eigen::Vector3f offset(-estimate.meanX, 0, -estimate.meanZ);
    applyTranslation(offset);
    return offset;
}
