#include "platform/queues/BackgroundQueue.h"

#include "core/base/Log.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <future>
#include <malloc.h>
#include <vector>

namespace {
void runGuarded(const std::function<void()>& work) {
    try {
        work();
    } catch (const std::exception& error) {
        logFormat("[queues] work ended early: %s", error.what());
    }
}

class Pool {
public:
    Pool() {
        size_t count = std::max(4u, std::thread::hardware_concurrency());
        for (size_t i = 0; i < count; ++i) threads_.emplace_back([this] { run(); });
    }

    ~Pool() {
        {
            std::lock_guard lock(mutex_);
            ending_ = true;
        }
        added_.notify_all();
        for (std::thread& thread : threads_) thread.join();
    }

    void add(Priority priority, std::function<void()> work) {
        {
            std::lock_guard lock(mutex_);
            waiting_[size_t(priority)].push_back(std::move(work));
        }
        added_.notify_one();
    }

    void wait() {
        std::unique_lock lock(mutex_);
        idle_.wait(lock, [this] { return !working_ && std::all_of(waiting_.begin(), waiting_.end(), [](auto& queue) { return queue.empty(); }); });
    }

    static Pool& shared() {
        static Pool pool;
        return pool;
    }

private:
    void run() {
        std::unique_lock lock(mutex_);
        for (;;) {
            auto next = std::find_if(waiting_.begin(), waiting_.end(), [](auto& queue) { return !queue.empty(); });
            if (ending_) return;
            if (next == waiting_.end()) {
                added_.wait(lock);
                continue;
            }
            std::function<void()> work = std::move(next->front());
            next->pop_front();
            ++working_;
            lock.unlock();
            const auto begun = std::chrono::steady_clock::now();
            runGuarded(work);
            work = nullptr;  // what it holds ends before the lock is taken
            // Long work may leave gigabytes, and malloc keeps them for the sake of the renderer, which needs its own (Renderer.cpp).
            if (std::chrono::steady_clock::now() - begun > std::chrono::seconds(1)) malloc_trim(0);
            lock.lock();
            if (!--working_) idle_.notify_all();
        }
    }

    std::mutex mutex_;
    std::condition_variable added_, idle_;
    int working_ = 0;
    std::array<std::deque<std::function<void()>>, 4> waiting_;
    bool ending_ = false;
    std::vector<std::thread> threads_;
};
}

void runInBackground(Priority priority, std::function<void()> work) { Pool::shared().add(priority, std::move(work)); }

void waitForBackground() { Pool::shared().wait(); }

SerialQueue::~SerialQueue() {
    {
        std::lock_guard lock(mutex_);
        ending_ = true;
    }
    added_.notify_all();
    if (thread_.joinable()) thread_.join();
}

void SerialQueue::async(std::function<void()> work) {
    std::lock_guard lock(mutex_);
    waiting_.push_back(std::move(work));
    if (!thread_.joinable()) thread_ = std::thread([this] { run(); });
    added_.notify_one();
}

void SerialQueue::sync(const std::function<void()>& work) {
    std::unique_lock lock(mutex_);
    bool own = thread_.get_id() == std::this_thread::get_id();
    lock.unlock();
    if (own) return work();
    std::packaged_task<void()> task(work);  // carries an exception back to the caller
    auto done = task.get_future();
    async([&] { task(); });
    done.get();
}

size_t SerialQueue::pending() const {
    std::lock_guard lock(mutex_);
    return waiting_.size() + busy_;
}

void SerialQueue::run() {
    std::unique_lock lock(mutex_);
    for (;;) {
        if (waiting_.empty()) {
            if (ending_) return;
            added_.wait(lock);
            continue;
        }
        std::function<void()> work = std::move(waiting_.front());
        waiting_.pop_front();
        busy_ = true;
        lock.unlock();
        runGuarded(work);
        work = nullptr;
        lock.lock();
        busy_ = false;
    }
}
