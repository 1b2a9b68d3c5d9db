#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

/// A triangle mesh as three flat arrays, the form in which all stages hand meshes on.
struct SimpleObjMesh {
    std::vector<float> positions;   ///< x, y, z per vertex
    std::vector<float> texcoords;   ///< u, v per vertex (v = 0 at the image's bottom), or empty
    std::vector<uint32_t> indices;  ///< three zero-based vertex numbers per triangle

    size_t numVertices() const { return positions.size() / 3; }
    size_t numFaces() const { return indices.size() / 3; }
    /// One pair of texture coordinates per vertex; an empty mesh counts as textured.
    bool isTextured() const { return texcoords.size() / 2 == numVertices(); }
    bool operator==(const SimpleObjMesh&) const = default;
};

/// Replaces `mesh` by the triangles of an OBJ file. False, with empty arrays and the reason
/// in the log, when the file can't be read or holds indices that no vertex has.
bool simple_obj_load(const char* path, SimpleObjMesh& mesh);

/// Vertex lines (low 32 bits) and face lines (high 32 bits) of an OBJ file; 0 when it can't be opened.
uint64_t simple_obj_count(const char* path);
uint64_t ReadObjInfo(const char* path);
