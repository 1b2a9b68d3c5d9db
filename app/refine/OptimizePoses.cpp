/*
 * Replaces the poses that a scan uses by corrected ones, takes them away again, and words the
 * outcome for the user. Each change goes through a ScanRun: results are written to the run's
 * folder, and only its finish hands them to the scan together with the names of what they outdate.
 * Every return before that is a failure or a cancel.
 */
#include "app/refine/OptimizePoses.h"

#include "app/storage/AppSettings.h"
#include "app/storage/Crop.h"
#include "app/storage/ScanRun.h"
#include "core/BundleAdjustment/BundleAdjustment.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/ObjText.h"
#include "core/mvicp/PoseGraph.h"

#include <algorithm>
#include <cmath>

namespace fs = std::filesystem;

namespace {
const std::string folderName = "optimized_poses";
}

// A scan without a record passes, as nothing says that it came from the front camera.
Result<void> checkRecordedPoses(const Scan& scan) {
    if (scan.scanInfo && scan.scanInfo->captureMode == ScanMode::TrueDepth) return Failure{"A scan of the front camera has no recorded poses"};
    return {};
}

bool hasOptimizedPoses(const Scan& scan) { return posesInUse(scan.url) == PoseSource::Optimized; }

Result<PoseReport> optimizePoses(Scan& scan, PoseMethod method, bool dropTexture, const fs::path& pictures, const Job& job) {
    if (auto recorded = checkRecordedPoses(scan); !recorded) return recorded.failure();
    if (scan.numDepthImages() == 0) return Failure{"The scan keeps no depth, which better poses need"};
    auto run = ScanRun::begin(scan);
    if (!run) return run.failure();
    run->catchUp(scan);
    std::vector<std::string> outdated;
    std::optional<SimpleObjMesh> shown;   // whose faces the record counts from now on
    // Reads the mesh that will be shown without the texture before the long computation starts. If
    // it can't be read or has no faces, the run fails here, and the textured model isn't given up
    // for nothing.
    if (const auto mesh = scan.untexturedMeshURL(); dropTexture && mesh && scan.hasTextureFiles()) {
        auto read = readObj(*mesh);
        if (!read || !read->mesh.numFaces()) return Failure{"The scan has no other readable mesh than the textured one"};
        outdated = texturedModelFiles();
        shown = std::move(read->mesh);
    }
    const std::string output = run->folder() / folderName;
    const bool sensorOffset = AppSettings::useWeirdDepthOffset.get();
    auto report = method == PoseMethod::Depth ? RefinePosesWithPoseGraph(scan.url, output, sensorOffset, job)
                                              : run_bundle_adjustment(scan.url, output, {.sensorOffset = sensorOffset, .pictures = pictures}, job);
    if (!report) return report;
    // A cancel may come too late for the computation to heed it; its result is dropped all the
    // same.
    if (job.cancelled()) return Failure::cancelled();

    // The record changes along with the files: once the textured model goes, its counts and its
    // edit no longer describe the mesh on show. Without `shown` the record is left alone.
    auto finished = run->finish(scan, {folderName}, outdated, [&](ScanInfo& record) {
        if (!shown) return;
        record.numVertices = int64_t(shown->numVertices()), record.numFaces = int64_t(shown->numFaces());
        forgetEdit(record);
    });
    if (!finished) return finished.failure();
    return report;
}

Result<void> removeOptimizedPoses(const Scan& scan) {
    if (auto recorded = checkRecordedPoses(scan); !recorded) return recorded;
    if (!hasOptimizedPoses(scan)) return Failure{"The scan has its recorded poses"};
    auto run = ScanRun::begin(scan);
    if (!run) return run.failure();
    // Nothing new comes in; the folder is only named as outdated.
    return run->finish({}, {folderName});
}

std::string describe(const PoseReport& report) {
    char text[400];
    std::snprintf(text, sizeof text,
                  "%zu of %zu photographs, %zu pairs that show the same, %zu places seen again.\n"
                  "The cameras moved by %.1f mm, at most %.1f mm.",
                  report.photographs, report.of, report.pairs, report.placesSeenAgain, report.medianMove * 1000, report.farthestMove * 1000);
    return text + describeFit(report.jumps, report.gapBefore, report.gapAfter);
}

std::string describeFit(const std::vector<ClosedJump>& jumps, double before, double after) {
    char closed[200] = "", fit[200] = "";
    if (!jumps.empty()) {
        // Among equally wide jumps the first one is named. Three jumps, the widest 0.12 m after
        // photograph 57, read "3 jumps of the sensor were closed, the widest 12 cm, after
        // photograph 57."
        const ClosedJump& widest = *std::ranges::max_element(jumps, {}, &ClosedJump::metres);
        const std::string which = jumps.size() == 1 ? "A jump of the sensor was closed:"
                                                    : std::to_string(jumps.size()) + " jumps of the sensor were closed, the widest";
        std::snprintf(closed, sizeof closed, " %s %.0f cm, after photograph %zu.", which.c_str(), widest.metres * 100, widest.after);
    }
    // Compares in tenths of a millimetre, as they are printed, so the sentence can't name the same
    // number twice. From 0.00236 to 0.00231 m is 24 to 23 and gets told; from 0.00234 to 0.00231
    // is 23 both times and stays out.
    if (std::lround(after * 1e4) < std::lround(before * 1e4))   // medians hide a gain in one place
        std::snprintf(fit, sizeof fit, " The photographs fit each other to %.1f mm instead of %.1f mm.", after * 1000, before * 1000);
    return std::string(closed) + fit;
}

std::string adviceOnMesh(const Scan& scan) {
    if (!scan.numDepthImages() || !scan.hasDepthForAllFrames())
        return "The mesh stays as it was and can't be refined without depth: texture the scan again to see it with these poses.";
    return "The mesh stays as it was: refine the scan again before you texture it.";
}
