/*
 * Measures the 3D view without a window, first loading a large model from a file, then drawing and
 * hit testing models made in memory. Loading is judged by peak memory and by what remains
 * allocated, so the source mesh is released before the baseline is taken. Drawing separates the
 * first picture, pictures with a moving camera and pictures at rest.
 */
#include "bench/Benchmark.h"
#include "core/base/OutputFile.h"
#include "tests/support/NoisyRoom.h"
#include "platform/scene/ModelFile.h"
#include "platform/scene/Nodes.h"
#include "platform/scene/OVSCNView.h"

#include <cstdio>
#include <malloc.h>

using namespace view3d;

namespace {

/// What it takes until the viewer has a model, and what of it remains.
void openFile() {
    TemporaryFolder folder;
    SimpleMesh room;
    room.mesh = noisyRoom(2'000'000, 0.004f);
    room.mesh.texcoords.assign(2 * room.numVertices(), 0.5f);
    const size_t faces = room.numFaces();
    if (room.saveObj(folder.path() / "room.obj") != 0) return;
    // The mesh goes and the heap is trimmed, so that memory held from making the file doesn't hide
    // what the reading needs.
    room = {};
    malloc_trim(0);
    // uordblks counts what is in use on the heap, hblkhd the large blocks that are mapped apart
    // from it; big arrays would be missing without the second.
    const auto used = [] { const auto info = mallinfo2(); return double(info.uordblks + info.hblkhd) / 1e6; };
    const double before = used();
    peakMemory();
    // The call before dropped the old peak, so this one gives the level from which the reading
    // starts.
    const double start = double(peakMemory()) / 1e6;
    Result<ModelFile> model = Failure{""};
    const double read = seconds([&] { model = readModel(folder.path() / "room.obj"); });
    const double reading = double(peakMemory()) / 1e6 - start;
    const double searched = seconds([&] { (*model).geometry->prepareHits(); });
    std::printf("%7zu faces from a file: %.2f s, %.0f MB at the most; search tree %.2f s, %.0f MB; %.0f MB remain\n", faces, read, reading, searched,
                double(peakMemory()) / 1e6 - start, used() - before);
}

void run() {
    openFile();
    std::printf("%s\n", Renderer::shared().description().c_str());
    for (size_t faces : {500'000, 2'000'000}) {
        const auto mesh = std::make_shared<const SimpleObjMesh>(noisyRoom(faces, 0.004f));
        GeometryPtr geometry;
        // The two are initialised in this order, and have to be: the search tree is built on the
        // geometry that the first measurement leaves behind.
        const double made = seconds([&] { geometry = getSCNGeometry_nocopy(mesh); }, 3), searched = seconds([&] { geometry->prepareHits(); });

        OVSCNView view;
        auto model = std::make_shared<Node>("model");
        model->setGeometry(geometry);
        view.scene->root->addChild(model);
        view.setSize({1280, 960});
        double first = 0, moving = 1e9, resting = 1e9;
        for (int i = 0; i < 14; ++i) {
            // The camera goes round by 0.1 radians each time, so no picture repeats the one
            // before.
            const float angle = float(i) * 0.1f;
            const Box& box = geometry->bounds();
            view.pointOfView->setTransform(showAll(box, {std::sin(angle), -0.4f, std::cos(angle)}, *view.pointOfView->camera(), 4 / 3.f));
            const double time = seconds([&] { (void)Renderer::shared().draw(view.frame(1280, 960, i > 10)); });
            (i == 0 ? first : i > 10 ? resting : moving) = i == 0 ? time : std::min(i > 10 ? resting : moving, time);
        }
        // A thousand hits across the width at one height. Their seconds times 1000 are the
        // microseconds of one hit: 0.05 s in all means 50 us.
        const double hit = seconds([&] { for (int i = 0; i < 1000; ++i) view.hitTest({float(i), 500}); });
        std::printf("%7zu faces: normals %.0f ms, search tree %.0f ms, a hit test %.1f us\n", mesh->numFaces(), made * 1e3, searched * 1e3, hit * 1e3);
        std::printf("  1280x960: first picture %.0f ms, then %.1f ms while the camera moves, %.0f ms at rest\n", first * 1e3, moving * 1e3, resting * 1e3);
    }
}

}

// A const at namespace scope is private to its file unless declared extern first; other files
// could not link to it without this line.
extern const Benchmark sceneDrawing;
const Benchmark sceneDrawing{"scene", "the 3D view: pictures a second, hit tests", run};
