/*
 * Works out camera poses from the photographs alone, then decides by the depth whether they may
 * replace those in use. The scene, its bundle of poses and its points are built in a run's folder;
 * the new poses are then measured against the old ones on the same pairs of views. Better poses
 * are kept, and so are those that can't be checked. Equally good ones leave only their points, and
 * worse ones fail the run before anything is handed to the scan.
 */
#include "app/refine/PhotoPoses.h"

#include "app/refine/OptimizePoses.h"
#include "app/storage/ScanRun.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PairsInView.h"
#include "core/scene/Scene.h"
#include "core/sfm/SparsePoints.h"

#include <algorithm>
#include <iterator>

namespace fs = std::filesystem;

namespace {
const std::string folderName = "zol", posesName = "synth_0.out";

/// How the poses of `found` fit the frames, against those in use.
FitChange judged(const std::vector<FrameData>& found, const Poses& before, const FitScale& scale, const Job& job) {
    const Poses after = posesOf(found);
    // Has a place for every frame, so that the indices in the pairs hold across batches, though
    // only the views still needed are filled.
    std::vector<FitView> views(found.size());
    std::vector<std::optional<double>> earlier, later;
    // Places that only the new poses bring together count too: a jump tore them apart.
    const std::vector<ImagePair> near = joined(pairsThatMeet(before), pairsThatMeet(after));
    // Looking for pairs in view takes no share of the progress, which follows the reading below: a
    // batch from view 64 up to 128 of 256 covers 0.25 to 0.5.
    for (const PairBatch& batch : pairBatches(joined(near, pairsInView(found, job.part(0, 0))), found.size(), 64)) {
        const std::vector<FrameData> some(found.begin() + long(batch.begin), found.begin() + long(batch.end));
        const Job reading = job.part(float(batch.begin) / float(found.size()), float(batch.end) / float(found.size()));
        std::ranges::move(fitViews(some, scale, reading), views.begin() + long(batch.begin));
        std::vector<ImagePair> pairs = batch.pairs;
        // The batch also brings pairs that are merely in view. Those outside `near` are dropped
        // here, and come back only if pairsFromElsewhere picks them under the old or the new
        // poses. The binary search needs `near` sorted.
        std::erase_if(pairs, [&](const ImagePair& pair) { return !std::ranges::binary_search(near, pair); });
        for (const Poses* poses : {&before, &after}) pairs = joined(pairs, pairsFromElsewhere(views, batch.pairs, *poses));
        // Both lists are filled from the same pairs in the same order, so that each pair's old
        // misfit can be held against its new one.
        std::ranges::copy(misfits(views, pairs, before, scale), std::back_inserter(earlier));
        std::ranges::copy(misfits(views, pairs, after, scale), std::back_inserter(later));
        // Frees the views that no later batch needs, which keeps memory from growing with the
        // scan.
        for (const size_t view : batch.finished) views[view] = {};
    }
    const FitChange change(earlier, later, scale);
    logFormat("[sfm] Of %zu pairs %zu are better and %zu worse than in use", change.pairs, change.better, change.worse);
    return change;
}

/// What the poses of the bundle would change.
PhotoPoses compared(const Scan& scan, const sfm::Report& report, const fs::path& bundle, const Job& job) {
    PhotoPoses poses{report, {}};
    const std::vector<FrameData> recorded = LoadAll(scan.url);
    std::vector<FrameData> inUse = LoadWithPosesInUse(scan.url), found = recorded;
    takeBundlePoses(bundle, found);
    std::vector<double> moves;
    // Moves are measured from the recorded poses, not from those in use. This has to come before
    // frames are erased, while an index still means the same frame in both lists.
    for (size_t i = 0; i < found.size(); ++i)
        if (!found[i].imagePath.empty()) moves.push_back(double((found[i].camera.position - recorded[i].camera.position).norm()));
    std::ranges::sort(moves);
    // With an even count this is the upper of the two middle moves: of 1, 2, 4 and 9 mm it is 4.
    if (!moves.empty()) poses.medianMove = moves[moves.size() / 2], poses.farthestMove = moves.back();

    auto useless = [](const FrameData& frame) { return frame.imagePath.empty() || frame.depthPath.empty(); };
    std::erase_if(inUse, useless), std::erase_if(found, useless);
    // A single view has nothing to be compared with, so `fit` stays empty and the poses count as
    // unchecked.
    if (found.size() < 2) return poses;
    poses.fit = judged(found, posesOf(inUse), {.sensorOffset = scan.hasDepthOffset()}, job);
    poses.jumps = closedJumps(posesOf(inUse), posesOf(found));
    return poses;
}
}

