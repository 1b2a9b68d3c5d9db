#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

enum class Priority { UserInitiated, Default, Utility, Background };

/// Runs `work` on another thread, the more urgent first. Work still waiting when the program ends is dropped;
/// what runs by then is waited for. An exception ends the work with a line in the log.
void runInBackground(Priority priority, std::function<void()> work);
/// Returns when all of that work is done.
void waitForBackground();

/// Runs work one after another on a thread of its own.
class SerialQueue {
public:
    SerialQueue() = default;
    /// Finishes everything that was handed in.
    ~SerialQueue();
    SerialQueue(const SerialQueue&) = delete;

    void async(std::function<void()> work);
    /// Runs `work` after everything handed in before, and returns when it is done. On the queue's own thread it runs at once.
    void sync(const std::function<void()>& work);
    /// Returns when everything handed in before is done.
    void wait() { sync([] {}); }
    size_t pending() const;

private:
    void run();

    mutable std::mutex mutex_;
    std::condition_variable added_;
    std::deque<std::function<void()>> waiting_;
    bool busy_ = false, ending_ = false;
    std::thread thread_;
};
