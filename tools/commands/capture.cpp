#include "app/recording/ViewController.h"
#include "app/storage/AppSettings.h"
#include "core/base/Log.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <algorithm>
#include <cstdio>
#include <nlohmann/json.hpp>

using namespace capture;

namespace {
/// Prints what a window would show, and remembers how it ended.
class Terminal final : public CaptureView {
public:
    std::shared_ptr<Scan> saved;
    std::string failure;

    void showAlert(const std::string&, const std::string& message, const std::vector<AlertAction>& actions) override {
        std::string line = oneLine(message);
        if (actions.size() > 1) failure = line;   // nobody is there to choose
        else say(line), last_ = line;
    }
    void showBanner(const std::string&, const std::string& text, double) override { say(text); }
    void showToast(const std::string& text, double) override { say(oneLine(text)); }
    void scanSaved(const std::shared_ptr<Scan>& scan) override { saved = scan; }
    const std::string& last() const { return last_; }

private:
    static void say(const std::string& text) {
        if (!wantsJson()) std::fprintf(stderr, "%s\n", text.c_str());
    }
    std::string last_ = "The recording is empty";
};

std::unique_ptr<ar::FrameSource> source(const Arguments& arguments) {
    if (arguments.has("replay")) {
        if (arguments.has("scene")) throw UsageError("Give --scene or --replay, not both");
        auto replayed = ar::replayedSource(openScan(arguments.text("replay"))->url);
        if (!replayed) throw CommandError(replayed.reason());
        return std::move(*replayed);
    }
    ar::SimulatedWalk walk;
    const std::string name = arguments.text("scene", "room");
    const auto& names = ar::SimulatedScene::names();
    if (std::find(names.begin(), names.end(), name) == names.end()) {
        std::string known;
        for (const std::string& other : names) known += (known.empty() ? "" : ", ") + other;
        throw UsageError("There is no scene \"" + name + "\", only " + known);
    }
    walk.scene = ar::SimulatedScene::named(name);
    walk.path = arguments.has("extend");   // another way through the same place
    walk.seconds = arguments.number("seconds", 0, 0, 3600);
    return ar::simulatedSource(walk);
}

void run(const Arguments& arguments) {
    const std::string modeName = arguments.text("mode", "LowRes");
    ScanMode mode;
    if (modeName == "LowRes") mode = ScanMode::LowRes;
    else if (modeName == "HighRes") mode = ScanMode::HighRes;
    else if (modeName == "PointCloud") mode = ScanMode::PointCloud;
    else throw UsageError("--mode is LowRes, HighRes or PointCloud");
    std::shared_ptr<Scan> earlier;
    if (arguments.has("extend")) {
        earlier = openScan(arguments.text("extend"));
        if (!std::filesystem::exists(earlier->url / "world_map.arkit")) throw CommandError("The scan \"" + arguments.text("extend") + "\" has no world map to extend it by");
    }
    const std::filesystem::path pictures = arguments.text("live-png");
    if (!pictures.empty()) {
        std::error_code error;
        std::filesystem::create_directories(pictures, error);
        if (error) throw CommandError("Can't make the folder \"" + pictures.string() + "\": " + error.message());
    }

    Terminal terminal;
    const Job job = terminalJob("Capturing");
    ViewController controller(std::make_unique<ar::Session>(source(arguments)), terminal);
    controller.scanModeSelected(mode);
    if (earlier) controller.setMergeWithScan(earlier);
    std::atomic<int> second = -1;
    if (!pictures.empty())
        controller.renderer.setViewer({[&](const ar::Frame& frame) { return int(frame.time / 2) != second; }, [&](const Pixels8& picture, const ar::Frame& frame) {
            second = int(frame.time / 2);
            char name[40];
            std::snprintf(name, sizeof name, "live_%04d.png", int(frame.time));
            if (auto written = writePng(pictures / name, picture); !written) logLine(written.reason());
        }});
    controller.viewWillAppear();

    const bool live = arguments.has("live");
    controller.session->setKeepsPace(live);
    MainQueue& queue = MainQueue::shared();
    const double began = monotonicTime(), whole = arguments.number("seconds", 60, 0, 3600);
    while (ar::FramePtr frame = controller.session->next()) {
        controller.processFrame(frame);
        // The display refreshes twice a frame; the fusion's view uses every second of them.
        for (int refresh = 0; refresh < (mode == ScanMode::HighRes ? 2 : 1); ++refresh) controller.drawInMTKView();
        if (!live) controller.renderer.finish();
        if (!controller.isRecording() && !controller.isSaving() && terminal.failure.empty() && !controller.recordButtonBusy && frame->tracking == ar::Tracking::Normal) {
            if (frame->time > 0 && controller.frameSaver.currentFrameIndex > 0) break;   // the volume was full
            controller.recordTapped();
        }
        if (!terminal.failure.empty()) throw CommandError(terminal.failure);
        queue.runDue();
        while (controller.frameSaver.isFull()) queue.runDue(), std::this_thread::sleep_for(std::chrono::milliseconds(2));
        if (live) {
            bool due = false;
            queue.after(began + frame->time + 1.0 / 30 - monotonicTime(), [&] { due = true; });
            queue.runUntil([&] { return due; });
        }
        if (!job.report(float(std::min(0.9, 0.9 * frame->time / std::max(whole, 1.0))))) break;
    }
    if (earlier && !controller.isRecording() && !controller.isSaving() && !terminal.saved) throw CommandError("This isn't the place of the earlier scan");
    if (controller.isRecording()) controller.toggleRecording(false);
    queue.runUntil([&] { return !controller.isSaving(); });
    if (!terminal.failure.empty()) throw CommandError(terminal.failure);
    if (!terminal.saved) throw CommandError(terminal.last());
    job.report(1);
    if (wantsJson()) printJson(describe(*terminal.saved));
    else std::puts(terminal.saved->url.c_str());
}
}

extern const Command captureCommand;
const Command captureCommand{
    "capture", "", "scans a simulated scene, or a saved scan again",
    {{"scene", "NAME", "room, table, corridor or foot; room if not given"},
     {"replay", "SCAN", "the frames of a saved scan with depth instead"},
     {"mode", "MODE", "LowRes for places, HighRes for objects, or PointCloud; LowRes if not given"},
     {"extend", "SCAN", "adds to an earlier scan of the same place"},
     {"seconds", "N", "how long to walk; the whole scene if not given"},
     {"live", "", "keeps the sensor's pace instead of running as fast as it can"},
     {"live-png", "DIR", "writes the live view every two seconds"}},
    run};
