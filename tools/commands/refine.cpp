#include "app/storage/AppSettings.h"
#include "app/storage/Scan.h"
#include "core/Fusion/Refine.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <chrono>
#include <cstdio>
#include <nlohmann/json.hpp>

namespace fs = std::filesystem;

namespace {
void refine(const Arguments& arguments) {
    RefineMeshArgs args;
    args.voxel_size_mm = float(arguments.number("voxel", 14, 1, 1000));
    args.truncation_dist_mm = 6 * args.voxel_size_mm;
    args.smoothing_iterations = 1;
    args.min_confidence = 2;
    args.use_weird_depth_offset = AppSettings::useWeirdDepthOffset.get();
    args.is_phone = AppUI::isPhone();

    const auto scan = openScan(arguments.words[0]);
    const fs::path refinedPoses = scan->url / "optimized_poses";
    const Job job = terminalJob("Refining");
    const auto start = std::chrono::steady_clock::now();
    const SaveAnchorReturnInfo info = refineScan(fs::exists(refinedPoses) ? refinedPoses : scan->url, scan->url, scan->url, args,
                                                 AppSettings::autoChooseOpen3dForRefine.get(), job);
    if (info.success != 1) throw CommandError(job.reason());
    if (scan->scanInfo) {
        scan->scanInfo->numVertices = int64_t(info.numVerts);
        scan->scanInfo->numFaces = int64_t(info.numFaces);
        scan->scanInfo->modifiedStatusRefinedModel = ScanInfo::ModifiedStatus::Modified;
        if (auto saved = scan->saveScanInfo(); !saved) throw CommandError(saved.reason());
    }
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    const std::string path = scan->url / "export_refined.obj";
    if (wantsJson())
        return printJson({{"model", path}, {"faces", info.numFaces}, {"vertices", info.numVerts}, {"seconds", seconds}});
    std::printf("Refined to %llu faces in %.1f s: %s\n", static_cast<unsigned long long>(info.numFaces), seconds, path.c_str());
}
}

extern const Command refineCommand{
    "refine", "SCAN", "fuses the saved depth again, finer than while capturing",
    {{"voxel", "MM", "the size of the finest detail; 14"}}, refine};
