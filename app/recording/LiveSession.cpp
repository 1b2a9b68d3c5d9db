/*
 * Opens a sensor in the background, installs it as the controller's session and then drives it
 * from the main queue. Each tick takes one step of the driver and schedules the next, paced by
 * clock_, until the session is hidden. A tap on record that comes too early is kept in
 * recordsNext_ and carried out by a later tick.
 */
#include "app/recording/LiveSession.h"

namespace capture {
namespace {
constexpr double frameInterval = 1.0 / 30, lookingAgain = 0.1;   // seconds
}

LiveSession::LiveSession(CaptureController& controller) : controller_(controller) {}

// The scheduled tick holds a bare this.
LiveSession::~LiveSession() { next_.cancel(); }

void LiveSession::use(const Sensor& sensor, std::function<void(const Result<void>&)> done) {
    const auto busy = [this] { return controller_.isRecording() || controller_.isSaving(); };
    const Failure refusal{"The sensor can't change while a scan is recorded or saved"};
    if (busy()) {
        if (done) done(refusal);
        return;
    }
    // Numbers the requests: if B is chosen while A still opens, A returns with an old number and
    // is dropped without a call of its done.
    const int number = ++requests_;
    opening_ = true, recordsNext_ = false;
    // With a driver running, the old sensor stays the current one until the new one has opened.
    if (!driver_) sensor_ = sensor;
    if (changed) changed();
    runInBackground(Priority::UserInitiated, [=, this, alive = std::weak_ptr(alive_), steering = steering_] {
        // Shared because the lambda below copies what it captures, and the source inside can't be
        // copied.
        auto source = std::make_shared<Result<std::unique_ptr<ar::FrameSource>>>(sensor.open({.steering = steering}, true));
        MainQueue::shared().post(alive, [=, this] {
            if (number != requests_) return;   // another was chosen meanwhile
            opening_ = false;
            Result<void> result;
            if (!*source) result = source->failure();
            else if (busy()) result = refusal;
            else {
                sensor_ = sensor;
                install(std::move(**source));
            }
            if (!result) recordsNext_ = false;
            if (changed) changed();
            if (done) done(result);
        });
    });
}

void LiveSession::install(std::unique_ptr<ar::FrameSource> source) {
    controller_.renderer.finish();
    controller_.session = std::make_unique<ar::Session>(std::move(source));
    driver_.emplace(controller_, SessionDriver::Options{.live = keepsPace_, .records = false});
    controller_.viewWillAppear();
    steering_->reset();
    ended_ = failed_ = false;
    // The moment at which the driver's time was 0; tick derives from it when a frame is due.
    clock_ = monotonicTime();
    schedule(0);
}

void LiveSession::setShown(bool shown) {
    if (std::exchange(shown_, shown) == shown) return;
    next_.cancel();
    if (!shown) recordsNext_ = false;
    if (!shown || !driver_) return;
    // Time spent hidden doesn't count: with the driver at 12 s, the clock is set to 12 s ago.
    clock_ = monotonicTime() - driver_->time();
    schedule(0);
}

void LiveSession::recordTapped(std::function<void(const Result<void>&)> opened) {
    const bool waits = opening_ || controller_.controls().recordButtonBusy;
    // Passed straight on when it stops a recording or when there is nothing to wait for.
    if (controller_.isRecording() || !(ended_ || waits || recordsNext_)) return controller_.recordTapped();
    // A second tap takes back the waiting one. After an end the sensor is opened anew; use clears
    // recordsNext_, so it is set afterwards, and stays false if use refused.
    if (recordsNext_) recordsNext_ = false;
    else if (ended_) use(Sensor(sensor_), std::move(opened)), recordsNext_ = opening_;
    else recordsNext_ = true;
    if (changed) changed();
}

// Replaces the tick that was waiting, so there is at most one. While hidden none is scheduled, and
// setShown starts them again.
void LiveSession::schedule(double seconds) {
    next_.cancel();
    if (shown_) next_ = MainQueue::shared().after(keepsPace_ ? seconds : 1e-4, [this] { tick(); });
}

void LiveSession::tick() {
    if (failed_ && controller_.session->failure().empty()) {   // the user has started it again
        ended_ = failed_ = false;
        clock_ = monotonicTime();
        if (changed) changed();
    }
    if (ended_) {
        controller_.refresh();   // the picture still follows the settings
        return schedule(lookingAgain);
    }
    const auto step = driver_->step();
    // No frame was due to the controller yet, so it asks again in 2 ms.
    if (step == SessionDriver::Step::Held) return schedule(0.002);
    if (step == SessionDriver::Step::Ended) {
        ended_ = true, failed_ = !controller_.session->failure().empty(), recordsNext_ = false;
        if (controller_.isRecording()) controller_.toggleRecording(false);
        if (changed) changed();
        return schedule(lookingAgain);
    }
    if (recordsNext_ && !controller_.controls().recordButtonBusy) {
        recordsNext_ = false;
        controller_.recordTapped();
        // This frame was stepped to before the recording began, so a replay would lack it.
        const ar::FramePtr first = controller_.session->currentFrame();
        if (controller_.isRecording() && first->recorded) controller_.processFrame(first);   // it counts too
    }
    const double now = monotonicTime(), due = clock_ + driver_->time() + frameInterval;
    // With clock_ at 100 and the driver at 2 s, the next frame is due at 102.033. At 102.2 it is
    // 0.167 late, so the clock moves on by that much; lateness up to 0.1 is caught up by shorter
    // waits.
    if (now > due + 0.1) clock_ += now - due;   // what was missed isn't made up for
    schedule(due - now);
}

}
