/*
 * Runs the jobs of MainQueue inside Qt's event loop, woken by posts and by a timer for the next
 * one due.
 */
#include "app/shell/MainLoop.h"

#include "platform/queues/MainQueue.h"

#include <cmath>

void MainLoop::start() {
    static auto* loop = new MainLoop;  // never deleted: other threads may post until the very end
    loop->run();
}

MainLoop::MainLoop() {
    next_.setSingleShot(true);
    next_.setTimerType(Qt::PreciseTimer);
    connect(&next_, &QTimer::timeout, this, &MainLoop::run);
    MainQueue::shared().setWaker([this] {
        // Many posts before the next run() share one queued call.
        if (!called_.exchange(true)) QMetaObject::invokeMethod(this, &MainLoop::run, Qt::QueuedConnection);
    });
}

void MainLoop::run() {
    // Cleared before the jobs run, so that a post during them wakes the loop again.
    called_ = false;
    MainQueue::shared().runDue();
    // Rounded up so as not to wake too early; the cap keeps the milliseconds within an int.
    if (auto seconds = MainQueue::shared().untilNext()) next_.start(int(std::ceil(std::min(*seconds, 1e6) * 1000)));
    else next_.stop();
}
