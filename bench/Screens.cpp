/*
 * Measures the library and the model viewer in a hidden window, with scans generated into a
 * temporary documents folder. Two clocks are used: elapsed time for what a user waits, and the
 * processor time of the main thread for what keeps the interface from answering. Screens are
 * pushed onto the shared shell and driven by their own methods and by gestures, while the event
 * loop is turned by hand. The later measurements depend on state set earlier, such as the
 * documents folder and the motion setting.
 */
#include "bench/Benchmark.h"

#include "app/library/ScansViewController.h"
#include "app/shell/Shell.h"
#include "app/shell/Window.h"
#include "app/viewer/MeshViewController.h"
#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"
#include "core/geometry/ObjText.h"
#include "platform/preferences/Folders.h"
#include "platform/scene/DefaultCameraController.h"

#include <QQuickItem>
#include <QThread>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <ctime>
#include <functional>

namespace fs = std::filesystem;

namespace {
/// A bumpy ball of about `faces` triangles.
SimpleObjMesh ball(int faces) {
    SimpleObjMesh mesh;
    // Each of the rows has 2 · rows squares of two triangles, so there are 4 · rows² faces. For
    // 500,000 that gives 353 rows and 498,436 faces.
    int rows = int(std::sqrt(faces / 4)), columns = 2 * rows;
    for (int r = 0; r <= rows; ++r)
        for (int c = 0; c < columns; ++c) {
            // Columns are divided by their number, not one less, because the last is joined to the
            // first. Every vertex of the top row falls on one point, and so nearly do those of the
            // bottom row, which leaves slivers without area there.
            float a = float(r) / float(rows) * 3.14159265f, b = float(c) / float(columns) * 6.2831853f;
            float radius = 1 + 0.02f * std::sin(20 * a) * std::sin(15 * b);
            mesh.positions.insert(mesh.positions.end(), {radius * std::sin(a) * std::cos(b), radius * std::cos(a), radius * std::sin(a) * std::sin(b)});
            if (r == rows) continue;
            // The remainder closes the ring: with 706 columns the neighbour of column 705 is
            // column 0 of the same row.
            uint32_t i = uint32_t(r * columns + c), next = uint32_t(r * columns + (c + 1) % columns), down = uint32_t(columns);
            mesh.indices.insert(mesh.indices.end(), {i, next, i + down, next, next + down, i + down});
        }
    return mesh;
}

// Saves below the current documents folder, which therefore has to be set before. A name used
// twice would write into the same folder.
std::shared_ptr<Scan> saveScan(const std::string& name, const SimpleObjMesh& mesh) {
    fs::path folder = documentsFolder() / name;
    fs::create_directories(folder);
    (void)writeObj(folder / "export.obj", mesh, {});
    auto scan = Scan::init(folder);
    scan->scanInfo.emplace();
    scan->scanInfo->title = name;
    (void)scan->saveScanInfo();
    return scan;
}

/// What this thread itself has worked.
double threadMilliseconds() {
    timespec time;
    // This clock stands still while the thread sleeps or waits, and leaves out other threads. Two
    // readings can only be compared when both come from the same thread.
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) * 1000 + double(time.tv_nsec) * 1e-6;
}

