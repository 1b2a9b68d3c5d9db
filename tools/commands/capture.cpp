#include "app/recording/SampleScan.h"
#include "app/recording/SessionDriver.h"
#include "app/scene/Composition.h"
#include "app/storage/AppSettings.h"
#include "core/base/OutputFile.h"
#include "platform/preferences/Folders.h"
#include "tools/Command.h"
#include "tools/ProjectArgument.h"
#include "tools/ScanArgument.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <nlohmann/json.hpp>
#include <poll.h>
#include <unistd.h>

using namespace capture;

namespace {
volatile std::sig_atomic_t stopAsked = 0;

/// Ctrl-C, SIGTERM and a closed terminal all stop the recording and save it. A second signal ends the program at once; the
/// journal then keeps the recording.
void stopOnSignals() {
    stopAsked = 0;
    for (int signal : {SIGINT, SIGTERM, SIGHUP}) {
        struct sigaction before{};
        if (signal == SIGHUP && sigaction(signal, nullptr, &before) == 0 && before.sa_handler == SIG_IGN) continue;   // started by nohup
        std::signal(signal, [](int caught) {
            if (stopAsked && caught != SIGHUP) _exit(128 + caught);   // a closed terminal often tells it twice
            stopAsked = 1;
        });
    }
    std::signal(SIGPIPE, SIG_IGN);   // nobody may be there to read
}

/// Prints what a window would show, and remembers how it ended.
class Terminal final : public CaptureView {
public:
    explicit Terminal(const Job& job) : job_(job) {}

    std::shared_ptr<Scan> saved;
    std::string refusal;          ///< why it doesn't record
    std::string sessionFailure;   ///< why the session ended
    std::string notice;           ///< what else was said

    void showAlert(const std::string& title, const std::string& message, const std::vector<AlertAction>& actions) override {
        const std::string line = oneLine(message);
        if (title == "The AR session failed.") sessionFailure = line;
        else if (title == "Low Disk Space") refusal = line + ". --anyway records all the same";
        else if (actions.size() < 2) notice = line;   // `saveUntilDone` tells why a scan isn't saved
    }
    void showProgress(const std::string& title) override { if (title.starts_with("The scan is full")) say(title); }
    void showBanner(const std::string&, const std::string& text, double) override { job_.note(text); }
    void showToast(const std::string& text, double) override { say(oneLine(text)); }
    void scanSaved(const std::shared_ptr<Scan>& scan) override { saved = scan; }

    static void say(const std::string& text) {
        if (!wantsJson()) std::fprintf(stderr, "%s\n", text.c_str());
    }

private:
    Job job_;
};

/// Until the recording is saved: whoever sits at the terminal makes room and tries again.
void saveUntilDone(CaptureController& controller) {
    while (controller.hasUnsavedRecording()) {
        const std::filesystem::path folder = controller.currentScan->url;
        const std::string why = oneLine(controller.whyUnsaved());
        bool again = isatty(STDIN_FILENO) && isatty(STDERR_FILENO);
        if (again) {
            std::fprintf(stderr, "\n%s. Make room, then press Enter\n", why.c_str());
            stopOnSignals();
            pollfd input{STDIN_FILENO, POLLIN, 0};
            char line[256];
            again = poll(&input, 1, -1) == 1 && !stopAsked && read(STDIN_FILENO, line, sizeof line) > 0;
        }
        if (!again) {
            controller.leaveForLater();
            throw CommandError(why + ". Everything recorded is kept in \"" + folder.string() + "\"; \"orvalis process " + folder.filename().string() + "\" finishes it");
        }
        controller.tryAgain();
        MainQueue::shared().runUntil([&] { return !controller.isSaving(); });
    }
}

std::unique_ptr<ar::FrameSource> source(const Arguments& arguments) {
    const Sensor sensor = chosenSensor(arguments);
    ar::SimulatedWalk walk;
    walk.path = arguments.has("extend") || arguments.text("as") == "extension";   // another way through the same place
    walk.seconds = arguments.number("seconds", 0, 0, 3600);
    if (arguments.has("drifting")) {
        const auto scene = ar::SimulatedScene::named(sensor.scene);
        const double whole = walk.seconds > 0 || !scene ? walk.seconds : scene->pathSeconds();
        walk.sensor.exposureDrift = 0.26f, walk.sensor.falloff = 0.3f;
        walk.sensor.driftFrames = int(whole * 30 / 3);
    }
    walk.receiver.north = float(arguments.number("north", 0, -360, 360));
    return orThrow(sensor.open(walk));
}

}

