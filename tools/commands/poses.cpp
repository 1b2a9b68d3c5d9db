#include "app/refine/OptimizePoses.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <chrono>
#include <cstdio>
#include <nlohmann/json.hpp>

namespace {
void poses(const Arguments& arguments) {
    const bool depth = arguments.has("icp"), remove = arguments.has("remove");
    if (remove && (depth || arguments.has("pictures"))) throw UsageError("--remove goes alone");
    if (depth && arguments.has("pictures")) throw UsageError("--pictures shows keypoints, which --icp doesn't use");
    const auto scan = openScan(arguments.words[0]);
    const std::string folder = scan->url / "optimized_poses";
    if (remove) {
        if (auto removed = removeOptimizedPoses(*scan); !removed) throw CommandError(removed.reason());
        if (wantsJson()) return printJson({{"removed", folder}});
        std::printf("The scan has no optimized poses any more.\n%s\n", adviceOnMesh(*scan).c_str());
        return;
    }

    const auto start = std::chrono::steady_clock::now();
    const auto report = optimizePoses(*scan, depth ? PoseMethod::Depth : PoseMethod::Photographs, false, arguments.text("pictures"), terminalJob("Optimizing poses"));
    if (!report) throw CommandError(report.reason());
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    if (wantsJson())
        return printJson({{"poses", folder}, {"photographs", report->photographs}, {"pairs", report->pairs}, {"placesSeenAgain", report->placesSeenAgain},
                          {"medianMove", report->medianMove}, {"farthestMove", report->farthestMove}, {"gapBefore", report->gapBefore},
                          {"gapAfter", report->gapAfter}, {"jumpsClosed", report->jumps.size()}, {"seconds", seconds}});
    std::printf("Optimized the poses in %.1f s: %s\nrefine, texture, process and cloud now use them; --remove goes back to the recorded ones.\n%s\n",
                seconds, describe(*report).c_str(), adviceOnMesh(*scan).c_str());
}
}

extern const Command posesCommand{
    "poses", "SCAN", "corrects the poses of a scan, so that walls seen twice meet",
    {{"icp", "", "lets the depth of all photographs settle, without looking for the same spots first: much faster"},
     {"pictures", "DIR", "draws what was found in the photographs"},
     {"remove", "", "goes back to the recorded poses"}},
    poses};
