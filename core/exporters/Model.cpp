#include "core/exporters/Model.h"

#include "core/meshing/Weld.h"

Result<ObjText> readModel(const std::filesystem::path& obj, ObjKeep keep) {
    auto model = readObj(obj, keep);
    if (model && !keep.texcoords) {
        removeFlatFaces(model->mesh);
        if (keep.shapes) model->shapes = {{"", 0}};
    }
    if (model && !model->mesh.numFaces()) return Failure{"\"" + obj.string() + "\" has no faces"};
    return model;
}

Result<SimpleObjMesh> readTexturedModel(const std::filesystem::path& obj) {
    auto model = readModel(obj, {.texcoords = true, .shapes = true});
    if (!model) return model.failure();
    if (model->shapes.size() != 1)
        return Failure{"\"" + obj.string() + "\" holds " + std::to_string(model->shapes.size()) + " shapes, it should be 1"};
    if (!model->texturedEverywhere) return Failure{"\"" + obj.string() + "\" isn't textured everywhere"};
    return std::move(meshesOfShapes(*model)[0]);
}
