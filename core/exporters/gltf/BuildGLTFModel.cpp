#include "core/exporters/gltf/GLTFModel.h"

#include "core/exporters/LoadedObj.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <tiny_gltf.h>

namespace {
struct Vertex {
    float x, y, z, u, v;
};
static_assert(sizeof(Vertex) == 20);

struct Geometry {
    std::vector<uint32_t> indices;
    std::vector<Vertex> vertices;
};

int lastOf(const auto& list) { return int(list.size()) - 1; }

Geometry geometryOf(const LoadedObj& model, const tinyobj::mesh_t& mesh, CornerNumbers& numbers) {
    if (mesh.indices.size() % 3) throw std::invalid_argument("unsupported face type");
    const auto& [positions, texcoords] = std::tie(model.attributes.vertices, model.attributes.texcoords);
    Geometry geometry;
    geometry.indices.reserve(mesh.indices.size());
    for (tinyobj::index_t corner : mesh.indices) {
        corner.normal_index = -1;  // normals aren't carried
        const uint32_t number = numbers(corner);
        geometry.indices.push_back(number);
        if (number < geometry.vertices.size()) continue;
        const float* position = &positions[3 * size_t(corner.vertex_index)];
        Vertex vertex{position[0], position[1], position[2], 0, 0};
        if (corner.texcoord_index >= 0) {
            vertex.u = texcoords[2 * size_t(corner.texcoord_index)];
            vertex.v = 1 - texcoords[2 * size_t(corner.texcoord_index) + 1];
        }
        geometry.vertices.push_back(vertex);
    }
    numbers.restart(mesh.indices);
    return geometry;
}

struct Views { int indices, vertices; };

Views AddGeometryBuffer(InternalModel& document, const Geometry& geometry) {
    const size_t indexBytes = 4 * geometry.indices.size(), vertexBytes = sizeof(Vertex) * geometry.vertices.size();
    tinygltf::Buffer buffer;
    buffer.name = "geometry";
    buffer.data.resize(indexBytes + vertexBytes);
    if (indexBytes) std::memcpy(buffer.data.data(), geometry.indices.data(), indexBytes);
    if (vertexBytes) std::memcpy(buffer.data.data() + indexBytes, geometry.vertices.data(), vertexBytes);
    document.buffers.push_back(std::move(buffer));

    tinygltf::BufferView indices, vertices;
    indices.name = "indices";
    vertices.name = "vertices";
    indices.buffer = vertices.buffer = lastOf(document.buffers);
    indices.byteLength = vertices.byteOffset = indexBytes;
    vertices.byteLength = vertexBytes;
    vertices.byteStride = sizeof(Vertex);
    document.bufferViews.push_back(std::move(indices));
    document.bufferViews.push_back(std::move(vertices));
    return {lastOf(document.bufferViews) - 1, lastOf(document.bufferViews)};
}

int addAccessor(InternalModel& document, const char* name, int view, size_t offset, int componentType, int type, size_t count) {
    tinygltf::Accessor accessor;
    accessor.name = name;
    accessor.bufferView = view;
    accessor.byteOffset = offset;
    accessor.componentType = componentType;
    accessor.type = type;
    accessor.count = count;
    document.accessors.push_back(std::move(accessor));
    return lastOf(document.accessors);
}

int AddPositionAccessor(InternalModel& document, int view, const std::vector<Vertex>& vertices) {
    const int accessor = addAccessor(document, "position", view, 0, TINYGLTF_COMPONENT_TYPE_FLOAT, TINYGLTF_TYPE_VEC3, vertices.size());
    Vertex low = vertices.empty() ? Vertex{} : vertices[0], high = low;
    for (const Vertex& vertex : vertices)
        for (auto axis : {&Vertex::x, &Vertex::y, &Vertex::z})
            low.*axis = std::min(low.*axis, vertex.*axis), high.*axis = std::max(high.*axis, vertex.*axis);
    document.accessors.back().minValues = {low.x, low.y, low.z};
    document.accessors.back().maxValues = {high.x, high.y, high.z};
    return accessor;
}

void addMaterial(InternalModel& document, const LoadedObj& model) {
    tinygltf::Material material;
    material.name = model.materials[0].name;
    if (!model.materials[0].diffuse_texname.empty()) {
        tinygltf::Buffer buffer;
        buffer.name = "diffuse_texture";
        buffer.data.assign(model.texture.begin(), model.texture.end());
        document.buffers.push_back(std::move(buffer));

        tinygltf::BufferView view;
        view.buffer = lastOf(document.buffers);
        view.byteLength = model.texture.size();
        document.bufferViews.push_back(std::move(view));

        tinygltf::Image image;
        image.mimeType = model.mimeType;
        image.bufferView = lastOf(document.bufferViews);
        document.images.push_back(std::move(image));
        document.samplers.emplace_back();

        tinygltf::Texture texture;
        texture.sampler = texture.source = 0;
        document.textures.push_back(std::move(texture));
        material.pbrMetallicRoughness.baseColorTexture.index = 0;
    }
    document.materials.push_back(std::move(material));
}
}

std::unique_ptr<InternalModel> BuildGLTFModel(const LoadedObj& model) {
    auto document = std::make_unique<InternalModel>();
    const bool textured = !model.attributes.texcoords.empty(), hasMaterial = model.materials.size() == 1;
    CornerNumbers numbers(model.attributes.vertices.size() / 3);
    tinygltf::Scene scene;
    for (const auto& shape : model.shapes) {
        const Geometry geometry = geometryOf(model, shape.mesh, numbers);
        const Views views = AddGeometryBuffer(*document, geometry);
        tinygltf::Primitive primitive;
        primitive.mode = TINYGLTF_MODE_TRIANGLES;
        primitive.indices = addAccessor(*document, "index", views.indices, 0, TINYGLTF_COMPONENT_TYPE_UNSIGNED_INT,
                                        TINYGLTF_TYPE_SCALAR, geometry.indices.size());
        primitive.attributes["POSITION"] = AddPositionAccessor(*document, views.vertices, geometry.vertices);
        if (textured) {
            primitive.attributes["TEXCOORD_0"] = addAccessor(*document, "texture_cooridinate", views.vertices, 12,
                                                             TINYGLTF_COMPONENT_TYPE_FLOAT, TINYGLTF_TYPE_VEC2, geometry.vertices.size());
            if (hasMaterial) primitive.material = 0;
        }
        tinygltf::Mesh mesh;
        mesh.name = shape.name;
        mesh.primitives.push_back(std::move(primitive));
        document->meshes.push_back(std::move(mesh));
        tinygltf::Node node;
        node.name = shape.name;
        node.mesh = lastOf(document->meshes);
        document->nodes.push_back(std::move(node));
        scene.nodes.push_back(lastOf(document->nodes));
    }
    document->asset.version = "2.0";
    document->defaultScene = 0;
    document->scenes.push_back(std::move(scene));
    if (hasMaterial) addMaterial(*document, model);
    return document;
}
