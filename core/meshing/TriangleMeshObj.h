#pragma once

#include <string>

namespace open3d::geometry {
class TriangleMesh;
}

/// For trials with Open3D's own meshes; our stages use `writeObj`. Writes such a mesh as our kind of OBJ file.
/// False when it can't be written. Throws std::runtime_error for a mesh with triangle normals, texture coordinates
/// or colours, which this form has no place for.
bool write_triangle_mesh_obj(const std::string& path, const open3d::geometry::TriangleMesh& mesh);
