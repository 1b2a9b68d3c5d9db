#pragma once

#include <Eigen/Core>
#include <cstdint>
#include <string>
#include <vector>

namespace zol {

/// A triangle mesh in metres. Every index in `faces` has its vertex.
struct TriangleMesh {
    std::vector<Eigen::Vector3f> vertices;
    std::vector<uint32_t> faces;                ///< three vertices per triangle
    std::vector<Eigen::Vector3f> face_normals;  ///< unit length, or zero for a face without area

    // Each has one entry for every vertex, or face, or is empty.
    std::vector<Eigen::Vector3f> vertex_normals;
    std::vector<Eigen::Vector4f> vertex_colors, face_colors;  ///< red, green, blue, opacity, 0 to 1
    std::vector<float> vertex_confidences, vertex_values;

    size_t num_faces() const { return faces.size() / 3; }
    const uint32_t* face(size_t f) const { return &faces[3 * f]; }
    const Eigen::Vector3f& corner(size_t f, int k) const { return vertices[faces[3 * f + size_t(k)]]; }

    /// Computes the face normals unless there is one for each face.
    void ensure_normals();
};

/// Reads an OBJ file. Vertices at one place become one: a texture doubles them along its borders, and some
/// programs write each face for itself. Throws std::runtime_error for an unreadable or empty mesh.
TriangleMesh load_obj_mesh(const std::string& path);

}
