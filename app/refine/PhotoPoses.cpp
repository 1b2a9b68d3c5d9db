#include "app/refine/PhotoPoses.h"

#include "app/refine/OptimizePoses.h"
#include "app/storage/ScanRun.h"
#include "core/base/OutputFile.h"
#include "core/geometry/FrameLoader.h"
#include "core/scene/Scene.h"
#include "core/sfm/SparsePoints.h"

#include <algorithm>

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
    const std::vector<FitView> views = fitViews(found, scale, job);
    const std::vector<ImagePair> pairs = pairsThatMeet(posesOf(inUse));
    return FitChange(misfits(views, pairs, posesOf(inUse), scale), misfits(views, pairs, posesOf(found), scale), scale);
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
    if (!poses.fit || poses.fit->isBetter()) {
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
    if (!poses.used) return std::string(text) + " These poses are only as good as those in use, which stay. The points are kept.";
    if (poses.fit) std::snprintf(fit, sizeof fit, " The photographs fit each other to %.1f mm instead of %.1f mm.", poses.fit->after * 1000, poses.fit->before * 1000);
    // Without depth nothing tells which poses are right, and few photographs from nearly one place say less than the sensor knew.
    else if (3 * poses.found.placed < 2 * poses.found.photographs) return std::string(text) + " With so few, the recorded poses may be better: compare, or remove the new ones.";
    return std::string(text) + fit;
}
