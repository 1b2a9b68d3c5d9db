/*
 * Measures how long a picked scan takes to stand in the live picture, and how smoothly the
 * pictures go on meanwhile. A bumpy ball is written as a favourite into a temporary documents
 * folder, the screen is opened on the simulated room, and the ball is picked once the picture is
 * live. Waiting is done by handling Qt events, so the picture counter and the code that waits take
 * turns. The ball must be saved before the screen is made.
 */
#include "app/ar/VirtualObjectsViewController.h"
#include "app/shell/Shell.h"
#include "app/shell/Window.h"
#include "bench/Benchmark.h"
#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"
#include "platform/preferences/Folders.h"
#include "platform/scene/Camera.h"

#include <QCoreApplication>

#include <cmath>
#include <cstdio>
#include <fstream>

namespace {
// The condition is tested between rounds of events and there is no time limit, so something that
// the events bring about has to make it true.
template <class Done> void processUntil(Done done) {
    while (!done()) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 10);
}

/// A favourite that is a ball of 30 cm with about so many faces and a square texture.
void saveBall(const std::filesystem::path& folder, int faces, int pixels) {
    std::filesystem::create_directories(folder);
    // A grid of rows by twice as many columns, two triangles a square, has 4 * rows² faces: 200000
    // asked for gives 223 rows, 446 columns and 198916 faces.
    const int rows = int(std::sqrt(faces / 4.)), columns = 2 * rows;
    std::ofstream model(folder / "textured_output.obj");
    for (int y = 0; y <= rows; ++y)
        for (int x = 0; x <= columns; ++x) {
            // The radius swings by up to 4 mm around 15 cm. The first and last column share their
            // positions but have u = 0 and u = 1, so the texture closes around the ball without
            // running backwards in the last squares.
            const double u = double(x) / columns, v = double(y) / rows, a = 2 * M_PI * u, b = M_PI * v, r = 0.15 + 0.004 * std::sin(40 * a) * std::sin(40 * b);
            model << "v " << r * std::sin(b) * std::cos(a) << " " << -r * std::cos(b) << " " << r * std::sin(b) * std::sin(a) << "\nvt " << u << " " << v << "\n";
        }
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < columns; ++x) {
            // OBJ counts from 1 and a row has columns + 1 vertices: with 446 columns, the first
            // square of row 1 has the corners 448, 449, 895 and 896. Positions and texture
            // coordinates are written in pairs, so one index serves both.
            const int a = y * (columns + 1) + x + 1, b = a + 1, c = a + columns + 1, d = c + 1;
            for (const auto& [p, q, r] : {std::array{a, c, b}, std::array{b, c, d}}) model << "f " << p << "/" << p << " " << q << "/" << q << " " << r << "/" << r << "\n";
        }
    // Closing flushes the text; a copy made earlier could lack the end of the model.
    model.close();
    std::filesystem::copy_file(folder / "textured_output.obj", folder / "export.obj");
    Pixels8 texture(pixels, pixels, 3);
    // Here x counts bytes, so x / 3 is the pixel and x % 3 the channel: pixel 5 in row 3 gives 5 ^
    // 3 = 6, and the channels 6, 3 and 1.
    for (int y = 0; y < pixels; ++y)
        for (int x = 0; x < 3 * pixels; ++x) texture.row(y)[x] = uint8_t((x / 3 ^ y) >> (x % 3));
    (void)writeJpeg(folder / "textured_output.jpg", texture);
    if (auto scan = Scan::init(folder); scan && scan->prepareRecord()) {
        scan->scanInfo->isFavorite = 1;
        (void)scan->saveScanInfo();
    }
}

void measure(Window& window, int faces, int pixels) {
    TemporaryFolder documents;
    setDocumentsFolder(documents.path());
    saveBall(documents.path() / "ball", faces, pixels);
    auto* screen = new VirtualObjectsViewController(capture::Sensor{.scene = "room"});
    screen->steering().stand(view3d::lookAt({0.6f, 1.5f, 1.5f}, {0.6f, 0, 0.5f}));
    Shell::get().replace(screen);
    LiveView* view = nullptr;
    // The test also fills in view, which the connection below needs.
    processUntil([&] { return (view = qobject_cast<LiveView*>(window.item("live"))) && screen->currentFrame() && !screen->coaching(); });
    int pictures = 0;
    double last = 0, longest = 0;
    QObject::connect(view, &LiveView::pictureShown, view, [&] {
        const double now = monotonicTime();
        // A last of 0 means that no picture came before, so the time up to the first one isn't
        // taken for a gap.
        if (last > 0) longest = std::max(longest, now - last);
        last = now, ++pictures;
    });
    const auto waitSeconds = [&](double seconds) {
        const double until = monotonicTime() + seconds;
        processUntil([&] { return monotonicTime() > until; });
    };
    waitSeconds(4);   // the scene's colours are ready by then

    screen->toggleVirtualObjects();
    last = longest = 0;
    const double picked = monotonicTime();
    screen->selection()->pick(0);
    const auto& objects = screen->virtualObjectLoader.loadedObjects();
    // An empty list ends the wait as well; the row then says that the ball doesn't stand.
    processUntil([&] { return objects.empty() || objects[0]->scene(); });
    const double stands = monotonicTime() - picked;
    waitSeconds(1);
    // Kept before the five seconds of counting, so it covers the loading and the second after it.
    const double gap = longest;
    pictures = 0;
    waitSeconds(5);
    std::printf("  %7d faces, %4d² texture: %.2f s from the pick until it stands, at most %3.0f ms between pictures; then %.1f pictures/s%s\n", faces, pixels, stands,
                gap * 1000, pictures / 5., objects.empty() ? " (it doesn't stand)" : "");
    // The picture handler refers to this function's variables, so the screen is taken down, and
    // events get time to finish that, before they go.
    Shell::get().reset();
    waitSeconds(1.5);
    setDocumentsFolder({});
}

void run() {
    // Qt keeps referring to the argument count and the arguments while the application lives,
    // hence static storage.
    static int count = 1;
    static char program[] = "orvalis_bench", *arguments[] = {program, nullptr};
    Window window(count, arguments);
    window.show({1280, 960});
    measure(window, 200000, 4096);
    measure(window, 300000, 8192);
}
}

extern const Benchmark placing;
const Benchmark placing{"placing", "a scan placed in the live picture: from the pick until it stands, pictures a second", run};
