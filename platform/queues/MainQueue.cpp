#include "platform/queues/MainQueue.h"

#include <algorithm>
#include <atomic>
#include <chrono>

namespace {
const std::thread::id mainThread = std::this_thread::get_id();  // set before main() begins
std::atomic<bool> manual = false;
std::atomic<double> manualTime = 0;
std::atomic<double> ahead = 0;  // what manual clocks ran ahead; afterwards time goes on from there

double steadyTime() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}
}

double monotonicTime() { return manual ? manualTime.load() : steadyTime() + ahead; }

ManualClock::ManualClock() {
    manualTime = monotonicTime();
    manual = true;
}

ManualClock::~ManualClock() {
    ahead = std::max(ahead.load(), manualTime - steadyTime());
    manual = false;
}

void ManualClock::advance(double seconds) {
    MainQueue& queue = MainQueue::shared();
    double end = manualTime + seconds;
    for (;;) {
        queue.runDue();
        std::unique_lock lock(queue.mutex_);
        if (queue.waiting_.empty() || queue.waiting_.front().due > end) break;
        manualTime = queue.waiting_.front().due;
    }
    manualTime = end;
}

MainQueue& MainQueue::shared() {
    static auto* queue = new MainQueue;  // background work may post until the very end
    return *queue;
}

bool MainQueue::isMainThread() { return std::this_thread::get_id() == mainThread; }

Timer MainQueue::after(double seconds, Work work) {
    Timer timer;
    timer.cancelled_ = std::make_shared<bool>(false);
    std::function<void()> waker;
    {
        std::lock_guard lock(mutex_);
        waiting_.push_back({monotonicTime() + std::max(seconds, 0.0), count_++, std::move(work), timer.cancelled_});
        std::push_heap(waiting_.begin(), waiting_.end(), later);
        waker = waker_;
    }
    added_.notify_one();
    if (waker) waker();
    return timer;
}

bool MainQueue::runDue() {
    bool ran = false;
    for (;;) {
        std::unique_lock lock(mutex_);
        if (waiting_.empty() || waiting_.front().due > monotonicTime()) return ran;
        std::pop_heap(waiting_.begin(), waiting_.end(), later);
        Entry entry = std::move(waiting_.back());
        waiting_.pop_back();
        lock.unlock();
        if (*entry.cancelled) continue;
        entry.work();
        ran = true;
    }
}

std::optional<double> MainQueue::untilNext() {
    std::lock_guard lock(mutex_);
    if (waiting_.empty()) return {};
    return std::max(0.0, waiting_.front().due - monotonicTime());
}

void MainQueue::runUntil(const std::function<bool()>& finished) {
    for (;;) {
        runDue();
        if (finished()) return;
        std::unique_lock lock(mutex_);
        // Looks up at least ten times a second, since `finished` may turn true without any work.
        double wait = waiting_.empty() ? 0.1 : std::min(0.1, waiting_.front().due - monotonicTime());
        if (wait > 0) added_.wait_for(lock, std::chrono::duration<double>(wait));
    }
}

void MainQueue::setWaker(std::function<void()> waker) {
    std::lock_guard lock(mutex_);
    waker_ = std::move(waker);
}
