#include "app/refine/PhotoPoses.h"

#include "app/refine/OptimizePoses.h"
#include "app/storage/ScanRun.h"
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

/// How the poses of the bundle fit the frames, against those in use.
std::optional<FitChange> judged(const Scan& scan, const fs::path& bundle, const Job& job) {
    std::vector<FrameData> inUse = LoadWithPosesInUse(scan.url), found = LoadAll(scan.url);
    takeBundlePoses(bundle, found);
    auto useless = [](const FrameData& frame) { return frame.imagePath.empty() || frame.depthPath.empty(); };
    std::erase_if(inUse, useless), std::erase_if(found, useless);
    if (found.size() < 2) return {};
    const FitScale scale{.sensorOffset = scan.hasDepthOffset()};
    const Poses before = posesOf(inUse), after = posesOf(found);
    std::vector<FitView> views(found.size());
    std::vector<std::optional<double>> earlier, later;
    // Places that only the new poses bring together count too: a jump tore them apart.
    std::vector<ImagePair> pairs = pairsThatMeet(before);
    const std::vector<ImagePair> met = pairsThatMeet(after);
    pairs.insert(pairs.end(), met.begin(), met.end());
    auto order = [](const ImagePair& pair) { return std::pair(pair.image_index0, pair.image_index1); };
    std::ranges::sort(pairs, {}, order);
    pairs.erase(std::ranges::unique(pairs, {}, order).begin(), pairs.end());
    for (const PairBatch& batch : pairBatches(pairs, found.size(), 64)) {
        const std::vector<FrameData> some(found.begin() + long(batch.begin), found.begin() + long(batch.end));
        const Job reading = job.part(float(batch.begin) / float(found.size()), float(batch.end) / float(found.size()));
        std::ranges::move(fitViews(some, scale, reading), views.begin() + long(batch.begin));
        std::ranges::copy(misfits(views, batch.pairs, before, scale), std::back_inserter(earlier));
        std::ranges::copy(misfits(views, batch.pairs, after, scale), std::back_inserter(later));
        for (const size_t view : batch.finished) views[view] = {};
    }
    return FitChange(earlier, later, scale);
}
}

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

    PhotoPoses poses{*report, judged(scan, scene / posesName, job.part(0.97f, 1)), true};
    if (job.cancelled()) return Failure::cancelled();
    std::vector<std::string> outdated;
    const bool mendsJump = poses.fit && poses.fit->better >= 3 && poses.fit->better >= 5 * poses.fit->worse;
    if (!poses.fit || poses.fit->isBetter() || mendsJump) {
        if (poses.fit && hasOptimizedPoses(scan)) outdated.push_back("optimized_poses");
    } else {
        if (!poses.fit->isAsGood()) return Failure{noBetterPoses};
        poses.used = false;
        std::error_code error;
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
    char text[200], fit[200] = "";
    std::snprintf(text, sizeof text, "%zu of %zu photographs found their place, with %zu points, in %.0f s.", poses.found.placed, poses.found.photographs, poses.found.points,
                  poses.found.seconds);
    std::string found = text;
    if (const size_t all = poses.found.photographs * (poses.found.photographs - 1) / 2; poses.found.compared)
        found += " Compared were " + std::to_string(poses.found.compared) + " of " + std::to_string(all) +
                 " pairs, those that can show the same.";
    if (poses.found.groups > 1)
        found += " No photograph joins the " + std::to_string(poses.found.groups) +
                 " groups that they form; these lie to each other as recorded.";
    if (!poses.used) return found + " These poses are only as good as those in use, which stay. The points are kept.";
    if (poses.fit && std::lround(poses.fit->after * 1e4) == std::lround(poses.fit->before * 1e4)) return found;   // they hide a jump that was mended
    if (poses.fit) std::snprintf(fit, sizeof fit, " The photographs fit each other to %.1f mm instead of %.1f mm.", poses.fit->after * 1000, poses.fit->before * 1000);
    // Without depth nothing tells which poses are right, and few photographs from nearly one place say less than the sensor knew.
    else if (3 * poses.found.placed < 2 * poses.found.photographs)
        return found + " With so few, the recorded poses may be better: compare, or remove the new ones.";
    return found + fit;
}
