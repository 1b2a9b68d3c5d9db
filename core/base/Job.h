#pragma once

#include <functional>
#include <memory>
#include <string>

/// Progress, cancelling and the reason of a failure of one long piece of work.
/// A Job is a handle: copies and parts share one state and may be used from any thread.
/// Stages take it as their last argument, `const Job& job = {}`.
class Job {
public:
    using Progress = std::function<void(float fraction)>;
    using Notes = std::function<void(const std::string& sentence)>;

    Job();
    /// `progress` hears rising fractions from 0 to 1, one call at a time, on whichever thread works.
    /// `notes` hears what the user should know of work that goes on.
    /// `stopped` may cancel the work from outside, such as a signal does. It is asked often, from any thread.
    explicit Job(Progress progress, Notes notes = {}, std::function<bool()> stopped = {});

    /// Tells how much is done. False once the work should stop: `if (!job.report(i / n)) return …;`
    bool report(float fraction) const;

    void cancel() const;
    bool cancelled() const;

    /// Keeps the sentence that says why the work failed; the first one counts.
    void fail(std::string reason) const;
    /// Empty while nothing failed; "Cancelled" after a cancelled run that named no other reason.
    std::string reason() const;

    /// Tells the user something that doesn't stop the work, each sentence once: "3 of 120 frames left out".
    void note(const std::string& sentence) const;

    /// A job for a step of this one, whose 0 to 1 is this job's `from` to `to`.
    Job part(float from, float to) const;

    /// A job for a step that may fail without failing this one: progress and cancelling are shared, the reason isn't.
    Job separate() const;

private:
    struct State;
    struct Reason;
    std::shared_ptr<State> state_;
    std::shared_ptr<Reason> reason_;
    float from_ = 0, to_ = 1;
};
