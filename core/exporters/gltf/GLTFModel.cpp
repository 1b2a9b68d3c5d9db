#include "core/exporters/gltf/GLTFModel.h"

#include "core/base/FileName.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/exporters/Model.h"

#include <ostream>
#include <streambuf>
#include <tiny_gltf.h>

namespace fs = std::filesystem;

namespace {
Result<GLTFTexture> loadTexture(const fs::path& obj, const std::string& name) {
    logLine("DEBUG: loading material diffuse texture");
    GLTFTexture texture;
    const std::string extension = extensionOf(name);
    if (extension == ".jpg" || extension == ".jpeg") texture.mimeType = "image/jpeg";
    else if (extension == ".png") texture.mimeType = "image/png";
    else return Failure{"The texture \"" + name + "\" is neither JPEG nor PNG"};
    auto file = fileBeside(obj, name);
    if (!file) return file.failure();
    auto bytes = readFile(*file);
    if (!bytes) return bytes.failure();
    if (bytes->empty()) return Failure{"The texture \"" + file->string() + "\" is empty"};
    texture.bytes = std::move(*bytes);
    return texture;
}

/// Material libraries of other programs often hold more than their model shows.
void keepUsedMaterials(ObjText& model) {
    std::vector<int32_t> places(model.materials.size(), -1);
    std::vector<ObjMaterial> used;
    for (int32_t& material : model.faceMaterials) {
        if (material < 0) continue;
        int32_t& place = places[size_t(material)];
        if (place < 0) place = int32_t(used.size()), used.push_back(model.materials[size_t(material)]);
        material = place;
    }
    if (!used.empty()) model.materials = std::move(used);
}

/// Lets the library write to an OutputFile.
class FileBuffer : public std::streambuf {
public:
    explicit FileBuffer(OutputFile& file) : file_(file) {}

private:
    std::streamsize xsputn(const char* bytes, std::streamsize size) override { return file_.write(bytes, size_t(size)) ? size : 0; }
    int overflow(int byte) override {
        const char c = char(byte);
        return file_.write(&c, 1) ? byte : EOF;
    }
    OutputFile& file_;
};

/// The document with a single buffer. Only the first one of a GLB stays binary: the others would go
/// into its text, where a texture is a third larger.
InternalModel withOneBuffer(const InternalModel& model) {
    InternalModel single = model;
    tinygltf::Buffer all;
    std::vector<size_t> starts;
    for (tinygltf::Buffer& buffer : single.buffers) {
        starts.push_back(all.data.size());
        all.data.insert(all.data.end(), buffer.data.begin(), buffer.data.end());
        all.data.resize((all.data.size() + 3) / 4 * 4);
        buffer = {};
    }
    for (tinygltf::BufferView& view : single.bufferViews) {
        view.byteOffset += starts[size_t(view.buffer)];
        view.buffer = 0;
    }
    single.buffers = {std::move(all)};
    return single;
}
}

GLTFModel::GLTFModel(std::unique_ptr<InternalModel> model) : model_(std::move(model)) {}
GLTFModel::GLTFModel(GLTFModel&&) noexcept = default;
GLTFModel::~GLTFModel() = default;

Result<GLTFModel> GLTFModel::initWithURL(const fs::path& obj, bool textured) try {
    auto model = readModel(obj, {.texcoords = textured, .materials = textured, .shapes = true});
    if (!model) return model.failure();
    keepUsedMaterials(*model);
    GLTFTexture texture;
    if (model->materials.size() == 1 && !model->materials[0].picture.empty()) {
        auto loaded = loadTexture(obj, model->materials[0].picture);
        if (!loaded) return loaded.failure();
        texture = std::move(*loaded);
    }
    return GLTFModel(BuildGLTFModel(*model, texture));
} catch (const std::exception& error) {
    return Failure{"\"" + obj.string() + "\" can't become glTF: " + error.what()};
}

Result<void> GLTFModel::save(const fs::path& path) const try {
    const bool binary = extensionOf(path) != ".gltf";
    size_t size = 0;
    for (const tinygltf::Buffer& buffer : model_->buffers) size += buffer.data.size();
    if (size > 0xF0000000) return Failure{"The model is too large for glTF, which holds 4 GiB"};
    OutputFile file(path);
    FileBuffer buffer(file);
    std::ostream stream(&buffer);
    tinygltf::TinyGLTF writer;
    const bool written = binary ? writer.WriteGltfSceneToStream(&static_cast<const InternalModel&>(withOneBuffer(*model_)), stream, false, true)
                                : writer.WriteGltfSceneToStream(model_.get(), stream, false, false);
    if (!written && file.ok()) return Failure{"Can't write \"" + path.string() + "\""};
    return file.commit();
} catch (const std::exception& error) {
    return Failure{"Can't write \"" + path.string() + "\": " + error.what()};
}
