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

static std::string stillJumps(size_t after) { return "The sensor seems to have jumped after photograph " + std::to_string(after); }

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
    const Poses inUse = posesOf(records_.photographed);
    const std::vector<ClosedJump> jumps = closedJumps(inUse, poses);
    // So few neighbours reach across a jump that all of them must judge it, also those that the solver had.
    std::vector<ImagePair> across;
    std::ranges::copy_if(solved_, std::back_inserter(across), [&](const ImagePair& pair) {
        const size_t first = size_t(pair.image_index0), second = size_t(pair.image_index1);
        auto between = [&](const ClosedJump& jump) { return first < jump.after && jump.after <= second; };
        return second - first <= pairedNeighbours && std::ranges::any_of(jumps, between);
    });
    auto earlier = inUse_, later = now;
    std::ranges::copy(misfits(views_, across, inUse, scale_), std::back_inserter(earlier));
    std::ranges::copy(misfits(views_, across, poses, scale_), std::back_inserter(later));
    const FitChange change(earlier, later, scale_), step(latest_, now, scale_);
    logFormat("[poses] Of %zu pairs %zu are better and %zu worse than in use, %zu and %zu than before; misfit %.1f mm instead of %.1f mm",
              change.pairs, change.better, change.worse, step.better, step.worse, change.after * 1000, change.before * 1000);
    allFit_ = allFit_ || (change.pairs && !change.worse && jumps.empty());
    if (step.better < step.worse) return;
    goOnFrom(poses), latest_ = now;
    if (!change.isBetter() && (!jumped_ || change.worse)) return;   // before bare walls hardly a pair tells of a jump
    best_ = Best{poses, now, found};
    best_->report.of = frames_.size(), best_->report.gapBefore = change.before, best_->report.gapAfter = change.after;
    best_->report.jumps = jumps;
}

void PoseRun::settle(const Job& job) {
    const JointAlignment settled = alignJointly(views_, solved_, posesOf(frames_), closedJumps(posesOf(records_.photographed), posesOf(frames_)), job);
    if (job.cancelled()) return;
    logFormat("[poses] %zu of %zu pairs hold the cameras", settled.pairs.size(), solved_.size());
    offer(settled.poses, reportOn(settled.pairs));
    // Real poses always gain somewhere, and that success must not hide it.
    if (const auto after = best_ ? openJump(views_, best_->poses) : std::nullopt) job.note(stillJumps(*after) + ", and that stays open");
}

Result<PoseReport> PoseRun::finish(const std::string& outputFolder) {
    if (const auto after = best_ ? std::nullopt : openJump(views_, posesOf(records_.photographed)))
        return Failure{stillJumps(*after) + ". " + noBetterPoses};
    if (!best_) return Failure{allFit_ ? "The poses can't be made better: the photographs fit together already." : noBetterPoses};
    RefinedPoses refined;
    for (const Eigen::Matrix4d& pose : best_->poses) refined.push_back(pose.cast<float>());
    if (auto written = records_.write(std::move(refined), outputFolder, best_->report); !written) return written.failure();
    return best_->report;
}
