#include "core/base/Log.h"
#include "core/geometry/ObjText.h"
#include "platform/scene/Camera.h"
#include "platform/scene/PlyModel.h"
#include "platform/scene/Shapes.h"
#include "tools/Command.h"

#include <Eigen/LU>
#include <chrono>
#include <cstdio>

using namespace view3d;
namespace fs = std::filesystem;

namespace {

struct Model {
    GeometryPtr geometry;
    TexturePtr texture;
};

template <class T>
T orFail(Result<T> result) {
    if (!result) throw CommandError(result.reason());
    return std::move(result).value();
}

Model load(const fs::path& file) {
    Model model;
    if (file.extension() == ".ply") {
        model.geometry = orFail(readPlyModel(file));
        return model;
    }
    if (file.extension() != ".obj") throw UsageError("Only scans, OBJ and PLY files can be shown, not \"" + file.string() + "\"");
    const fs::path image = fs::path(file).replace_extension(".jpg");
    const bool textured = fs::exists(image);
    auto text = readObj(file, {.texcoords = textured});
    if (!text) throw CommandError(text.reason());
    if (textured && text->mesh.numVertices() && text->mesh.isTextured()) model.texture = orFail(readTexture(image));
    model.geometry = meshGeometry(text->mesh);
    return model;
}

/// The best model in a scan folder.
fs::path modelFile(const fs::path& path) {
    if (!fs::exists(path)) throw CommandError("There is no \"" + path.string() + "\"");
    if (!fs::is_directory(path)) return path;
    if (fs::exists(path / "textured_output.obj") && fs::exists(path / "textured_output.jpg")) return path / "textured_output.obj";
    for (const char* name : {"export_refined.obj", "export.obj", "points.ply"})
        if (fs::exists(path / name)) return path / name;
    throw CommandError("Could not find a model file in \"" + path.string() + "\"");
}

void view(const Arguments& arguments) {
    if (arguments.words.size() != 1) throw UsageError("Name one scan or file to show");
    const std::string png = arguments.text("png");
    if (png.empty()) throw UsageError("Name the picture: --png FILE");
    int width = 1280, height = 960, read = 0;
    if (const std::string size = arguments.text("size"); !size.empty())
        if (std::sscanf(size.c_str(), "%dx%d%n", &width, &height, &read) != 2 || read != int(size.size()) ||
            width < 16 || height < 16 || width > 8192 || height > 8192)
            throw UsageError("--size is WIDTHxHEIGHT, 16 to 8192 each");

    const auto start = std::chrono::steady_clock::now();
    auto seconds = [&] { return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(); };
    const Model model = load(modelFile(arguments.words[0]));
    if (!model.geometry->numElements()) throw CommandError("\"" + arguments.words[0] + "\" has no surface and no points");
    logFormat("[view] loaded in %.2f s", seconds());

    DrawItem item;
    item.geometry = model.geometry;
    const bool colored = model.texture || !model.geometry->data().colors.empty();
    const std::string mode = arguments.text("mode", colored ? "textured" : "untextured");
    if (mode == "textured") {
        if (!colored) throw CommandError("\"" + arguments.words[0] + "\" has no texture and no colours");
        item.material.texture = model.texture;
        item.material.lit = !model.texture;   // a texture was lit when it was captured
    } else if (mode == "normals") {
        item.material.shader = Shader::Normals;
    } else if (mode == "wireframe") {
        item.material.lines = true, item.material.vertexColors = false;
        item.material.color = {0, 0.478f, 1};
    } else if (mode == "untextured") {
        item.material.vertexColors = false;
    } else {
        throw UsageError("--mode is textured, untextured, normals or wireframe");
    }

    Camera camera;
    const Box& box = model.geometry->bounds();
    const std::string from = arguments.text("from", "best");
    Eigen::Vector3f direction;
    if (from == "best") direction = {-0.5f, -0.45f, -1};
    else if (from == "front") direction = {0, 0, -1};
    else if (from == "top") direction = {0, -1, 0};
    else if (from == "left") direction = {1, 0, 0};
    else throw UsageError("--from is front, top, left or best");

    Frame frame;
    frame.width = width, frame.height = height;
    frame.viewFromWorld = showAll(box, direction, camera, float(width) / float(height)).inverse();
    frame.clipFromView = camera.clipFromView(float(width) / float(height));
    frame.items.push_back(ground(box, {&item}, {0.45f, 0.49f, 0.57f}));
    frame.items.push_back(item);
    const Picture picture = orFail(Renderer::shared().draw(frame));
    if (auto written = writePng(png, picture.rgb()); !written) throw CommandError(written.reason());
    logFormat("[view] drawn with %s in %.0f ms", Renderer::shared().description().c_str(), picture.milliseconds);
    std::printf("%zu vertices, %zu %s, %.2f s\n", model.geometry->numVertices(), model.geometry->numElements(),
                model.geometry->data().primitive == Primitive::Points ? "points" : "faces", seconds());
}

}

extern const Command viewCommand;
const Command viewCommand{
    "view", "SCAN|FILE", "Draws a scan, an OBJ or a PLY file as a picture",
    {{"png", "FILE", "the picture to write"},
     {"size", "WxH", "its size in pixels, 1280x960 if not given"},
     {"mode", "MODE", "textured, untextured, normals or wireframe"},
     {"from", "SIDE", "front, top, left or best"}},
    view};
