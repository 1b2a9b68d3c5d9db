#pragma once

#include "app/recording/CaptureController.h"

namespace capture {

/// Leads a session through a capture: takes its frames, hands them to the controller, starts the recording once
/// tracking is good, and stops it in the end. A window calls `step` for each frame that is due; a program without one calls `run`:
///     SessionDriver driver(controller, {.seconds = 20});
///     driver.run([] { return true; });
class SessionDriver {
public:
    struct Options {
        bool live = false;         ///< keeps the sensor's pace; else each frame waits until it is drawn and fused
        bool records = true;       ///< starts one recording by itself
        bool checksDisk = true;    ///< asks before it records on a disk that is nearly full
        double seconds = 0;        ///< how much of the session to take; 0: until the source ends
    };
    enum class Step {
        Frame,   ///< took one
        Held,    ///< took none, since the disk must catch up first
        Ended,   ///< there are no more, or the recording that it started has ended
    };

    /// The session must have been run by `viewWillAppear`, and lives longer.
    SessionDriver(CaptureController& controller, Options options);

    Step step();
    /// All steps while `goesOn` says so, then `finish`.
    void run(const std::function<bool()>& goesOn);
    /// Stops a running recording, and returns when it is saved or couldn't be.
    void finish();

    double time() const { return time_; }        ///< of the last frame, on the session's clock
    bool hasStarted() const { return started_; }

private:
    CaptureController& controller_;
    Options options_;
    double time_ = 0;
    bool started_ = false;
};

}