namespace {
/// What a recording for a project is for; `normal` without one.
AppCaptureMode purposeOf(const Arguments& arguments) {
    const std::string as = arguments.text("as", "new");
    if (!arguments.has("project")) {
        if (arguments.has("as")) throw UsageError("--as needs --project PROJECT");
        return AppCaptureMode::normal;
    }
    if (arguments.has("extend")) throw UsageError("Give --extend or --project, not both");
    if (as == "new") return AppCaptureMode::captureNewProjectScan;
    if (as == "alignment") return AppCaptureMode::initialAlignmentToReference;
    if (as == "extension") return AppCaptureMode::augmentReferenceScan;
    throw UsageError("--as is new, alignment or extension");
}

/// Puts the new scan in its place in the project and textures it. Returns it as it lies there.
std::shared_ptr<Scan> handToProject(const std::shared_ptr<Project>& project, AppCaptureMode purpose, const std::shared_ptr<Scan>& scan) {
    Composition composition(project);
    TasksInTerminal tasks(composition);
    if (purpose == AppCaptureMode::captureNewProjectScan) composition.addCapturedScan(scan);
    if (purpose == AppCaptureMode::augmentReferenceScan) composition.addCapturedAlignedScan(scan);
    if (purpose == AppCaptureMode::initialAlignmentToReference) composition.setInitialAlignmentScan(scan);
    try {
        tasks.finish();
    } catch (const CommandError& error) {
        throw CommandError("The scan is saved in \"" + scan->url.string() + "\", but: " + error.what());
    }
    auto placed = purpose == AppCaptureMode::initialAlignmentToReference ? project->initialAlignmentScan() : Scan::init(scan->url);
    return placed ? placed : scan;
}
}

namespace {
/// The front camera's frames have no poses yet, so there is no live view and nothing to steer: they are written as they come.
std::filesystem::path captureFrontCamera(const Arguments& arguments) {
    for (const char* option : {"replay", "extend", "project", "as", "drifting", "live", "live-png"})
        if (arguments.has(option)) throw UsageError("--" + std::string(option) + " isn't for the front camera");
    SampleScan sample = SampleScan::frontCamera(arguments.text("scene", "table"));
    sample.asVideo = arguments.has("video");
    if (const double seconds = arguments.number("seconds", 0, 0, 3600); seconds > 0) sample.frames = int(std::ceil(seconds * 4));
    std::filesystem::create_directories(documentsFolder());
    const TemporaryFolder work(documentsFolder());
    orThrow(sample.write(work.path() / "scan", terminalJob("Capturing")));
    const auto place = uniqueNewScanURL();
    if (!place) throw CommandError("There is no place for a new scan in \"" + documentsFolder().string() + "\"");
    std::filesystem::rename(work.path() / "scan", *place);
    const auto scan = Scan::init(*place);
    if (!scan) throw CommandError("The new scan can't be read");
    if (wantsJson()) printJson(describe(*scan));
    else std::puts(place->c_str());
    return *place;
}
}

bool captureWasStopped() { return stopAsked; }

