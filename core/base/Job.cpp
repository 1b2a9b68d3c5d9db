#include "core/base/Job.h"

#include "core/base/Result.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <set>

struct Job::State {
    Progress progress;
    Notes notes;
    std::function<bool()> stopped;
    std::atomic<bool> cancelled{false};
    std::mutex mutex;  // guards what follows, and keeps calls of `progress` apart
    float highest = -1;
    std::set<std::string> noted;
};

struct Job::Reason {
    std::mutex mutex;
    std::string text;
};

Job::Job() : state_(std::make_shared<State>()), reason_(std::make_shared<Reason>()) {}

Job::Job(Progress progress, Notes notes, std::function<bool()> stopped) : Job() {
    state_->progress = std::move(progress);
    state_->notes = std::move(notes);
    state_->stopped = std::move(stopped);
}

bool Job::report(float fraction) const {
    if (state_->progress) {
        float overall = from_ + (to_ - from_) * std::clamp(fraction, 0.f, 1.f);
        std::lock_guard lock(state_->mutex);
        if (overall > state_->highest) {
            state_->highest = overall;
            state_->progress(overall);
        }
    }
    return !cancelled();
}

void Job::cancel() const { state_->cancelled = true; }

bool Job::cancelled() const {
    if (!state_->cancelled && state_->stopped && state_->stopped()) cancel();
    return state_->cancelled;
}

void Job::note(const std::string& sentence) const {
    std::lock_guard lock(state_->mutex);
    if (state_->notes && state_->noted.insert(sentence).second) state_->notes(sentence);
}

void Job::fail(std::string reason) const {
    std::lock_guard lock(reason_->mutex);
    if (reason_->text.empty()) reason_->text = std::move(reason);
}

std::string Job::reason() const {
    std::lock_guard lock(reason_->mutex);
    return reason_->text.empty() && cancelled() ? Failure::cancelled().reason : reason_->text;
}

Job Job::part(float from, float to) const {
    Job part = *this;
    part.from_ = from_ + (to_ - from_) * from;
    part.to_ = from_ + (to_ - from_) * to;
    return part;
}

Job Job::separate() const {
    Job step = *this;
    step.reason_ = std::make_shared<Reason>();
    return step;
}
