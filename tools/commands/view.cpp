/*
 * Draws a scan, project or model file into a PNG without opening a window. view checks the options
 * first, and a project then takes a short way of its own. For the rest, load reads the geometry
 * with the camera poses, a node gets the look of the chosen mode, the camera is placed, and the
 * shared renderer draws one frame. Both ways write through the same function and fill the same
 * JSON object.
 */
#include "app/storage/Crop.h"
#include "app/storage/EditedModel.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "platform/scene/ModelFile.h"
#include "platform/scene/Nodes.h"
#include "platform/scene/OVSCNView.h"
#include "tools/Command.h"
#include "tools/ProjectArgument.h"
#include "tools/ScanArgument.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <nlohmann/json.hpp>

using namespace view3d;
namespace fs = std::filesystem;

namespace {

// Turns a failed result into a CommandError with its reason. The value is moved out, so a large
// mesh or texture isn't copied.
template <class T>
T orFail(Result<T> result) {
    if (!result) throw CommandError(result.reason());
    return std::move(result).value();
}

// load() fills this by position, the ModelFile base first and the cameras second, so new fields
// belong after these.
struct Model : ModelFile {
    std::vector<Eigen::Matrix4f> cameras;   ///< world-from-camera poses of the scan's frames
    Eigen::Matrix4f shownFromCaptured = Eigen::Matrix4f::Identity();
};

// A file is read as it is, with no cameras and an identity transform. Any other name is opened as
// a scan, whose mesh goes before its points.ply.
Model load(const std::string& name) {
    if (fs::is_regular_file(name)) {
        if (!isModelFile(name)) throw UsageError("Only scans, OBJ and PLY files can be shown, not \"" + name + "\"");
        return {orFail(readModel(name)), {}};
    }
    const auto scan = openModel(name);
    auto file = scan->meshURL();
    if (!file && fs::exists(scan->url / "points.ply")) file = scan->url / "points.ply";
    if (!file) throw CommandError("Could not find a model file in \"" + name + "\"");
    Model model{orFail(readModel(*file, scan->textureURL())), {}};
    if (!scan->scanInfo || !carriesCrop(*scan->scanInfo, shownModel(*scan)))   // else the photographs looked at what is gone
        for (const CameraFrame& frame : scan->loadCameraFrames()) model.cameras.push_back(frame.cameraPoseARFrame);
    model.shownFromCaptured = scan->shownFromCaptured();
    return model;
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
    const std::string mode = arguments.text("mode"), from = arguments.text("from", "best");
    // The diagnosis pictures add their names to the modes. The iterator may be used only if
    // diagnosed is true.
    const auto diagnosis = std::find_if(std::begin(texturePictures), std::end(texturePictures), [&](const TexturePicture& one) { return one.name == mode; });
    const bool diagnosed = diagnosis != std::end(texturePictures);
    if (!mode.empty() && mode != "textured" && mode != "untextured" && mode != "normals" && mode != "wireframe" && !diagnosed)
        throw UsageError("--mode is textured, untextured, normals, wireframe, charts, cameras or counts");
    if (from != "front" && from != "top" && from != "left" && from != "best") throw UsageError("--from is front, top, left or best");

    const auto write = [&](const Pixels8& picture) {
        if (auto written = writeWhereNamed(png, [&](const fs::path& path) { return writePng(path, picture); }); !written) throw CommandError(written.reason());
    };
    nlohmann::json told{{"picture", png}, {"width", width}, {"height", height}};
    std::error_code error;
    // A regular file is taken as a model even if its name would suit a project. The options are
    // asked for with has(), because from already holds its default "best" here.
    if (const std::string& name = arguments.words[0]; !fs::is_regular_file(name, error) && namesProject(name)) {
        if (arguments.has("mode") || arguments.has("from")) throw UsageError("A project is drawn as it was looked at last, without --mode and --from");
        write(pictureOfProject(openProject(name), width, height));
        if (wantsJson()) printJson(told);
        return;
    }

    const auto start = std::chrono::steady_clock::now();
    auto seconds = [&] { return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(); };
    Renderer::shared();   // starts while the file loads
    Model model = load(arguments.words[0]);
    if (diagnosed) {
        // Diagnosis pictures lie in a scan's folder. For a plain file the path stays empty,
        // doesn't exist, and leads to the error below.
        const fs::path file = fs::is_regular_file(arguments.words[0], error) ? fs::path() : openModel(arguments.words[0])->url / diagnosis->file;
        if (!model.texture || !fs::exists(file, error)) throw CommandError("There is no such picture; texture SCAN --diagnose draws it");
        // The picture takes the place of the texture on the same geometry, which is why a model
        // without a texture was refused above.
        model.texture = orFail(readTexture(file));
    }
    if (!model.notice.empty()) std::fprintf(stderr, "%s\n", model.notice.c_str());
    const bool colored = model.colored();
    // Only an explicit request fails; without a mode, a model without colors is drawn untextured.
    if (mode == "textured" && !colored) throw CommandError("\"" + arguments.words[0] + "\" has no texture and no colors");
    logFormat("[view] loaded in %.2f s", seconds());

    OVSCNView view;
    view.setSize({float(width), float(height)});
    auto node = std::make_shared<Node>("model");
    node->setGeometry(model.geometry);
    // Wireframe starts from the untextured look, and its lines are applied afterwards. With no
    // mode, a colored model comes out textured.
    const MeshVizMode shown = mode == "normals" ? MeshVizMode::normals : mode == "untextured" || mode == "wireframe" || !colored ? MeshVizMode::untextured : MeshVizMode::textured;
    if (diagnosed) applyVizMode(MeshVizMode::chartIndex, *node, *view.pointOfView, model.texture);
    else applyVizMode(shown, *node, *view.pointOfView, model.texture);
    if (mode == "wireframe") applyWireframe(shown, *node);
    view.scene->root->addChild(node);

    const Box& box = model.geometry->bounds();
    // The camera poses belong to the place of capture, so the node is moved back there for the
    // search and returned to identity afterwards. The camera found then follows through the same
    // transform; for a plain file that transform is the identity.
    if (from == "best") {
        // The view is found where the scan was captured, and carried along with an edited model.
        node->setTransform(model.shownFromCaptured.inverse());
        setBestCameraPose(view, *node, model.cameras);
        node->setTransform(Eigen::Matrix4f::Identity());
        const Eigen::Matrix4f pose = poseBesideModel(model.shownFromCaptured, view.pointOfView->transform());
        // The camera looks along its negative z axis, so the target is its position minus that
        // axis: from (0, 1, 2) with z (0, 0, 1) it is (0, 1, 1). Y is up.
        view.pointOfView->setTransform(lookAt(pose.col(3).head<3>(), (pose.col(3) - pose.col(2)).head<3>(), {0, 1, 0}, pose));
    } else {
        // These are directions of looking, not positions: top looks down along negative y, and
        // left, the remaining case, looks along positive x.
        const Eigen::Vector3f direction = from == "front" ? Eigen::Vector3f(0, 0, -1) : from == "top" ? Eigen::Vector3f(0, -1, 0) : Eigen::Vector3f(1, 0, 0);
        view.pointOfView->setTransform(showAll(box, direction, *view.pointOfView->camera(), float(width) / float(height)));
    }

    view.advance(0);
    Frame frame = view.frame(width, height, true);
    // The pointer to the first item holds only while ground() runs, because adding to the items
    // may move them.
    frame.items.push_back(ground(box, {&frame.items[0]}, {0.45f, 0.49f, 0.57f}));
    const Picture picture = orFail(Renderer::shared().draw(frame));
    write(picture.rgb());
    logFormat("[view] drawn with %s in %.0f ms", Renderer::shared().description().c_str(), picture.milliseconds);
    const size_t vertices = model.geometry->numVertices(), elements = model.geometry->numElements();
    const char* kind = model.cloud ? "points" : "faces";
    // The name of the count depends on the model, "points" for a cloud and "faces" for a mesh, so
    // a JSON reader finds just one of the two.
    told.update({{"vertices", vertices}, {kind, elements}, {"seconds", seconds()}});
    if (wantsJson()) return printJson(told);
    std::printf("%zu vertices, %zu %s, %.2f s\n", vertices, elements, kind, seconds());
}

}

// A const at namespace scope is private to its file unless declared extern first. This declaration
// lets the definition below be linked from elsewhere.
extern const Command viewCommand;
const Command viewCommand{
    "view", "SCAN|PROJECT|FILE", "Draws a scan, a project, an OBJ or a PLY file as a picture",
    {{"png", "FILE", "the picture to write"},
     {"size", "WxH", "its size in pixels, 1280x960 if not given"},
     {"mode", "MODE", "textured, untextured, normals or wireframe; after texture --diagnose charts, cameras or counts"},
     {"from", "SIDE", "front, top, left or best"}},
    view};