std::filesystem::path captureScan(const Arguments& arguments) {
    const std::string modeName = arguments.text("mode", "LowRes");
    ScanMode mode;
    if (modeName == "LowRes") mode = ScanMode::LowRes;
    else if (modeName == "HighRes") mode = ScanMode::HighRes;
    else if (modeName == "PointCloud") mode = ScanMode::PointCloud;
    else if (modeName == "TrueDepth") return captureFrontCamera(arguments);
    else throw UsageError("--mode is LowRes, HighRes, PointCloud or TrueDepth");
    if (arguments.has("video")) throw UsageError("--video is for the front camera: add --mode TrueDepth");
    if ((arguments.has("extend") || arguments.text("as", "new") != "new") && mode == ScanMode::PointCloud) throw UsageError("Points can't extend a scan or find a place: choose another --mode");
    const AppCaptureMode purpose = purposeOf(arguments);
    const auto project = arguments.has("project") ? openProject(arguments.text("project")) : nullptr;
    if (purpose == AppCaptureMode::augmentReferenceScan) finishWaitingAlignments(project);
    const auto alignment = purpose == AppCaptureMode::augmentReferenceScan ? project->initialAlignmentScan() : nullptr;
    if (purpose == AppCaptureMode::augmentReferenceScan && !alignment) throw CommandError("The project has no alignment scan yet: capture one --as alignment");
    const std::filesystem::path pictures = arguments.text("live-png");
    if (!pictures.empty()) {
        std::error_code error;
        std::filesystem::create_directories(pictures, error);
        if (error) throw CommandError("Can't make the folder \"" + pictures.string() + "\": " + error.message());
    }

    const Job job = terminalJob("Capturing");
    Terminal terminal(job);
    CaptureController controller(std::make_unique<ar::Session>(source(arguments)), terminal);
    controller.scanModeSelected(mode);
    controller.appCaptureMode = purpose;
    if (project) controller.currentProject = project->url;
    if (alignment)
        if (auto extended = controller.setMergeWithScan(alignment); !extended) throw CommandError(extended.reason());
    if (arguments.has("extend"))
        if (auto extended = controller.setMergeWithScan(openScan(arguments.text("extend"))); !extended) throw CommandError(extended.reason());
    std::atomic<int> second = -1;
    std::string pictureFailure;
    if (!pictures.empty())
        controller.renderer.setViewer({[&](const ar::Frame& frame) { return int(frame.time / 2) != second; }, [&](const view3d::Picture& picture, const ar::Frame& frame) {
            second = int(frame.time / 2);
            char name[40];
            std::snprintf(name, sizeof name, "live_%04d.png", int(frame.time));
            if (auto written = writePng(pictures / name, picture.rgb()); !written) pictureFailure = written.reason();
        }});
    controller.viewWillAppear();

    stopOnSignals();
    const double seconds = arguments.number("seconds", 0, 0, 3600), whole = seconds > 0 ? seconds : 60;
    SessionDriver driver(controller, {.live = arguments.has("live"), .checksDisk = !arguments.has("anyway"), .seconds = seconds});
    driver.run([&] { return !stopAsked && job.report(float(std::min(0.9, 0.9 * driver.time() / whole))); });
    saveUntilDone(controller);
    controller.renderer.finish();

    if (!terminal.refusal.empty()) throw CommandError(terminal.refusal);
    if (const size_t damaged = controller.session->framesLeftOut()) job.note(std::to_string(damaged) + " damaged frames were left out");
    if (!terminal.saved) {
        if (!terminal.sessionFailure.empty()) throw CommandError(terminal.sessionFailure);
        if ((arguments.has("extend") || alignment) && !driver.hasStarted())
            throw CommandError(controller.session->hasLookedAround() ? "This isn't the place of the earlier scan" : "There was too little time to recognize the place of the earlier scan");
        throw CommandError(terminal.notice.empty() ? "The recording is empty" : terminal.notice);
    }
    if (!terminal.notice.empty()) job.note(terminal.notice);
    job.report(1);
    if (project) terminal.saved = handToProject(project, purpose, terminal.saved);
    if (wantsJson()) printJson(describe(*terminal.saved));
    else std::puts(terminal.saved->url.c_str());
    if (!terminal.sessionFailure.empty()) throw CommandError("Only a part is saved. " + terminal.sessionFailure);
    if (!pictureFailure.empty()) throw CommandError("The scan is saved, but not all live pictures: " + pictureFailure);
    return terminal.saved->url;
}

extern const Command captureCommand;
const Command captureCommand{
    "capture", "", "scans a simulated scene, or a saved scan again",
    {{"scene", "NAME", "room, table, corridor or foot; room if not given"},
     {"replay", "SCAN", "the frames of a saved scan with depth instead"},
     {"mode", "MODE", "LowRes for places, HighRes for objects, PointCloud, or TrueDepth (front camera, small things); LowRes if not given"},
     {"video", "", "keeps the front camera's photographs as one video"},
     {"extend", "SCAN", "adds to an earlier scan of the same place"},
     {"project", "PROJECT", "for a project, which lists the scan then"},
     {"as", "KIND", "new, alignment (ties the project to the place) or extension (finds its place by that); new if not given"},
     {"seconds", "N", "how long to walk; the whole scene if not given. The front camera goes once round in that time: give it 15 or more"},
     {"north", "DEGREES", "where north is in a simulated scene, clockwise from its -z axis; 0 if not given"},
     {"drifting", "", "the simulated camera's exposure and white balance change slowly, and its corners are darker"},
     {"anyway", "", "records although the disk is nearly full"},
     {"live", "", "keeps the sensor's pace instead of running as fast as it can"},
     {"live-png", "DIR", "writes the live view every two seconds"}},
    [](const Arguments& arguments) { (void)captureScan(arguments); }};
