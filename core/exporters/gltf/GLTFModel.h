#pragma once

#include "core/base/Result.h"

#include <filesystem>
#include <memory>
#include <string>

struct ObjText;
namespace tinygltf { class Model; }
using InternalModel = tinygltf::Model;

/// The picture on a model.
struct GLTFTexture {
    std::string mimeType;  ///< "image/jpeg" or "image/png"
    std::string bytes;     ///< as its file is
};

/// A glTF document with all shapes of an OBJ model and one material, which shows the texture if there is one.
std::unique_ptr<InternalModel> BuildGLTFModel(const ObjText& model, const GLTFTexture& texture);

/// A textured OBJ model as glTF 2.0, to be saved as one file of either form.
class GLTFModel {
public:
    /// Reads the model and, if it shall be `textured`, the material library beside it with the picture of its only material.
    static Result<GLTFModel> initWithURL(const std::filesystem::path& obj, bool textured = true);
    GLTFModel(GLTFModel&&) noexcept;
    ~GLTFModel();

    /// Writes text when the extension is "gltf" in any case, else a GLB.
    Result<void> save(const std::filesystem::path& path) const;

private:
    explicit GLTFModel(std::unique_ptr<InternalModel> model);
    std::unique_ptr<InternalModel> model_;
};
