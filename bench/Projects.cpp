/*
 * Measures the project screens as a user meets them, by pushing real view controllers onto the
 * shared shell and turning the Qt event loop by hand until they report that they are done. The
 * input is made on the spot in temporary folders, and the documents folder has to point there
 * before projects are created. One run lists 500 projects; two more open ten textured scans in the
 * composer, without and with a reference cloud. Opening, first picture, complete scene and steady
 * turning are timed apart, because each can grow slow by itself.
 */
#include "bench/Benchmark.h"

#include "app/library/ProjectsViewController.h"
#include "app/scene/SceneViewController.h"
#include "app/shell/Shell.h"
#include "app/shell/Window.h"
#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"
#include "core/geometry/ObjText.h"
#include "platform/preferences/Folders.h"
#include "platform/scene/DefaultCameraController.h"

#include <cmath>
#include <cstdio>
#include <cstring>

namespace fs = std::filesystem;

namespace {
/// A room of `faces` triangles seen from inside, with texture coordinates.
SimpleObjMesh room(int faces) {
    SimpleObjMesh mesh;
    // Six sides of steps² squares with two triangles each make 12 · steps² faces. For 300,000
    // faces the root of 25,000 is cut to 158, which gives 299,568.
    const int steps = int(std::sqrt(faces / 12.));
    for (int side = 0; side < 6; ++side)
        for (int a = 0; a <= steps; ++a)
            for (int b = 0; b <= steps; ++b) {
                const float u = float(a) / float(steps), v = float(b) / float(steps), bump = 0.03f * std::sin(u * 40) * std::sin(v * 30);
                float place[3];
                // The axis side / 2 stands still and side % 2 picks one of its two walls. On odd
                // sides u and v change places, which reverses the winding, so that opposite walls
                // face opposite ways.
                place[side / 2] = (side % 2 ? 1 : 0) + bump, place[(side / 2 + 1) % 3] = side % 2 ? v : u, place[(side / 2 + 2) % 3] = side % 2 ? u : v;
                mesh.positions.insert(mesh.positions.end(), {place[0] * 5, place[1] * 2.6f, place[2] * 4});
                // The sides share one picture as an atlas of three by two cells. Side 4 gets u
                // from 1/3 to 2/3 and v from 1/2 to 1, so no two sides overlap.
                mesh.texcoords.insert(mesh.texcoords.end(), {(float(side % 3) + u) / 3, (float(side / 3) + v) / 2});
                // The last row and column only close the squares before them; a square begun here
                // would reach into the next side.
                if (a == steps || b == steps) continue;
                // The index of the vertex just added. Its neighbours i + 1 and i + down don't
                // exist yet, but follow before the side is complete.
                const uint32_t i = uint32_t(mesh.positions.size() / 3 - 1), down = uint32_t(steps + 1);
                mesh.indices.insert(mesh.indices.end(), {i, i + 1, i + down, i + 1, i + down + 1, i + down});
            }
    return mesh;
}

// Writes the points as binary PLY: 27 bytes each, six floats and three colour bytes without
// padding. The floats are copied as they lie in memory, which fits the header only on a
// little-endian machine.
void saveCloud(const fs::path& file, size_t points) {
    std::string data = "ply\nformat binary_little_endian 1.0\nelement vertex " + std::to_string(points) +
                       "\nproperty float x\nproperty float y\nproperty float z\nproperty float nx\nproperty float ny\nproperty float nz\n"
                       "property uchar red\nproperty uchar green\nproperty uchar blue\nend_header\n";
    const size_t head = data.size();
    data.resize(head + points * 27);
    for (size_t i = 0; i < points; ++i) {
        // Points lie in rows of 5003. Five million need 999 full rows and a part of one more, so
        // the divisor is 1000 and v stays below 1.
        const float u = float(i % 5003) / 5003, v = float(i / 5003) / float(points / 5003 + 1);
        const float values[6] = {u * 26, 0.2f * std::sin(u * 50), v * 12, 0, 1, 0};
        std::memcpy(&data[head + i * 27], values, 24);
        std::memset(&data[head + i * 27 + 24], int(i % 200), 3);
    }
    (void)writeFile(file, data);
}

void list(Window& window) {
    TemporaryFolder documents;
    setDocumentsFolder(documents.path());
    for (int i = 0; i < 500; ++i) (void)Project::createNew("Project " + std::to_string(i));
    auto* screen = new ProjectsViewController;
    // Creating the projects stays outside the clock; it runs from the push until the screen no
    // longer loads. Without processEvents here, results that come through the event loop would
    // never arrive.
    std::printf("  500 projects listed after %.0f ms\n", 1000 * seconds([&] { Shell::get().push(screen); while (screen->loading()) QCoreApplication::processEvents(); }));
    window.settle();
}

void compose(Window& window, int scans, size_t points) {
    TemporaryFolder documents;
    setDocumentsFolder(documents.path());
    const auto project = *Project::createNew("House");
    const SimpleObjMesh mesh = room(300'000);
    Pixels8 picture(8192, 8192, 3);
    // i / 3 is the pixel, so all three channels share a ramp across the width, 0 to 255 in steps
    // of 32 pixels. The second term shifts it down the picture, and the cast lets it wrap.
    for (size_t i = 0; i < picture.data.size(); ++i) picture.data[i] = uint8_t(i / 3 % 8192 / 32 + i / 3'000'000);
    for (int i = 0; i < scans; ++i) {
        const fs::path folder = documents.path() / ("Scan " + std::to_string(i));
        fs::create_directories(folder);
        (void)writeObj(folder / "textured_output.obj", mesh, {});
        (void)writeObj(folder / "export.obj", {.positions = {0, 0, 0, 1, 0, 0, 0, 1, 0}, .texcoords = {}, .indices = {0, 1, 2}}, {});
        // The large picture is encoded once; later scans copy the file of scan 0, which therefore
        // has to come first.
        if (i == 0) (void)writeJpeg(folder / "textured_output.jpg", picture, 80);
        else fs::copy_file(documents.path() / "Scan 0" / "textured_output.jpg", folder / "textured_output.jpg");
        const auto scan = Scan::init(folder);
        scan->scanInfo.emplace();
        scan->scanInfo->title = "Scan " + std::to_string(i);
        scan->scanInfo->userTransform = Eigen::Matrix4f::Identity();
        // Five scans to a row, a little further apart than the 5 by 4 of a room. Scan 7 goes to
        // (10.4, 0, 4.2).
        scan->scanInfo->userTransform->col(3).head<3>() = Eigen::Vector3f(float(i % 5) * 5.2f, 0, float(i / 5) * 4.2f);
        (void)scan->saveScanInfo();
        (void)project->addScan(*scan);
    }
    // Gives back some 200 MB before memory is measured; they would otherwise count as the
    // composer's.
    picture = {};
    if (points) {
        saveCloud(documents.path() / "site.ply", points);
        if (auto made = project->importReferenceScan(documents.path() / "site.ply"); !made) std::printf("%s\n", made.reason().c_str());
    }
    peakMemory();
    SceneViewController* screen = nullptr;
    // Counts the items whose node is alive; an expired one means that the item has nothing in the
    // scene yet.
    auto shown = [&] {
        int count = 0;
        for (const auto& item : screen->currentScene()->allDescendants()) count += !item->node.expired();
        return count;
    };
    double first = 0;
    const double opened = seconds([&] { screen = new SceneViewController(project); Shell::get().push(screen); });
    // The first picture is timed inside this span, so "all" includes "first", while neither
    // includes the time of opening.
    const double all = seconds([&] {
        first = seconds([&] { while (!shown()) QCoreApplication::processEvents(); });
        while (screen->busy()) QCoreApplication::processEvents();
    });
    window.settle();
    auto* view = qobject_cast<SceneView*>(window.item("scene"));
    int pictures = 0;
    auto turn = [&] { screen->sceneView.cameraController()->orbitCamera(5, 1); };
    QObject here;
    // Each shown picture asks for the next turn, so the view draws as fast as it can without a
    // timer. The turn below this line sets the chain going.
    QObject::connect(view, &SceneView::pictureShown, &here, [&] { ++pictures; turn(); });
    turn();
    while (pictures < 40) QCoreApplication::processEvents();   // drafts are made meanwhile
    // The first 40 pictures are left out as a warm-up; the next 40 are timed, hence 40 / time in
    // the report.
    const double time = seconds([&] { while (pictures < 80) QCoreApplication::processEvents(); });
    std::printf("  %d scans, reference of %zu points: opened in %.2f s, first after %.2f s, all after %.2f s, %.1f pictures a second, %.1f GB\n",
                scans, points, opened, first, all, 40 / time, double(peakMemory()) * 1e-9);
    // The handler uses the screen and local variables, so it has to go before the screen is
    // popped.
    QObject::disconnect(view, nullptr, &here, nullptr);
    Shell::get().pop();
    window.settle();
}

void run() {
    const auto hidden = hiddenWindow();
    Window& window = *hidden;
    window.show({1180, 820});
    list(window);
    Shell::get().setMotion(1);   // drafts while the camera moves, as for users
    compose(window, 10, 0);
    compose(window, 10, 5'000'000);
}
}

extern const Benchmark projectScreens{"projects", "the list of projects and the composer with ten textured scans", run};
