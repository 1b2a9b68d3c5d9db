#pragma once

#include "core/base/Result.h"
#include "core/geometry/SimpleObjMesh.h"

#include <filesystem>
#include <string>
#include <tiny_obj_loader.h>
#include <vector>

/// A model of any OBJ file with its material library, and the picture on it. All indices of faces are valid.
struct LoadedObj {
    tinyobj::attrib_t attributes;
    std::vector<tinyobj::shape_t> shapes;
    std::vector<tinyobj::material_t> materials;
    std::string mimeType;  ///< of the texture: "image/jpeg", "image/png" or empty
    std::string texture;   ///< the first material's diffuse texture as its file is; may be empty
};

/// Reads the model without its texture. Polygons become triangles when asked for.
Result<LoadedObj> loadObj(const std::filesystem::path& path, bool triangulate);

/// Numbers the corners of faces by their different indices, in order of first use.
class CornerNumbers {
public:
    explicit CornerNumbers(size_t vertices) : first_(vertices, none) {}
    /// The corner's number; when that equals the earlier `count()`, it is a new one.
    uint32_t operator()(const tinyobj::index_t& corner) {
        uint32_t* link = &first_[size_t(corner.vertex_index)];
        while (*link != none) {
            const Corner& other = corners_[*link];
            if (other.texcoord == corner.texcoord_index && other.normal == corner.normal_index) return *link;
            link = &corners_[*link].next;
        }
        const uint32_t number = *link = uint32_t(corners_.size());
        corners_.push_back({corner.texcoord_index, corner.normal_index, none});
        return number;
    }
    size_t count() const { return corners_.size(); }
    /// Starts again at 0. `used` are all corners given since.
    void restart(const std::vector<tinyobj::index_t>& used) {
        for (const auto& corner : used) first_[size_t(corner.vertex_index)] = none;
        corners_.clear();
    }

private:
    static constexpr uint32_t none = ~0u;
    struct Corner { int texcoord, normal; uint32_t next; };
    std::vector<uint32_t> first_;  ///< of the vertex's corners
    std::vector<Corner> corners_;
};

/// The one shape of a textured model as triangles, with a texture coordinate for every vertex.
/// Polygons are fanned from their first corner.
Result<SimpleObjMesh> loadTexturedMesh(const std::filesystem::path& path);
