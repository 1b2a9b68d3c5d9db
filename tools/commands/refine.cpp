/*
 * Runs the refinement of one scan: the process starts from the settings, takes the options on top,
 * and runProcess applies it to the opened scan. The result is told as one JSON object or as text.
 */
#include "app/refine/ScanProcess.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <chrono>
#include <cstdio>
#include <nlohmann/json.hpp>

namespace {
void refine(const Arguments& arguments) {
    RefineScanProcess process = RefineScanProcess::withSettings();
    // The size from the settings is also the fallback, so leaving out --voxel keeps it; a given
    // size has to lie between 1 and 1000.
    process.voxelSizeMM = float(arguments.number("voxel", process.voxelSizeMM, 1, 1000));

    const auto scan = openScan(arguments.words[0]);
    const auto start = std::chrono::steady_clock::now();
    const SaveAnchorReturnInfo made = runProcess(process, *scan, arguments, "Refining");
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    const std::string path = scan->url / "export_refined.obj";
    if (wantsJson())
        return printJson({{"model", path}, {"faces", made.numFaces}, {"vertices", made.numVerts}, {"seconds", seconds}});
    std::printf("Refined to %llu faces in %.1f s: %s\n", static_cast<unsigned long long>(made.numFaces), seconds, path.c_str());
    if (scan->hasTextureFiles()) std::printf("Its texture fits the earlier mesh: \"texture SCAN\" colors the new one\n");
}
}

extern const Command refineCommand{
    "refine", "SCAN", "fuses the saved depth again, finer than while capturing",
    {{"voxel", "MM", "the size of the finest detail; 14"},
     {"anyway", "", "continues even if edits are lost"}},
    refine};
