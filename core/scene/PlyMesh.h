#pragma once

#include "core/scene/TriangleMesh.h"

#include <string>

namespace zol {

/// What a PLY file shall hold, as far as the mesh has it for every vertex or face.
struct SavePlyOptions {
    bool format_binary = true;
    bool write_vertex_colors = true;
    bool write_vertex_normals = false;
    bool write_vertex_confidences = true;
    bool write_vertex_values = true;
    bool write_face_colors = true;
    bool write_face_normals = false;
    int verts_per_face = 3;
};

/// Writes the whole file or nothing. Throws std::invalid_argument for a mesh or name that can't be written, and
/// util::FileException.
void save_ply_mesh(const TriangleMesh& mesh, const std::string& filename, const SavePlyOptions& options = {});

}
