/*
 * Replays ten seconds of simulated capture at a pace of 30 frames a second through the capture
 * controller and measures what the main thread spends on it. `Prepared` computes pictures and
 * depth beforehand, so the figures are about the capture itself. For each mode a loop steps the
 * driver, runs the due work of the main queue and sleeps until the next frame is due; saving is
 * timed apart once the loop has ended. Last, a sample scan is written and timed.
 */
#include "app/recording/SampleScan.h"
#include "app/recording/SessionDriver.h"
#include "app/storage/AppSettings.h"
#include "bench/Benchmark.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "platform/ar/simulated/SimulatedWalk.h"
#include "platform/preferences/Folders.h"

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <thread>

using namespace capture;

namespace {
constexpr double duration = 10;   // seconds
constexpr int viewWidth = 960;

/// The main thread's own time, which busy neighbours don't lengthen.
double threadTime() {
    timespec now{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return double(now.tv_sec) + double(now.tv_nsec) * 1e-9;
}

/// Frames whose pictures and depth are ready, so that only the capture takes time.
struct Prepared final : ar::FrameSource {
    struct Content final : ar::FrameContent {
        Pixels8 photograph, view;
        ar::Depth measured;
        bool hasColour() const override { return true; }
        // Any width up to `viewWidth` gets the same view made for 960, not one of the requested
        // width.
        Pixels8 colour(int width) const override { return width <= viewWidth ? view : photograph; }
        // The reading asked for is ignored: depth was measured with the one given to the
        // constructor, so that one has to suit the mode.
        std::optional<ar::Depth> depth(const ar::DepthReading&) const override { return measured; }
    };
    std::vector<Moment> moments;
    size_t count = 0;

    Prepared(const std::string& scene, const ar::DepthReading& reading) {
        auto walk = ar::simulatedSource({.scene = ar::SimulatedScene::named(scene), .seconds = duration});
        while (auto moment = walk->next()) moments.push_back(*moment);
        const Pixels8 photograph = moments[0].content->colour(1920);   // one for all: every photograph costs the same
        // Each pass replaces only its own moment, so no lock is needed.
        parallelFor(moments.size(), [&](size_t i) {
            auto content = std::make_shared<Content>();
            content->photograph = photograph;
            content->view = moments[i].content->colour(viewWidth);
            content->measured = *moments[i].content->depth(reading);
            moments[i].content = content;
        });
    }
    std::string place() const override { return "prepared"; }
    std::optional<Moment> next() override { return count < moments.size() ? std::optional(moments[count++]) : std::nullopt; }
};

struct Silent final : CaptureView {
    std::shared_ptr<Scan> saved;
    void showAlert(const std::string&, const std::string& message, const std::vector<AlertAction>&) override { std::printf("  %s\n", message.c_str()); }
    void scanSaved(const std::shared_ptr<Scan>& scan) override { saved = scan; }
};

void run() {
    TemporaryFolder documents;
    setDocumentsFolder(documents.path());
    std::printf("  %-10s %7s %6s %11s %9s %8s %16s %8s\n", "", "frames", "kept", "integrated", "pictures", "held", "blocks 98 %, all", "save");
    for (const auto& [name, mode, scene] : {std::tuple{"LowRes", ScanMode::LowRes, "room"}, {"HighRes", ScanMode::HighRes, "table"}, {"PointCloud", ScanMode::PointCloud, "room"}}) {
        const bool live = mode == ScanMode::HighRes;
        auto prepared = std::make_unique<Prepared>(scene, ar::DepthReading{live ? ar::Offset::Constant : ar::Offset::Fading, live});
        Silent view;
        CaptureController controller(std::make_unique<ar::Session>(std::move(prepared), 1), view);
        controller.scanModeSelected(mode);
        // These callbacks say yes to each frame and drop the finished picture, as there is no view
        // to show it.
        controller.renderer.setViewer({[](const ar::Frame&) { return true; }, [](const view3d::Picture&, const ar::Frame&) {}});
        controller.viewWillAppear();
        SessionDriver driver(controller, {.live = true, .checksDisk = false});
        MainQueue& queue = MainQueue::shared();
        const double began = monotonicTime();
        std::vector<double> blocks;   // milliseconds of the main thread, by frame
        int frames = 0, held = 0;
        for (auto step = SessionDriver::Step::Frame; step != SessionDriver::Step::Ended;) {
            // Only the step and the due queue work lie between the two readings; the sleeps below
            // come after them.
            const double start = threadTime();
            step = driver.step();
            queue.runDue();
            blocks.push_back((threadTime() - start) * 1000);
            // One millisecond of sleep per held step, which is why the count is printed as
            // milliseconds.
            if (step == SessionDriver::Step::Held) ++held, std::this_thread::sleep_for(std::chrono::milliseconds(1));
            // The target is counted from `began`, so errors don't add up: frame 3 is due 0.1 s
            // after the start. When the loop is late the duration is negative, the sleep returns
            // at once and the next frames catch up.
            if (step == SessionDriver::Step::Frame) std::this_thread::sleep_for(std::chrono::duration<double>(began + double(++frames) / 30 - monotonicTime()));
        }
        std::sort(blocks.begin(), blocks.end());
        const size_t integrated = controller.engines.framesIntegrated(), pictures = controller.renderer.picturesDrawn();
        const auto kept = controller.frameSaver.currentFrameIndex;
        const double save = seconds([&] { driver.finish(); });
        // With 300 blocks the first figure is entry 294 of the sorted list, counting from 0; the
        // last entry is the longest block. The step that ends the loop adds a block too, so the
        // list is never empty.
        std::printf("  %-10s %7d %6lld %11zu %9zu %5d ms %6.1f, %5.1f ms %6.2f s\n", name, frames, static_cast<long long>(kept), integrated, pictures, held, blocks[blocks.size() * 98 / 100], blocks.back(), save);
    }
    SampleScan sample;
    sample.sensor.depthNoise = sample.sensor.imageNoise = 1;
    std::printf("  a sample scan of 300 frames: %.1f s\n", seconds([&] { (void)sample.write(documents.path() / "sample"); }));
    setDocumentsFolder({});
}
}

extern const Benchmark captureAtPace{"capture", "ten seconds of capture at the sensor's pace, in every mode", run};
