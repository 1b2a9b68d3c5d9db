#include "core/BundleAdjustment/BundleAdjustment.h"

#include "core/BundleAdjustment/OptimizePoses.h"
#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/Photographs.h"
#include "core/mvicp/PoseRun.h"

#include <algorithm>
#include <atomic>
#include <set>

namespace fs = std::filesystem;

namespace {
constexpr size_t fewestKeypoints = 100;

/// The pairs worth matching: places seen again, then neighbours in the sequence.
std::vector<ImagePair> get_candidate_pairs(std::vector<ImagePair> pairs, const std::vector<uint8_t>& usable) {
    const std::set<ImagePair> seenAgain(pairs.begin(), pairs.end());
    int before = -1;
    for (int i = 0; i < int(usable.size()); ++i) {
        if (!usable[size_t(i)]) continue;
        if (before >= 0 && !seenAgain.contains({before, i})) pairs.push_back({before, i});
        before = i;
    }
    return pairs;
}

/// The poses that matched keypoints ask for. Fails when too little is found again.
Result<Poses> bundle_adjustment(const std::vector<FrameData>& frames, const BundleAdjustmentOptions& options, PoseReport& report,
                                const Job& job) {
    std::vector<KeypointData> keypoints(frames.size());
    forEachPhotograph(frames, [&](size_t i, Pixels8& photograph) {
        keypoints[i] = detect_keypoints(int(i), frames[i], photograph, options.sensorOffset, options.pictures);
    }, job.part(0, 0.6f));
    if (job.cancelled()) return Failure::cancelled();
    std::vector<uint8_t> usable(frames.size());
    for (size_t i = 0; i < frames.size(); ++i) {
        usable[i] = keypoints[i].keypoints.size() >= fewestKeypoints;
        if (usable[i]) ++report.photographs;
        else keypoints[i] = {};
    }
    if (report.photographs < 2) return Failure{"Fewer than two photographs show enough detail to find the same spots again"};

    const auto seenAgain = find_overlapping_edges(frames, usable, options.sensorOffset, job.part(0.6f, 0.75f));
    const auto pairs = get_candidate_pairs(seenAgain, usable);
    std::vector<std::vector<KeypointMatch>> found(pairs.size());
    std::atomic<int> done = 0;
    const Job matching = job.part(0.75f, 0.95f);
    parallelFor(pairs.size(), [&](size_t i) {
        if (job.cancelled()) return;
        found[i] = match_keypoints(pairs[i], frames, keypoints);
        if (!options.pictures.empty() && !found[i].empty()) drawMatches(pairs[i], frames, keypoints, found[i], options.pictures);
        matching.report(float(++done) / float(pairs.size()));
    });
    if (job.cancelled()) return Failure::cancelled();
    std::vector<KeypointMatch> matches;
    for (size_t i = 0; i < pairs.size(); ++i) {
        matches.insert(matches.end(), found[i].begin(), found[i].end());
        if (found[i].empty()) continue;
        ++report.pairs;
        if (i < seenAgain.size()) ++report.placesSeenAgain;
    }
    if (matches.empty()) return Failure{"No two photographs show the same spots"};

    Poses refined;
    const BAReturnInfo info = optimize_poses(frames, matches, keypoints, refined, job);
    if (job.cancelled()) return Failure::cancelled();
    if (!info.success) {
        char text[160];
        std::snprintf(text, sizeof text, "Bundle Adjustment might have not worked so well:  Initial: %.3f  Final %.3f ", info.initial_cost, info.final_cost);
        return Failure{text};
    }
    return refined;
}
}

Result<PoseReport> run_bundle_adjustment(const std::string& scanFolder, const std::string& outputFolder, const BundleAdjustmentOptions& options, const Job& job) {
    try {
        auto run = PoseRun::begin(scanFolder, options.sensorOffset, job.part(0, 0.15f));
        if (!run) return run.failure();
        PoseReport found;
        const auto adjusted = bundle_adjustment(run->frames(), options, found, job.part(0.15f, 0.8f));
        if (adjusted) run->offer(*adjusted, found);
        else logLine("[BA] " + adjusted.reason());
        run->settle(job.part(0.8f, 0.98f));
        if (job.cancelled()) return Failure::cancelled();
        auto report = run->finish(outputFolder);
        job.report(1);
        return report;
    } catch (const std::exception& error) {
        return Failure{std::string("The poses can't be optimized: ") + error.what()};
    }
}