void library(Window& window) {
    SimpleObjMesh triangle{.positions = {0, 0, 0, 1, 0, 0, 0, 1, 0}, .texcoords = {}, .indices = {0, 1, 2}};
    Pixels8 photograph(1920, 1440, 3);
    for (size_t i = 0; i < photograph.data.size(); ++i) photograph.data[i] = uint8_t(i / 3 % 1920 / 8 + i / 50000);
    // Encoded once and then copied into each of the thousand scans, which saves a thousand
    // encodings before the measurement.
    const fs::path picture = documentsFolder() / ".photograph.jpg";
    (void)writeJpeg(picture, photograph, 80);
    for (int i = 0; i < 1000; ++i) fs::copy_file(picture, saveScan("Scan " + std::to_string(i), triangle)->url / "frame_00000.jpg");
    auto* screen = new ScansViewController;
    std::printf("  1000 scans: first page %.0f ms", 1000 * seconds([&] { Shell::get().push(screen); window.settle(); }));
    // Until the rows stand there; their pictures may follow.
    for (const char* typed : {"9", "99", "9", ""}) {
        const double before = threadMilliseconds();
        // The clock stops at the first picture after the search. The settling below is kept out,
        // but has to happen, or leftover work would count against the next search.
        const double wait = 1000 * seconds([&] { screen->setSearch(typed); window.picture(); });
        std::printf(", search \"%s\" %.0f ms (%.0f ms of work)", typed, wait, threadMilliseconds() - before);
        window.settle();
    }
    screen->setSearch("");
    window.settle();

    // Through the whole list, half a window a picture.
    QQuickItem* list = window.item("scans");
    int pictures = 0;
    double slowest = 0, total = 0;
    QObject here;
    // The signal can come from the render thread. Queued to an object of this thread, the counter
    // changes only while events are processed here, so it needs no lock.
    QObject::connect(window.quick(), &QQuickWindow::afterRendering, &here, [&] { ++pictures; }, Qt::QueuedConnection);
    for (int i = 0; i < 200; ++i) {
        double time = seconds([&] {
            list->setProperty("contentY", i * 400);
            window.quick()->update();
            // The count is taken after the update was asked for, yet no picture can be missed: the
            // counter can't move before processEvents runs.
            for (int before = pictures; pictures == before;) QCoreApplication::processEvents();
        });
        slowest = std::max(slowest, time), total += time;
    }
    std::printf(", scrolling %.1f ms a picture, the slowest %.0f ms\n", 1000 * total / 200, 1000 * slowest);
}

void viewer(Window& window, int faces) {
    auto scan = saveScan(std::to_string(faces) + " faces", ball(faces));
    auto* screen = new MeshViewController(scan);
    Shell::get().push(screen);
    // Counts from after the push until the screen is no longer busy, so the cost of the push
    // itself is not in it.
    double shown = seconds([&] { while (screen->busy()) QCoreApplication::processEvents(); });
    window.settle();
    auto* view = qobject_cast<SceneView*>(window.item("scene"));
    int pictures = 0;
    QObject here;
    // Every picture turns the camera and so causes the next one; the turn below starts it.
    QObject::connect(view, &SceneView::pictureShown, &here, [&] {
        ++pictures;
        screen->sceneView.cameraController()->orbitCamera(5, 0);
    });
    screen->sceneView.cameraController()->orbitCamera(5, 0);
    const int count = 40;
    double time = seconds([&] { while (pictures < count) QCoreApplication::processEvents(); });
    std::printf("  %8d faces: shown after %.2f s, turns with %.0f pictures a second\n", faces, shown, count / time);
    // The chain has to be broken here. With it every picture would cause another, and the cost of
    // a single move could not be told.
    QObject::disconnect(view, nullptr, &here, nullptr);

    // What 2D marks cost the main thread at each move.
    QObject::connect(view, &SceneView::pictureShown, &here, [&] { ++pictures; });
    const auto move = [&] {
        std::vector<double> times;
        for (int i = 0; i < 41; ++i) {
            const int before = pictures;
            // Waiting for the picture is asleep in the event loop and costs nothing on this clock,
            // so only the work of the thread itself is counted.
            const double start = threadMilliseconds();
            screen->sceneView.cameraController()->orbitCamera(1, 0);
            while (pictures == before) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
            window.picture();
            times.push_back(threadMilliseconds() - start);
        }
        // The middle of 41 values, with 20 on either side; single disturbed moves don't shift it.
        std::nth_element(times.begin(), times.begin() + 20, times.end());
        return times[20];
    };
    // Taken before the marks are added, as the base against which the second figure is read.
    const double plain = move();
    screen->performMeshAction("Measure");
    // Forty touches on a grid of eight by five around the middle, 30 apart. Touch 11 lies at (-30,
    // -30) from it.
    for (int i = 0; i < 40; ++i)
        screen->gesture({.phase = view3d::Gesture::Began, .at = screen->sceneView.size() / 2 + Eigen::Vector2f(float(i % 8 - 4), float(i / 8 - 2)) * 30});
    screen->back();
    screen->bboxButtonTapped();
    window.settle();
    const double marked = move();
    std::printf("  a move costs the main thread %.1f ms, with box and %zu measurements %.1f ms\n", plain, screen->measures().size(), marked);
    Shell::get().pop();
    window.settle();
}

