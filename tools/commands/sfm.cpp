/*
 * Finds camera poses from a scan's photographs, or removes them again with --remove. Both ways
 * report as JSON or text, and the text also says whether the poses take effect, since optimized
 * poses go before them.
 */
#include "app/refine/OptimizePoses.h"
#include "app/refine/PhotoPoses.h"
#include "core/geometry/FrameLoader.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <cstdio>
#include <filesystem>
#include <nlohmann/json.hpp>

namespace {
void sfmPoses(const Arguments& arguments) {
    const auto scan = openScan(arguments.words[0]);
    const std::string folder = scan->url / "zol";
    if (arguments.has("remove")) {
        // Has to be asked before the removal, because afterwards the poses are gone and can't be
        // in use. The answer decides whether advice on the mesh is given.
        const bool wereInUse = posesInUse(scan->url) == PoseSource::Photographs;
        orThrow(removePhotoPoses(*scan));
        if (wantsJson()) return printJson({{"removed", folder}});
        std::puts("The poses from the photographs are gone.");
        if (wereInUse) std::puts(adviceOnMesh(*scan).c_str());
        return;
    }
    // A failure ends the command here, so the report below describes a finished search. Finished
    // doesn't mean used: poses.used tells that separately.
    const PhotoPoses poses = orThrow(findPhotoPoses(*scan, terminalJob("Finding poses in the photographs", true)));
    const sfm::Report& report = poses.found;
    const bool optimized = hasOptimizedPoses(*scan);
    if (wantsJson()) {
        const std::string bundle = folder + "/synth_0.out";   // not there when only the points are kept
        // Becomes null in the JSON if the file doesn't exist, so a reader isn't sent to a missing
        // path.
        return printJson({{"poses", std::filesystem::exists(bundle) ? nlohmann::json(bundle) : nlohmann::json()},
                          {"points", folder + "/sfm_points.ply"}, {"photographs", report.photographs}, {"placed", report.placed},
                          {"numPoints", report.points}, {"pairsCompared", report.compared}, {"groups", report.groups},
                          {"seconds", report.seconds}, {"used", poses.used}, {"optimizedPosesGoBefore", optimized},
                          {"checked", poses.fit.has_value()}, {"medianMove", poses.medianMove}, {"farthestMove", poses.farthestMove},
                          {"jumpsClosed", poses.used ? poses.jumps.size() : 0}});
    }
    // Three cases: poses that aren't used add no hint, used ones behind optimized poses name the
    // command that clears the way, and otherwise the commands that now take them are listed.
    const char* use = !poses.used ? "" : optimized ? "The scan's optimized poses take precedence: poses --remove takes those away.\n"
                                                   : "refine, texture, process and cloud now use these poses; --remove goes back to the recorded ones.\n";
    std::printf("%s\n%s", describe(poses).c_str(), use);
    // Only poses that take effect can make the present mesh outdated.
    if (poses.used && !optimized) std::puts(adviceOnMesh(*scan).c_str());
    std::printf("See the points: orvalis view %s/sfm_points.ply\n", folder.c_str());
}
}

extern const Command sfmCommand{
    "sfm", "SCAN", "finds the poses of a scan from its photographs alone, with points of what they show",
    {{"remove", "", "takes them away again"}},
    sfmPoses};
