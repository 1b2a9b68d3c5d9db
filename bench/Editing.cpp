/*
 * Times the work on a large textured mesh, on screen and in memory. It first redraws one mesh of
 * 300,000 faces with three crop shaders, then writes a scan folder holding a million faces and an
 * 8192 x 8192 texture, opens it and times crops, the search for the floor and saving. The crops go
 * into separate models, so each of them, and the final save, starts from the model as it was
 * opened.
 */
#include "app/storage/EditedModel.h"

#include "bench/Benchmark.h"
#include "core/base/OutputFile.h"
#include "core/geometry/FloorPlane.h"
#include "platform/scene/OVSCNView.h"
#include "platform/scene/Shapes.h"
#include "tests/support/NoisyRoom.h"

#include <Eigen/Geometry>

#include <cstdio>

namespace {
/// What each step of the wheel costs: another picture of the same geometry.
void drawWhileCropping() {
    OVSCNView view;
    view.setSize({1180, 820});
    auto node = std::make_shared<view3d::Node>("model");
    node->setGeometry(view3d::meshGeometry(noisyRoom(300'000, 0.004f)));
    view.scene->root->addChild(node);
    view.pointOfView->setTransform(view3d::showAll(node->worldBounds(), {-3, -3, -4}, *view.pointOfView->camera(), 1180.f / 820));
    for (const auto& [name, shader] : {std::pair{"plane", view3d::Shader::PlaneCrop}, {"sphere", view3d::Shader::SphereCrop}, {"box", view3d::Shader::BoxCrop}}) {
        // Only the material changes between the three rounds, while node and geometry stay the
        // same, so a difference in speed comes from the shader.
        node->changeMaterial([&](view3d::Material& m) { m.shader = shader, m.lit = false, m.parameters = {0.5f, 1, 0, 1}; });
        // One picture is drawn before the clock starts, so that whatever the first draw with a new
        // shader has to prepare isn't counted.
        view.advance(0);
        (void)view3d::Renderer::shared().draw(view.frame(1180, 820, false));
        const double time = seconds([&] { (void)view3d::Renderer::shared().draw(view.frame(1180, 820, false)); }, 10);
        std::printf("wheel, %-8s 300,000 faces %5.0f pictures a second\n", name, 1 / time);
    }
}

void run() {
    drawWhileCropping();
    TemporaryFolder folder;
    SimpleMesh room;
    room.mesh = noisyRoom(1'000'000, 0.004f);
    // Two coordinates per vertex, all 0.5: every corner points at the middle of the texture.
    room.mesh.texcoords.assign(2 * room.numVertices(), 0.5f);
    // The steps run from left to right and the first failure ends the benchmark without a table.
    // saveObj() reports success as 0, unlike the other two.
    if (!writeFile(folder.path() / "export.obj", "v 0 0 0\n") || room.saveObj(folder.path() / "textured_output.obj") != 0 ||
        !writeJpeg(folder.path() / "textured_output.jpg", Pixels8(8192, 8192, 3, 128))) return;
    std::printf("%zu faces, texture of 8192 x 8192\n", room.numFaces());
    const auto scan = Scan::init(folder.path());
    auto tell = [](const char* what, double time) { std::printf("%-28s %7.3f s\n", what, time); };

    std::optional<EditedModel> model;
    view3d::MeshModel shown;
    tell("open", seconds([&] { model = *EditedModel::open(*scan), shown = view3d::toScnGeometry(model->mesh); }));
    const OrientedBoundingBox box = model->cropBox(*scan);
    auto crop = [&](const char* what, const std::function<void(SimpleMesh&)>& cut) {
        EditedModel cropped;
        tell(what, seconds([&] { cropped = model->cropped(cut); }, 3));
        tell("  and its new shape", seconds([&] { view3d::toScnGeometry(cropped.mesh, &shown); }, 3));
    };
    crop("crop by plane", [](SimpleMesh& mesh) { mesh.deleteVertsBelowAxisPlane(0.5f, 1, false); });
    crop("crop by sphere", [](SimpleMesh& mesh) { mesh.deleteVertsInSphere({0, 0, 0}, 1, true); });
    // The box is turned about its own centre by 0.4 radians, about 23 degrees, so it stays in
    // place but its faces cut the mesh at an angle.
    OrientedBoundingBox turned = box;
    turned.rotate(turned.center(), Eigen::Vector3f::UnitY(), 0.4f);
    crop("crop by box", [&](SimpleMesh& mesh) { mesh.deleteVertsForOBB(turned.points, false); });
    tell("first box", seconds([&] { model->cropBox(*scan); }));
    tell("floor", seconds([&] { findFloor(model->mesh->mesh); }, 3));
    tell("save", seconds([&] { if (!model->save(*scan)) std::printf("not saved\n"); }));
}
}

extern const Benchmark editing{"editing", "opening, cropping and saving a textured model", run};
