#include "bench/Benchmark.h"
#include "tests/support/NoisyRoom.h"
#include "platform/scene/Nodes.h"
#include "platform/scene/OVSCNView.h"

#include <cstdio>

using namespace view3d;

namespace {

void run() {
    std::printf("%s\n", Renderer::shared().description().c_str());
    for (size_t faces : {500'000, 2'000'000}) {
        const SimpleObjMesh mesh = noisyRoom(faces, 0.004f);
        GeometryPtr geometry;
        const double made = seconds([&] { geometry = meshGeometry(mesh); }, 3), searched = seconds([&] { geometry->prepareHits(); });

        OVSCNView view;
        auto model = std::make_shared<Node>("model");
        model->setGeometry(geometry);
        view.scene->root->addChild(model);
        view.setSize({1280, 960});
        double first = 0, moving = 1e9, resting = 1e9;
        for (int i = 0; i < 14; ++i) {
            const float angle = float(i) * 0.1f;
            const Box& box = geometry->bounds();
            view.pointOfView->setTransform(showAll(box, {std::sin(angle), -0.4f, std::cos(angle)}, *view.pointOfView->camera(), 4 / 3.f));
            const double time = seconds([&] { (void)Renderer::shared().draw(view.frame(1280, 960, i > 10)); });
            (i == 0 ? first : i > 10 ? resting : moving) = i == 0 ? time : std::min(i > 10 ? resting : moving, time);
        }
        const double hit = seconds([&] { for (int i = 0; i < 1000; ++i) view.hitTest({float(i), 500}); });
        std::printf("%7zu faces: normals %.0f ms, search tree %.0f ms, a hit test %.1f us\n", mesh.numFaces(), made * 1e3, searched * 1e3, hit * 1e3);
        std::printf("  1280x960: first picture %.0f ms, then %.1f ms while the camera moves, %.0f ms at rest\n", first * 1e3, moving * 1e3, resting * 1e3);
    }
}

}

extern const Benchmark sceneDrawing;
const Benchmark sceneDrawing{"scene", "the 3D view: pictures a second, hit tests", run};
