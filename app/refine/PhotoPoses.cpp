#include "app/refine/PhotoPoses.h"

#include "app/storage/ScanRun.h"
#include "core/scene/Scene.h"
#include "core/sfm/SparsePoints.h"

namespace fs = std::filesystem;

static const std::string folderName = "zol";

bool hasPhotoPoses(const Scan& scan) {
    std::error_code error;
    return fs::is_directory(scan.url / folderName, error);
}

Result<sfm::Report> findPhotoPoses(const Scan& scan, const Job& job) {
    auto run = ScanRun::begin(scan);
    if (!run) return run.failure();
    const fs::path scene = run->folder() / folderName;
    const auto views = make_scene(scan.url, scene, job.part(0, 0.02f));
    if (!views) return views.failure();
    if (*views == 0) return Failure{"None of the scan's photographs can be used"};
    auto report = run_sfm(scene, scan.url, scan.hasDepthOffset(), job.part(0.02f, 1));
    if (!report) return report;
    if (bundle2ply(scene / "synth_0.out", scene / "sfm_points.ply") != 0) return Failure{"The points can't be written"};
    if (job.cancelled()) return Failure{"Cancelled"};
    if (auto finished = run->finish({folderName}); !finished) return finished.failure();
    return report;
}

Result<void> removePhotoPoses(const Scan& scan) {
    if (!hasPhotoPoses(scan)) return Failure{"The scan has no poses from photos"};
    auto run = ScanRun::begin(scan);
    if (!run) return run.failure();
    return run->finish({}, {folderName});
}

std::string describe(const sfm::Report& report) {
    char text[200];
    std::snprintf(text, sizeof text, "%zu of %zu photographs found their place, with %zu points, in %.0f s.", report.placed, report.photographs, report.points, report.seconds);
    // Few photographs from nearly one place say less than the sensor knew.
    const bool doubtful = 3 * report.placed < 2 * report.photographs;
    return doubtful ? std::string(text) + " With so few, the recorded poses may be better: compare, or remove the new ones." : text;
}
