#include "app/recording/SessionDriver.h"

#include <chrono>
#include <thread>

namespace capture {

SessionDriver::SessionDriver(CaptureController& controller, Options options) : controller_(controller), options_(options) {
    controller.session->setKeepsPace(options.live);
    controller.frameSaver.leavesCoresFree = options.live;
}

SessionDriver::Step SessionDriver::step() {
    if (controller_.frameSaver.isFull()) return Step::Held;
    if (started_ && !controller_.isRecording()) return Step::Ended;   // the volume was full, or the disk
    const ar::FramePtr frame = controller_.session->next();
    if (!frame) {
        if (const std::string reason = controller_.session->failure(); !reason.empty()) controller_.sessionDidFail(reason);
        return Step::Ended;
    }
    if (options_.seconds > 0 && frame->time > options_.seconds) return Step::Ended;
    time_ = frame->time;
    controller_.processFrame(frame);
    if (options_.records && !started_ && !controller_.isSaving() && frame->tracking == ar::Tracking::Normal) {
        controller_.toggleRecording(options_.checksDisk);
        started_ = controller_.isRecording();
        if (!started_) return Step::Ended;   // refused, and told why
        if (frame->recorded) controller_.processFrame(frame);   // a replay's first frame counts too
    }
    controller_.refresh();
    if (!options_.live) controller_.engines.finish(), controller_.renderer.finish();
    return Step::Frame;
}

void SessionDriver::run(const std::function<bool()>& goesOn) {
    MainQueue& queue = MainQueue::shared();
    const double began = monotonicTime();
    for (Step last = Step::Frame; last != Step::Ended && goesOn();) {
        last = step();
        queue.runDue();
        if (last == Step::Held) std::this_thread::sleep_for(std::chrono::milliseconds(2));
        if (last != Step::Frame || !options_.live) continue;
        bool due = false;
        queue.after(began + time_ + 1.0 / 30 - monotonicTime(), [&] { due = true; });
        queue.runUntil([&] { return due; });
    }
    finish();
}

void SessionDriver::finish() {
    if (controller_.isRecording()) controller_.toggleRecording(false);
    MainQueue::shared().runUntil([&] { return !controller_.isSaving(); });
}

}
