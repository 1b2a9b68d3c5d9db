#include "core/exporters/LoadedObj.h"

#include "core/base/Log.h"

#include <numeric>

namespace {
bool allIndicesValid(const LoadedObj& model) {
    const auto& [vertices, weights, normals, texcoords, ws, colors, skin] = model.attributes;
    auto in = [](int index, size_t count) { return index >= 0 && size_t(index) < count; };
    for (const auto& shape : model.shapes)
        for (const auto& corner : shape.mesh.indices)
            if (!in(corner.vertex_index, vertices.size() / 3) ||
                (corner.texcoord_index != -1 && !in(corner.texcoord_index, texcoords.size() / 2)) ||
                (corner.normal_index != -1 && !in(corner.normal_index, normals.size() / 3)))
                return false;
    return true;
}
}

Result<LoadedObj> loadObj(const std::filesystem::path& path, bool triangulate) {
    LoadedObj model;
    std::string warning, error;
    const std::string folder = path.parent_path();
    const bool read = tinyobj::LoadObj(&model.attributes, &model.shapes, &model.materials, &warning, &error, path.c_str(),
                                       folder.c_str(), triangulate, false);
    for (std::string* said : {&warning, &error}) said->erase(said->find_last_not_of("\r\n") + 1);
    if (!warning.empty()) logLine("WARNING: " + warning);
    if (!read) return Failure{"Can't read \"" + path.string() + "\"" + (error.empty() ? "" : ": " + error)};
    if (!allIndicesValid(model)) return Failure{"\"" + path.string() + "\" is damaged: a face names a corner that isn't there"};
    return model;
}

Result<SimpleObjMesh> loadTexturedMesh(const std::filesystem::path& path) {
    auto model = loadObj(path, false);
    if (!model) return model.failure();
    if (model->shapes.size() != 1)
        return Failure{"\"" + path.string() + "\" holds " + std::to_string(model->shapes.size()) + " shapes, it should be 1"};
    const auto& [attributes, shapes, materials, mimeType, texture] = *model;
    const auto& corners = shapes[0].mesh.indices;
    const auto& sizes = shapes[0].mesh.num_face_vertices;
    if (std::accumulate(sizes.begin(), sizes.end(), size_t(0)) != corners.size())
        return Failure{"\"" + path.string() + "\" holds a face of more than 255 corners"};

    SimpleObjMesh mesh;
    mesh.indices.reserve(corners.size());
    CornerNumbers numbers(attributes.vertices.size() / 3);
    size_t begin = 0;
    for (const size_t size : sizes) {
        uint32_t face[255];
        for (size_t i = 0; size >= 3 && i < size; ++i) {
            const auto& corner = corners[begin + i];
            const size_t known = numbers.count();
            face[i] = numbers(corner);
            if (face[i] < known) continue;
            if (corner.texcoord_index < 0) return Failure{"\"" + path.string() + "\" isn't textured everywhere"};
            const auto* position = &attributes.vertices[3 * size_t(corner.vertex_index)];
            const auto* texcoord = &attributes.texcoords[2 * size_t(corner.texcoord_index)];
            mesh.positions.insert(mesh.positions.end(), position, position + 3);
            mesh.texcoords.insert(mesh.texcoords.end(), texcoord, texcoord + 2);
        }
        for (size_t i = 2; i < size; ++i) mesh.indices.insert(mesh.indices.end(), {face[0], face[i - 1], face[i]});
        begin += size;
    }
    return mesh;
}
