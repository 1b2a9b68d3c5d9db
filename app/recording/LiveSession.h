#pragma once

#include "app/recording/Sensor.h"
#include "app/recording/SessionDriver.h"

#include <functional>
#include <memory>
#include <optional>

namespace capture {

/// Keeps a controller's session going in a window, at the sensor's pace, on the main queue:
///     CaptureController controller(std::make_unique<ar::Session>(ar::noSource()), view);
///     LiveSession live(controller);
///     live.use({.scene = "table"});
/// Opening a sensor takes up to a second, on a worker; the last picture stays meanwhile.
class LiveSession {
public:
    explicit LiveSession(CaptureController& controller);
    ~LiveSession();

    /// Changes the sensor. `done` hears on the main thread how that went; after a failure the old one goes on.
    /// Refused while a recording runs or is saved.
    void use(const Sensor& sensor, std::function<void(const Result<void>&)> done = {});
    const Sensor& sensor() const { return sensor_; }   ///< the one in use, or being opened as the first
    bool isOpening() const { return opening_; }

    /// Hands on the sensor; without effect on a replay.
    ar::Steering& steering() { return *steering_; }
    CaptureController& controller() { return controller_; }

    /// The window shows something else, or nothing: the session pauses, a recording with it, and both go on afterwards.
    void setShown(bool shown);
    bool isShown() const { return shown_; }

    /// A replay has come to its end and stands on its last frame. A recording was stopped then.
    bool hasEnded() const { return ended_; }
    /// The record button. A replay that has ended begins again first; `opened` hears whether it could. While the sensor
    /// still finds its way the recording waits for it, and a second tap takes it back.
    void recordTapped(std::function<void(const Result<void>&)> opened = {});
    bool isRecordingNext() const { return recordsNext_; }

    /// For tests: no waiting between frames.
    void setKeepsPace(bool keepsPace) { keepsPace_ = keepsPace; }
    /// Called on the main thread when what the functions above tell has changed.
    std::function<void()> changed;

private:
    void install(std::unique_ptr<ar::FrameSource> source);
    void schedule(double seconds);
    void tick();

    CaptureController& controller_;
    const std::shared_ptr<ar::Steering> steering_ = std::make_shared<ar::Steering>();
    std::optional<SessionDriver> driver_;
    Sensor sensor_;
    int requests_ = 0;
    bool opening_ = false, shown_ = true, ended_ = false, failed_ = false, keepsPace_ = true, recordsNext_ = false;
    double clock_ = 0;      ///< the main clock at the session's second 0
    Timer next_;
    std::shared_ptr<bool> alive_ = std::make_shared<bool>();
};

}
