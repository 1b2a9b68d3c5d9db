#pragma once

#include "core/base/Result.h"
#include "core/geometry/SimpleObjMesh.h"

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

/// What a reader of OBJ text keeps besides positions and faces.
struct ObjKeep {
    bool texcoords = false;  ///< texture numbers must then equal the vertex numbers
    bool materials = false;
};

/// The content of an OBJ file.
struct ObjText {
    SimpleObjMesh mesh;                      ///< polygons as fans of triangles; all indices are valid
    std::string materialLibrary;             ///< named by "mtllib"
    std::vector<std::string> materialNames;  ///< in order of first use
    std::vector<int32_t> faceMaterials;      ///< one number per triangle, -1 for none; empty when no face has one
};

/// Reads OBJ text on all cores. Comments, normals and groups are skipped, lines may have any length,
/// missing coordinates count as 0. A face that makes no sense fails the whole text and names its line.
/// A simplifier reads with `{.materials = true}` and writes with `writeObj`.
Result<ObjText> parseObj(std::string_view text, ObjKeep keep = {});
Result<ObjText> readObj(const std::filesystem::path& path, ObjKeep keep = {});

/// Reads the number at `position` and returns the place behind it; 0 when there is none.
/// The text must end in a character that no number has, for instance a line feed.
const char* obj_parse_float(const char* position, float& value);

enum class ObjNumbers {
    Thousandths,  ///< "%.3f": a grid of a millimetre
    SixDigits,    ///< "%g"
};

/// For the comment that begins our files.
constexpr std::string_view productAddress = "https://orvalis.example";

/// How `writeObj` writes, besides the faces.
struct ObjStyle {
    std::string head = {};  ///< the first lines
    ObjNumbers numbers = ObjNumbers::Thousandths;
    std::string separator = {};  ///< between vertices and faces
};

/// Writes a mesh in one step, with texture coordinates if it has one pair per vertex.
/// With materials, "mtllib" follows the head and "usemtl" stands wherever the material changes.
Result<void> writeObj(const std::filesystem::path& path, const SimpleObjMesh& mesh, const ObjStyle& style);
Result<void> writeObj(const std::filesystem::path& path, const ObjText& content, const ObjStyle& style);
