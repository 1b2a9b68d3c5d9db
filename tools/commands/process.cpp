#include "app/refine/ScanProcess.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <chrono>
#include <cstdio>
#include <nlohmann/json.hpp>

namespace {
ProcessScanPresetType presetOf(const Arguments& arguments, const ScanSize& size, bool tuned) {
    if (!arguments.has("preset")) return tuned ? ProcessScanPresetType::CustomQuality : ScanProcessing::firstChoice(size);
    for (const auto& tab : ScanProcessing::tabs) {
        if (tab.name != arguments.text("preset")) continue;
        if (tuned && tab.type != ProcessScanPresetType::CustomQuality) throw UsageError("--voxel, --smooth and --keep tune the preset custom");
        return tab.type;
    }
    throw UsageError("--preset is hd, medium, fast or custom");
}

void process(const Arguments& arguments) {
    const bool tuned = arguments.has("voxel") || arguments.has("smooth") || arguments.has("keep");
    const auto scan = openScan(arguments.words[0]);
    if (scan->scanInfo && scan->scanInfo->captureMode == ScanMode::TrueDepth) {
        if (tuned || arguments.has("preset")) throw UsageError("A scan of the front camera has presets of its own: orvalis mvicp SCAN --preset NAME");
        std::vector<std::string> words{"mvicp", arguments.words[0]};
        if (arguments.has("anyway")) words.push_back("--anyway");
        return runCommand(words);
    }
    const ScanSize size = ScanSize::of(*scan);
    const ProcessScanPresetType type = presetOf(arguments, size, tuned);
    const auto preset = ScanProcessing::preset(type, size);
    if (tuned) {
        auto& custom = dynamic_cast<HighQualityProcess&>(*preset);
        custom.refineVoxelSizeMM = float(arguments.number("voxel", custom.refineVoxelSizeMM, 2, 100));
        custom.smoothingIterations = arguments.integer("smooth", custom.smoothingIterations, 0, 100);
        custom.simplificationFraction = float(arguments.number("keep", custom.simplificationFraction, 0.01, 1));
    }
    if (!arguments.has("anyway") && !preset->canProcess(size)) throw CommandError("The scan may be too large for this; --anyway tries");

    const auto start = std::chrono::steady_clock::now();
    const SaveAnchorReturnInfo made = runProcess(*preset, *scan, arguments, "Processing");
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    const std::string model = scan->url / "textured_output.obj";
    if (wantsJson())
        return printJson({{"model", model}, {"faces", made.numFaces}, {"vertices", made.numVerts}, {"seconds", seconds}});
    std::printf("A textured model of %llu faces in %.1f s: %s\n", static_cast<unsigned long long>(made.numFaces), seconds, model.c_str());
}
}

extern const Command processCommand{
    "process", "SCAN", "makes the finished model: refined, simplified and textured",
    {{"preset", "NAME", "hd, medium, fast or custom; what suits the scan if not given"},
     {"voxel", "MM", "the size of the finest detail, for custom"},
     {"smooth", "N", "how often to smooth, for custom"},
     {"keep", "FRACTION", "the share of faces that stays, for custom"},
     {"anyway", "", "continues even if edits are lost or the scan is large"}},
    process};
