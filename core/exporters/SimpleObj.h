#pragma once

#include "core/base/Result.h"
#include "core/exporters/usd/Layer.h"

#include <array>
#include <cstdint>
#include <filesystem>
#include <vector>

/// The vertices, texture coordinates and triangles of an OBJ file, in file order. Of a polygon the first three
/// corners count, and every other kind of line is skipped.
class SimpleObj {
public:
    struct Face {
        int v1, v2, v3;     ///< zero-based
        int vt1, vt2, vt3;  ///< zero-based; -1: none
        bool operator==(const Face&) const = default;
    };
    std::vector<std::array<float, 3>> vertices;
    std::vector<std::array<float, 2>> uvs;
    std::vector<Face> faces;

    /// With `verticesPerFace` no two faces share a vertex, so that one number serves for vertex and texture coordinate.
    static Result<SimpleObj> read(const std::filesystem::path& path, bool verticesPerFace = false);

    /// The surface as a mesh that is seen from both sides, without material.
    usd::Prim makeGeometry() const;

private:
    const char* parseLine(std::string_view line);
    bool expandVerticesPerFace();
};
