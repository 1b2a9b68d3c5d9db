#pragma once

#include <string>

namespace open3d::geometry {
class TriangleMesh;
}

/// Writes Open3D's mesh as our kind of OBJ file. False when it can't be written. Throws std::runtime_error
/// for a mesh with triangle normals, texture coordinates or colours, which this form has no place for.
bool write_triangle_mesh_obj(const std::string& path, const open3d::geometry::TriangleMesh& mesh);
