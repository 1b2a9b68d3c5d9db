#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"
#include "core/geometry/SimpleObjMesh.h"

#include <array>
#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

/// What a reader of OBJ text keeps besides positions and faces.
struct ObjKeep {
    bool texcoords = false;  ///< one pair per vertex; vertices along the texture's seams are doubled
    bool materials = false;
    bool shapes = false;
    bool origin = false;     ///< survives world coordinates: positions count from `ObjText::origin`
};

struct ObjMaterial {
    std::string name;
    std::string picture;  ///< "map_Kd" as its library says; `fileBeside` finds it
    bool operator==(const ObjMaterial&) const = default;
};

/// Faces that belong together, up to the next shape's first.
struct ObjShape {
    std::string name;
    size_t firstFace;
    bool operator==(const ObjShape&) const = default;
};

/// The content of an OBJ file.
struct ObjText {
    std::array<double, 3> origin{};       ///< to be added to every position; whole thousands
    SimpleObjMesh mesh;                   ///< polygons as fans of triangles; all indices are valid, all numbers finite
    bool texturedEverywhere = false;      ///< else the corners without texture lie at 0, 0
    std::string materialLibrary;          ///< named by "mtllib"
    std::vector<ObjMaterial> materials;   ///< in order of first use, then what else the library holds
    std::vector<int32_t> faceMaterials;   ///< one number per triangle, -1 for none; empty when no face has one
    std::vector<ObjShape> shapes;         ///< each with faces
    struct {
        bool colours = false, texcoords = false, materials = false;
    } leftOut;                            ///< what the text has but the reader didn't keep; it never keeps the vertices' colours
};

/// Reads OBJ text on all cores. Comments and normals are skipped, lines may have any length,
/// missing coordinates count as 0. A face or a number that makes no sense fails the whole text and names its line.
/// A simplifier reads with `{.materials = true}` and writes with `writeObj`.
Result<ObjText> parseObj(std::string_view text, ObjKeep keep = {});
/// With materials, their library is read too. One that is missing costs only the pictures.
Result<ObjText> readObj(const std::filesystem::path& path, ObjKeep keep = {});

/// The file that a model names. Never one outside of the model's folder, not even through a link.
Result<std::filesystem::path> fileBeside(const std::filesystem::path& model, const std::string& name);

/// Each shape with just its own vertices, in order of their first use.
std::vector<SimpleObjMesh> meshesOfShapes(const ObjText& content);

/// Reads the number at `position` and returns the place behind it; 0 when there is none, NaN for "nan" and "inf".
/// The text must end in a character that no number has, for instance a line feed.
const char* obj_parse_float(const char* position, float& value);

/// For the comment that begins our files.
constexpr std::string_view productAddress = "https://orvalis.example";

/// Decimals for the positions in every text format: steps of some millionths of the model's longest side.
/// Vertices that no face uses don't count, unless there are no faces.
int positionDecimals(const SimpleObjMesh& mesh);

/// How `writeObj` writes.
struct ObjStyle {
    std::string head = {};  ///< the first lines
    std::string separator = {};  ///< between vertices and faces
};

/// Writes a mesh in one step, with texture coordinates if it has one pair per vertex.
/// With materials, "mtllib" follows the head and "usemtl" stands wherever the material changes.
Result<void> writeObj(const std::filesystem::path& path, const SimpleObjMesh& mesh, const ObjStyle& style);
/// A job that was cancelled meanwhile leaves the earlier file.
Result<void> writeObj(const std::filesystem::path& path, const ObjText& content, const ObjStyle& style, const Job& job = {});
