/*
 * Runs the capture in a real window on simulated scenes and measures how smoothly it goes. For
 * each scene it waits for the first picture, watches the event loop while looking and while
 * recording, then times a key press up to the next newer picture, and the saving of the scan.
 * Everything is driven from the main thread: waiting means processing events until a callback has
 * changed a local variable.
 */
#include "app/shell/LiveView.h"
#include "app/shell/Window.h"
#include "app/storage/AppSettings.h"
#include "bench/Benchmark.h"
#include "core/base/OutputFile.h"
#include "platform/preferences/Folders.h"

#include <QAbstractEventDispatcher>
#include <QCoreApplication>
#include <QKeyEvent>

#include <algorithm>
#include <cstdio>
#include <ctime>

using namespace capture;

namespace {
// Processor time in seconds, for the calling thread or the whole process depending on the clock.
// The process clock adds up all threads, so its growth divided by real time is the number of busy
// cores.
double cpuTime(clockid_t clock) {
    timespec now{};
    clock_gettime(clock, &now);
    return double(now.tv_sec) + double(now.tv_nsec) * 1e-9;
}

// Stands in for the app's capture screen: the live view asks it for frames and steering, and the
// controller reports alerts and saved scans to it.
class Picture final : public LiveScreen, CaptureView {
public:
    std::shared_ptr<Scan> saved;
    // The order of the members matters, because the session is built on the controller and is
    // destroyed before it.
    CaptureController controller{std::make_unique<ar::Session>(ar::noSource()), *this};
    LiveSession session{controller};
    void setViewer(Viewer viewer) override { controller.renderer.setViewer(std::move(viewer)); }
    void setViewport(ImageSize size) override { controller.renderer.viewport = size; }
    ar::FramePtr currentFrame() const override { return controller.session->currentFrame(); }
    ar::Steering& steering() override { return session.steering(); }
    QString view() const override { return {}; }
    void showAlert(const std::string&, const std::string& message, const std::vector<AlertAction>&) override { std::printf("  %s\n", message.c_str()); }
    void scanSaved(const std::shared_ptr<Scan>& scan) override { saved = scan; }
};

// Sleeps until events arrive and tests the condition after handling them. The condition must
// therefore come true through an event on this thread; a change without one would go unnoticed
// until the next.
template <class Done> void processUntil(Done done) {
    while (!done()) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

void measure(Window& window, const char* scene, ScanMode mode, const char* name) {
    Picture screen;
    // Declared after the screen, so it is destroyed first, while the screen whose pointer it was
    // given still exists.
    LiveView view(window.quick()->contentItem());
    view.setSize(window.quick()->size());
    view.setFull(true);
    view.setScreen(&screen);
    screen.controller.scanModeSelected(mode);
    screen.session.use({.scene = scene});
    int pictures = 0;
    double shown = -1;
    QObject::connect(&view, &LiveView::pictureShown, [&](double time) { ++pictures, shown = time; });
    // The timer writes to a local variable by reference. That holds because this function can't
    // return before the timer has fired.
    auto waitSeconds = [&](double seconds) {
        bool over = false;
        MainQueue::shared().after(seconds, [&] { over = true; });
        processUntil([&] { return over; });
    };
    const double opened = monotonicTime();
    processUntil([&] { return pictures > 0; });
    const double first = monotonicTime() - opened;
    waitSeconds(4);   // the scene's colours are ready by then

    // Every turn of the event loop, by the main thread's own time.
    std::vector<double> turns;
    double before = 0;
    auto* events = QAbstractEventDispatcher::instance();
    // The event dispatcher outlives this function, while the callback below uses its local
    // variables. As the context of the connection, the watcher ends it when destroyed, and being
    // declared after turns and before, it goes before they do.
    QObject watcher;
    // The signal comes just before the loop goes to sleep. A sleeping thread uses no processor
    // time, so the difference between two signals is the work of one turn, in milliseconds.
    QObject::connect(events, &QAbstractEventDispatcher::aboutToBlock, &watcher, [&] {
        const double now = cpuTime(CLOCK_THREAD_CPUTIME_ID);
        if (before > 0) turns.push_back(1000 * (now - before));
        before = now;
    });
    auto report = [&](const char* phase, double seconds) {
        // Setting before to 0 drops the turn under way when a phase begins, which would mix in
        // work from outside it.
        turns.clear(), before = 0, pictures = 0;
        const double cpu = cpuTime(CLOCK_PROCESS_CPUTIME_ID), began = monotonicTime();
        waitSeconds(seconds);
        const double took = monotonicTime() - began;
        std::sort(turns.begin(), turns.end());
        // Once sorted, the entry at 99 % is the turn that nearly all others stay below, and the
        // last is the longest. Of 200 turns these are numbers 198 and 199, counted from 0. Without
        // turns both show as 0.
        std::printf("  %-8s %-10s %8.1f /s %8.1f cores %6.1f, %6.1f ms", name, phase, pictures / took, (cpuTime(CLOCK_PROCESS_CPUTIME_ID) - cpu) / took,
                    turns.empty() ? 0 : turns[turns.size() * 99 / 100], turns.empty() ? 0 : turns.back());
    };
    report("looking", 3);
    std::printf("   first picture after %.2f s\n", first);
    screen.session.recordTapped();
    report("recording", 10);
    std::printf("   %lld frames kept\n", static_cast<long long>(screen.controller.frameSaver.currentFrameIndex));

    // The time of the frame current at the press is remembered, because pictures already on their
    // way can't show the effect of the key. Only a picture with a later time ends the wait.
    const double pressed = monotonicTime(), time = screen.controller.session->currentFrame()->time;
    QKeyEvent key(QEvent::KeyPress, Qt::Key_E, Qt::NoModifier);
    QCoreApplication::sendEvent(&view, &key);
    processUntil([&] { return shown > time; });
    const double seen = monotonicTime() - pressed, stopped = monotonicTime();
    // The second tap ends the recording. Saving is over when scanSaved() has handed over the scan,
    // and the clock runs from before the tap.
    screen.session.recordTapped();
    processUntil([&] { return screen.saved != nullptr; });
    std::printf("  %-8s a key shows after %.0f ms, the scan is saved after %.1f s\n", name, seen * 1000, monotonicTime() - stopped);
}

void run() {
    TemporaryFolder documents;
    // Scans recorded here land in the temporary folder. The setting is cleared at the end, before
    // that folder is deleted.
    setDocumentsFolder(documents.path());
    AppSettings::hasSeenCoverDotsMessage.set(true);
    // Static, because Qt's application object needs the argument count and list to stay valid as
    // long as it lives. The list ends with a null pointer, as for main().
    static int count = 1;
    static char program[] = "orvalis_bench", *arguments[] = {program, nullptr};
    Window window(count, arguments);
    window.show();
    std::printf("  %-8s %-10s %11s %14s %17s\n", "", "", "pictures", "busy", "turns 99 %, all");
    measure(window, "room", ScanMode::LowRes, "LowRes");
    measure(window, "table", ScanMode::HighRes, "HighRes");
    setDocumentsFolder({});
}
}

// A constant at namespace scope is private to its file unless it was first declared extern. This
// line lets other files link to it.
extern const Benchmark livePicture;
const Benchmark livePicture{"live", "the capture in the window: pictures a second, free cores, a key's way to the screen", run};
