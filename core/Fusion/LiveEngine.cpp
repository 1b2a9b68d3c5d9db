#include "core/Fusion/LiveEngine.h"

#include "core/base/Log.h"

SerialWorker::SerialWorker() : thread_([this] { work(); }) {}

SerialWorker::~SerialWorker() {
    {
        std::lock_guard lock(mutex_);
        ending_ = true;
    }
    changed_.notify_all();
    thread_.join();
}

void SerialWorker::run(std::function<void()> task) {
    {
        std::lock_guard lock(mutex_);
        tasks_.push_back(std::move(task));
        ++given_;
    }
    changed_.notify_all();
}

void SerialWorker::finish() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this, last = given_] { return done_ >= last; });
}

void SerialWorker::work() {
    std::unique_lock lock(mutex_);
    for (;;) {
        changed_.wait(lock, [&] { return ending_ || !tasks_.empty(); });
        if (tasks_.empty()) return;
        const std::function<void()>& task = tasks_.front();
        lock.unlock();
        try {
            task();
        } catch (const std::exception& error) {
            logFormat("[Fusion] %s", error.what());
        }
        lock.lock();
        tasks_.pop_front();
        ++done_;
        changed_.notify_all();
    }
}

void LiveEngine::setup(const FusionSetupArgs& args) { setup_ = args; }

bool LiveEngine::beginFrame(const Eigen::Matrix4f& worldFromCamera) {
    return worldFromCamera.allFinite() && !integrating_.exchange(true);
}

void LiveEngine::runFrame(std::function<void()> task) {
    worker_.run([this, task = std::move(task)] {
        struct End {
            std::atomic<bool>& flag;
            ~End() { flag = false; }
        } end{integrating_};
        task();
    });
}

void LiveEngine::runAndWait(std::function<void()> task) {
    worker_.run(std::move(task));
    worker_.finish();
}

void LiveEngine::surfacePrediction(const Eigen::Matrix4f& worldFromCamera) {
    if (!worldFromCamera.allFinite() || rendering_.exchange(true)) return;
    worker_.run([this, worldFromCamera] {
        struct End {
            std::atomic<bool>& flag;
            ~End() { flag = false; }
        } end{rendering_};
        if (!volume().numBlocks()) return;
        const Eigen::Matrix4f pose = volumeFromCamera(worldFromCamera);
        raycast(volume(), camera().scaledTo(setup_.render_width, setup_.render_height), pose, seen_);
        paintSurface(seen_, setup_.render_width, pose, float(leastWeight()), colors_);
        std::lock_guard lock(picture_);
        show(colors_);
    });
}
