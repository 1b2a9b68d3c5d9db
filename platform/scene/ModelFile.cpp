#include "platform/scene/ModelFile.h"

#include "core/base/FileName.h"
#include "core/geometry/ObjText.h"
#include "core/geometry/PlyFile.h"
#include "platform/scene/PointCloudGeometry.h"

#include <future>

namespace fs = std::filesystem;

namespace view3d {

namespace {
/// One picture dresses the whole model: that of most faces.
std::string mainPicture(const ObjText& content) {
    std::vector<size_t> faces(content.materials.size());
    for (int32_t material : content.faceMaterials) if (material >= 0) ++faces[size_t(material)];
    std::string picture;
    size_t most = 0;
    for (size_t i = 0; i < faces.size(); ++i)
        if (!content.materials[i].picture.empty() && faces[i] > most) picture = content.materials[i].picture, most = faces[i];
    return picture;
}

Result<ModelFile> readObjModel(const fs::path& file, const fs::path& given, int mostPixels) {
    std::future<Result<TexturePtr>> reading;   // beside the mesh, as it takes as long
    if (!given.empty()) reading = std::async(std::launch::async, [&] { return readTexture(given, mostPixels); });
    auto content = readObj(file, {.texcoords = true, .materials = given.empty()});
    if (!content) return content.failure();
    ModelFile model;
    const std::string named = mainPicture(*content);
    const bool textured = content->mesh.isTextured();
    model.geometry = meshGeometry(std::move(content->mesh));
    if (textured && !(given.empty() && named.empty())) {
        const auto picture = given.empty() ? fileBeside(file, named) : Result<fs::path>(given);
        auto texture = reading.valid() ? reading.get() : picture ? readTexture(*picture, mostPixels) : Result<TexturePtr>(picture.failure());
        if (texture) model.texture = *texture;
        else model.notice = "The texture can't be shown: " + texture.reason();
    }
    return model;
}

Result<ModelFile> readPlyModel(const fs::path& file) {
    auto content = readPly(file);
    if (!content) return content.failure();
    content->origin.setZero();   // what lies far off on earth is drawn around its own middle: the card has only floats
    ModelFile model;
    model.cloud = content->indices.empty();
    if (model.cloud) {
        content->normals = {};   // some files have senseless ones
        SimpleCloud cloud(std::move(*content));
        cloud.needNormals();
        model.geometry = cloudGeometry(cloud);
        return model;
    }
    SimpleObjMesh mesh{.positions = {}, .texcoords = {}, .indices = std::move(content->indices)};
    mesh.positions.reserve(content->points.size() * 3);
    for (const Eigen::Vector3f& point : content->points) mesh.positions.insert(mesh.positions.end(), point.begin(), point.end());
    std::vector<uint32_t> colors;
    for (const auto& color : content->colors) colors.push_back(packColor(color));
    model.geometry = meshGeometry(std::move(mesh), std::move(colors));
    return model;
}
}

bool isModelFile(const fs::path& file) { return extensionOf(file) == ".obj" || extensionOf(file) == ".ply"; }

Result<ModelFile> readModel(const fs::path& file, const fs::path& picture, int mostPixels) {
    auto model = extensionOf(file) == ".ply" ? readPlyModel(file) : readObjModel(file, picture, mostPixels);
    if (model && !model->geometry->numElements()) return Failure{"\"" + file.filename().string() + "\" holds no surface and no points"};
    return model;
}

}
