#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

/// Seconds on a clock that never jumps.
double monotonicTime();

/// For tests: stops that clock until `advance` moves it on, which runs the main queue's work at its due times.
class ManualClock {
public:
    ManualClock();
    ~ManualClock();
    void advance(double seconds);
};

/// Work that was scheduled once. A handle: dropping it changes nothing.
class Timer {
public:
    Timer() = default;
    /// The work will not run. Harmless when it already did.
    void cancel() { if (cancelled_) *cancelled_ = true; }

private:
    friend class MainQueue;
    std::shared_ptr<bool> cancelled_;  ///< used on the main thread only
};

/// Runs work on the main thread, in order of time. Whoever owns the main thread keeps it going:
/// a command by `runUntil`, the window's loop by `setWaker` and `runDue`.
class MainQueue {
public:
    using Work = std::function<void()>;

    static MainQueue& shared();
    static bool isMainThread();

    void post(Work work) { after(0, std::move(work)); }
    template <class Owner> void post(Owner owner, Work work) { after(0, std::move(owner), std::move(work)); }
    /// Runs `work` once, `seconds` from now.
    Timer after(double seconds, Work work);
    /// The same, unless `owner` is gone by then: a weak_ptr, or another pointer that empties itself such as QPointer.
    template <class Owner>
    Timer after(double seconds, Owner owner, Work work) {
        return after(seconds, [owner = std::move(owner), work = std::move(work)] { if (isThere(owner)) work(); });
    }

    /// Runs all that is due, including what that work posts for now at once; returns whether anything ran.
    bool runDue();
    /// Seconds until the next work is due, 0 when it is late; nothing when none waits.
    std::optional<double> untilNext();
    /// Works and waits until `finished`, which is asked after each round.
    void runUntil(const std::function<bool()>& finished);
    /// `waker` is called on any thread when work was added, so that another loop can look at `untilNext` again.
    void setWaker(std::function<void()> waker);

private:
    friend class ManualClock;
    struct Entry {
        double due;
        uint64_t number;  ///< equal times run in the order of posting
        Work work;
        std::shared_ptr<bool> cancelled;
    };
    template <class Owner> static bool isThere(const Owner& owner) { return bool(owner); }
    template <class T> static bool isThere(const std::weak_ptr<T>& owner) { return !owner.expired(); }
    static bool later(const Entry& a, const Entry& b) { return a.due != b.due ? a.due > b.due : a.number > b.number; }

    std::mutex mutex_;
    std::condition_variable added_;
    std::vector<Entry> waiting_;  ///< a heap, the next on top
    uint64_t count_ = 0;
    std::function<void()> waker_;
};
