#include "core/exporters/gltf/GLTFModel.h"

#include "core/geometry/ObjText.h"

#include <algorithm>
#include <cstring>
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

Geometry geometryOf(const SimpleObjMesh& mesh) {
    Geometry geometry{mesh.indices, std::vector<Vertex>(mesh.numVertices())};
    for (size_t i = 0; i < geometry.vertices.size(); ++i) {
        const float* position = &mesh.positions[3 * i];
        geometry.vertices[i] = {position[0], position[1], position[2], 0, 0};
        if (mesh.texcoords.empty()) continue;
        geometry.vertices[i].u = mesh.texcoords[2 * i];
        geometry.vertices[i].v = 1 - mesh.texcoords[2 * i + 1];   // glTF counts from the top
    }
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

void addTexture(InternalModel& document, const GLTFTexture& texture) {
    tinygltf::Buffer buffer;
    buffer.name = "diffuse_texture";
    buffer.data.assign(texture.bytes.begin(), texture.bytes.end());
    document.buffers.push_back(std::move(buffer));

    tinygltf::BufferView view;
    view.buffer = lastOf(document.buffers);
    view.byteLength = texture.bytes.size();
    document.bufferViews.push_back(std::move(view));

    tinygltf::Image image;
    image.mimeType = texture.mimeType;
    image.bufferView = lastOf(document.bufferViews);
    document.images.push_back(std::move(image));
    document.samplers.emplace_back();

    document.textures.emplace_back();
    document.textures.back().sampler = document.textures.back().source = 0;
}

/// Viewers take a mesh without a material, and one that names no factor, for metal.
void addMaterial(InternalModel& document, const ObjText& model, bool textured) {
    tinygltf::Material material;
    if (model.materials.size() == 1) material.name = model.materials[0].name;
    material.pbrMetallicRoughness.metallicFactor = 0;
    if (textured) {   // the photographs hold the light already
        material.pbrMetallicRoughness.baseColorTexture.index = 0;
        material.extensions["KHR_materials_unlit"] = tinygltf::Value(tinygltf::Value::Object());
        document.extensionsUsed.push_back("KHR_materials_unlit");
    }
    document.materials.push_back(std::move(material));
}
}

std::unique_ptr<InternalModel> BuildGLTFModel(const ObjText& model, const GLTFTexture& texture) {
    auto document = std::make_unique<InternalModel>();
    tinygltf::Scene scene;
    const std::vector<SimpleObjMesh> meshes = meshesOfShapes(model);
    for (size_t i = 0; i < meshes.size(); ++i) {
        const Geometry geometry = geometryOf(meshes[i]);
        const Views views = AddGeometryBuffer(*document, geometry);
        tinygltf::Primitive primitive;
        primitive.mode = TINYGLTF_MODE_TRIANGLES;
        primitive.material = 0;
        primitive.indices = addAccessor(*document, "index", views.indices, 0, TINYGLTF_COMPONENT_TYPE_UNSIGNED_INT,
                                        TINYGLTF_TYPE_SCALAR, geometry.indices.size());
        primitive.attributes["POSITION"] = AddPositionAccessor(*document, views.vertices, geometry.vertices);
        if (!model.mesh.texcoords.empty())
            primitive.attributes["TEXCOORD_0"] = addAccessor(*document, "texture_cooridinate", views.vertices, 12,
                                                             TINYGLTF_COMPONENT_TYPE_FLOAT, TINYGLTF_TYPE_VEC2, geometry.vertices.size());
        tinygltf::Mesh mesh;
        mesh.name = model.shapes[i].name;
        mesh.primitives.push_back(std::move(primitive));
        document->meshes.push_back(std::move(mesh));
        tinygltf::Node node;
        node.name = model.shapes[i].name;
        node.mesh = lastOf(document->meshes);
        document->nodes.push_back(std::move(node));
        scene.nodes.push_back(lastOf(document->nodes));
    }
    document->asset.version = "2.0";
    document->defaultScene = 0;
    document->scenes.push_back(std::move(scene));
    if (!texture.bytes.empty()) addTexture(*document, texture);
    addMaterial(*document, model, !texture.bytes.empty());
    return document;
}
