#pragma once

#include "core/base/Result.h"

#include <filesystem>
#include <memory>

struct LoadedObj;
namespace tinygltf { class Model; }
using InternalModel = tinygltf::Model;

/// A glTF document with all shapes of an OBJ model, and its texture when it has one material.
/// Throws std::invalid_argument for faces that are no triangles.
std::unique_ptr<InternalModel> BuildGLTFModel(const LoadedObj& model);

/// A textured OBJ model as glTF 2.0, to be saved as one file of either form.
class GLTFModel {
public:
    /// Reads the model, the material library beside it, and the first material's picture.
    static Result<GLTFModel> initWithURL(const std::filesystem::path& obj);
    GLTFModel(GLTFModel&&) noexcept;
    ~GLTFModel();

    /// Writes text when the extension is "gltf" in any case, else a GLB.
    Result<void> save(const std::filesystem::path& path) const;

private:
    explicit GLTFModel(std::unique_ptr<InternalModel> model);
    std::unique_ptr<InternalModel> model_;
};
