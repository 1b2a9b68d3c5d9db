#include "app/refine/OptimizePoses.h"
#include "app/refine/PhotoPoses.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <cstdio>
#include <nlohmann/json.hpp>

namespace {
void sfmPoses(const Arguments& arguments) {
    const auto scan = openScan(arguments.words[0]);
    const std::string folder = scan->url / "zol";
    if (arguments.has("remove")) {
        orThrow(removePhotoPoses(*scan));
        if (wantsJson()) return printJson({{"removed", folder}});
        std::puts("The poses from the photographs are gone.");
        return;
    }
    const sfm::Report report = orThrow(findPhotoPoses(*scan, terminalJob("Finding poses in the photographs")));
    const bool optimized = hasOptimizedPoses(*scan);
    if (wantsJson())
        return printJson({{"poses", folder + "/synth_0.out"}, {"points", folder + "/sfm_points.ply"}, {"photographs", report.photographs}, {"placed", report.placed},
                          {"numPoints", report.points}, {"seconds", report.seconds}, {"optimizedPosesGoBefore", optimized}});
    std::printf("%s\n%s\nSee the points: orvalis view %s/sfm_points.ply\n", describe(report).c_str(),
                optimized ? "The scan's optimized poses go before them: poses --remove takes those away."
                          : "refine, texture, process and cloud now use these poses; --remove goes back to the recorded ones.", folder.c_str());
}
}

extern const Command sfmCommand{
    "sfm", "SCAN", "finds the poses of a scan from its photographs alone, with points of what they show",
    {{"remove", "", "takes them away again"}},
    sfmPoses};
