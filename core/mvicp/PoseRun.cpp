#include "core/mvicp/PoseRun.h"

#include "core/base/Log.h"
#include "core/geometry/PairsInView.h"
#include "core/mvicp/JointAlignment.h"
#include "core/mvicp/Jumps.h"

#include <algorithm>
#include <set>

static PoseReport reportOn(const std::vector<ImagePair>& pairs) {
    PoseReport found;
    std::set<int> held;
    for (const ImagePair& pair : pairs) {
        held.insert({pair.image_index0, pair.image_index1});
        found.placesSeenAgain += pair.image_index1 - pair.image_index0 > pairedNeighbours;
    }
    found.photographs = held.size(), found.pairs = pairs.size();
    return found;
}

Result<PoseRun> PoseRun::begin(const std::string& scanFolder, bool sensorOffset, const Job& job) {
    PoseRun run(ScanRecords(scanFolder, job), {.sensorOffset = sensorOffset});
    if (auto usable = run.records_.check(); !usable) return usable.failure();
    run.views_ = fitViews(run.frames_, run.scale_, job.part(0, 0.7f));
    if (job.cancelled()) return Failure::cancelled();
    const auto unread = std::count_if(run.views_.begin(), run.views_.end(), [](const FitView& view) { return view.empty(); });
    if (size_t(unread) + 2 > run.views_.size()) return Failure{"Fewer than two photographs of the scan can be read"};
    if (unread) job.note(std::to_string(unread) + " of " + std::to_string(run.views_.size()) + " photographs or their depth can't be read");

    const Poses inUse = posesOf(run.frames_);
    const Poses closed = withoutJumps(run.views_, inUse, job.part(0.7f, 0.9f));
    run.goOnFrom(closed);
    // Places that meet only once a jump is closed count too, and so do those that closing it tears apart.
    const std::vector<ImagePair> near = joined(pairsThatMeet(inUse), pairsThatMeet(closed));
    const std::vector<ImagePair> far = pairsFromElsewhere(run.views_, pairsInView(run.frames_, job.part(0.9f, 1)), closed);
    for (const auto& pairs : {near, far})
        for (size_t i = 0; i < pairs.size(); ++i) (i % 4 ? run.solved_ : run.judged_).push_back(pairs[i]);
    run.inUse_ = misfits(run.views_, run.judged_, inUse, run.scale_);
    run.latest_ = misfits(run.views_, run.judged_, closed, run.scale_);
    run.jumped_ = closed != inUse;
    if (run.jumped_) run.offer(closed, reportOn(joined(near, far)));   // it stays closed, whatever else the run comes to
    if (job.cancelled()) return Failure::cancelled();
    return run;
}

void PoseRun::goOnFrom(const Poses& poses) {
    for (size_t i = 0; i < poses.size(); ++i) frames_[i].camera.setImagePose(poses[i].cast<float>());
}

void PoseRun::offer(const Poses& poses, const PoseReport& found) {
    const auto now = misfits(views_, judged_, poses, scale_);
    const FitChange change(inUse_, now, scale_), step(latest_, now, scale_);
    logFormat("[poses] Of %zu pairs %zu are better and %zu worse than in use, %zu and %zu than before; misfit %.1f mm instead of %.1f mm",
              change.pairs, change.better, change.worse, step.better, step.worse, change.after * 1000, change.before * 1000);
    allFit_ = allFit_ || (change.pairs && !change.worse && !jumped_);
    if (step.better < step.worse) return;
    goOnFrom(poses), latest_ = now;
    if (!change.isBetter()) return;
    best_ = Best{poses, now, found};
    best_->report.of = frames_.size(), best_->report.gapBefore = change.before, best_->report.gapAfter = change.after;
}

void PoseRun::settle(const Job& job) {
    const JointAlignment settled = alignJointly(views_, solved_, posesOf(frames_), job);
    if (!job.cancelled()) offer(settled.poses, reportOn(settled.pairs));
}

Result<PoseReport> PoseRun::finish(const std::string& outputFolder) {
    if (!best_) return Failure{allFit_ ? "The poses can't be made better: the photographs fit together already." : noBetterPoses};
    best_->report.jumps = closedJumps(posesOf(records_.photographed), best_->poses);
    RefinedPoses refined;
    for (const Eigen::Matrix4d& pose : best_->poses) refined.push_back(pose.cast<float>());
    if (auto written = records_.write(std::move(refined), outputFolder, best_->report); !written) return written.failure();
    return best_->report;
}