/// How long each click keeps the main thread from everything else, at the longest stretch.
void clicks(Window& window, int faces) {
    auto scan = saveScan(std::to_string(faces) + " faces", ball(faces));
    auto* screen = new MeshViewController(scan);
    double slowest = 0;
    // Runs an action and then the events that follow from it, and keeps the longest single stretch
    // rather than the sum: many short ones let the interface answer in between.
    const auto click = [&](const char* name, const std::function<void()>& action) {
        double longest = 0;
        const auto turn = [&](const std::function<void()>& part) {
            const double before = threadMilliseconds();
            part();
            longest = std::max(longest, threadMilliseconds() - before);
        };
        turn(action);
        // Done only after 50 quiet rounds in a row, at least 100 ms; any sign of work starts the
        // count again. A single quiet look could fall between two steps of the same task.
        for (int quiet = 0; quiet < 50; quiet = Shell::get().top()->busy() || screen->loading() ? 0 : quiet + 1) {
            turn([] { QCoreApplication::processEvents(); });
            // Leaves time to the other threads and isn't part of any measured stretch.
            QThread::msleep(2);
        }
        std::printf("%s %.0f, ", name, longest);
        slowest = std::max(slowest, longest);
    };
    std::printf("  %8d faces, ms of the main thread: ", faces);
    click("open", [&] { Shell::get().push(screen); });
    // A mode is found by its title among those the screen offers; if none matches, nothing is set
    // and only the idle rounds are timed.
    for (const char* mode : {"Untextured", "Normals", "Wireframe"})
        click(mode, [&] { for (const QVariant& one : screen->modes()) if (one.toMap()["title"] == mode) screen->setMode(one.toMap()["mode"].toInt()); });
    const auto middle = screen->sceneView.size() / 2;
    for (int taps : {1, 2})
        click(taps == 1 ? "tap" : "double tap", [&] { screen->gesture({.phase = view3d::Gesture::Ended, .taps = taps, .at = middle}); });
    click("dark", [] { Shell::get().setDark(true); });
    click("box", [&] { screen->bboxButtonTapped(); });
    click("more", [&] { screen->moreActionsTapped(); });
    click("close", [] { Shell::get().dismiss(); });
    click("process", [&] { screen->performMeshAction("Process"); });
    click("close", [] { Shell::get().dismiss(); });
    click("thumbnail", [&] { screen->performMeshAction("Capture Thumbnail"); });
    click("load again", [&] { screen->loadScan(); });
    // From here click must not be called any more, since its loop asks the screen whether it is
    // loading.
    screen = nullptr;
    std::printf("slowest %.0f\n", slowest);
    // The shell is shared, so the dark setting would otherwise outlast this measurement.
    Shell::get().setDark(false);
    const double before = threadMilliseconds();
    Shell::get().pop();
    window.settle();
    std::printf("  leaving with all its pictures %.0f ms\n", threadMilliseconds() - before);
}

void run() {
    TemporaryFolder documents;
    // Has to come before anything is saved, because saveScan writes to whatever the documents
    // folder is at that moment.
    setDocumentsFolder(documents.path());
    const auto hidden = hiddenWindow();
    Window& window = *hidden;
    std::printf("  window %.0f ms\n", 1000 * seconds([&] { window.show({1280, 960}); window.settle(); }));
    library(window);
    Shell::get().setMotion(1);  // drafts while the camera moves, as for users
    viewer(window, 500'000);
    viewer(window, 2'000'000);
    clicks(window, 4'500'000);
}
}

extern const Benchmark screensBenchmark;
const Benchmark screensBenchmark{"screens", "library of 1000 scans, viewer with large models", run};