// Asks for the folder, not for poses in it: it also holds after a run that kept only its points.
// An error while looking counts as no.
bool hasPhotoPoses(const Scan& scan) {
    std::error_code error;
    return fs::is_directory(scan.url / folderName, error);
}

Result<PhotoPoses> findPhotoPoses(const Scan& scan, const Job& job) {
    if (auto recorded = checkRecordedPoses(scan); !recorded) return recorded.failure();
    auto run = ScanRun::begin(scan);
    if (!run) return run.failure();
    const fs::path scene = run->folder() / folderName;
    const auto views = make_scene(scan.url, scene, job.part(0, 0.02f));
    if (!views) return views.failure();
    if (*views == 0) return Failure{"None of the scan's photographs can be used"};
    const auto report = run_sfm(scene, scan.url, scan.hasDepthOffset(), job.part(0.02f, 0.97f));
    if (!report) return report.failure();
    if (bundle2ply(scene / posesName, scene / "sfm_points.ply") != 0) return Failure{"The points can't be written"};

    PhotoPoses poses = compared(scan, *report, scene / posesName, job.part(0.97f, 1));
    // Must come before the verdict, since a cancelled comparison may have read only some of the
    // views.
    if (job.cancelled()) return Failure::cancelled();
    std::vector<std::string> outdated;
    if (!poses.fit || poses.fit->isBetter()) {
        // Corrected poses give way only to poses that were measured to be better, not to unchecked
        // ones.
        if (poses.fit && hasOptimizedPoses(scan)) outdated.push_back("optimized_poses");
    } else {
        if (!poses.fit->isAsGood()) return Failure{noBetterPoses};
        poses.used = false;
        std::error_code error;
        // The new folder takes the place of the earlier one, so the poses just found are taken out
        // and an earlier bundle, if there is one, is carried over. The points were written before
        // and stay.
        fs::remove(scene / posesName, error);
        if (const fs::path earlier = scan.url / folderName / posesName; fs::exists(earlier, error)) copyFile(earlier, scene / posesName);
    }
    if (auto finished = run->finish({folderName}, outdated); !finished) return finished.failure();
    return poses;
}

Result<void> removePhotoPoses(const Scan& scan) {
    if (!hasPhotoPoses(scan)) return Failure{"The scan has no poses from photos"};
    auto run = ScanRun::begin(scan);
    if (!run) return run.failure();
    return run->finish({}, {folderName});
}

std::string describe(const PhotoPoses& poses) {
    char text[200];
    std::snprintf(text, sizeof text, "%zu of %zu photographs found their place, with %zu points, in %.0f s.", poses.found.placed, poses.found.photographs, poses.found.points,
                  poses.found.seconds);
    std::string found = text;
    // Counts each pair of photographs once: 100 of them make 100 * 99 / 2 = 4950. Without compared
    // pairs the sentence is left out.
    if (const size_t all = poses.found.photographs * (poses.found.photographs - 1) / 2; poses.found.compared)
        found += " Compared were " + std::to_string(poses.found.compared) + " of " + std::to_string(all) +
                 " pairs, those that can show the same.";
    if (poses.found.groups > 1)
        found += " No photograph joins the " + std::to_string(poses.found.groups) +
                 " groups that they form; these lie to each other as recorded.";
    // The order matters: poses that aren't used have a fit too, and would otherwise be described
    // as an improvement.
    if (!poses.used) return found + " These poses are only as good as those in use, which stay. The points are kept.";
    if (poses.fit) return found + describeFit(poses.jumps, poses.fit->before, poses.fit->after);
    std::snprintf(text, sizeof text, " The cameras moved by %.1f mm, at most %.1f mm.", poses.medianMove * 1000, poses.farthestMove * 1000);
    return found + text + " Without depth these poses can't be checked, and the recorded ones may be better.";
}
