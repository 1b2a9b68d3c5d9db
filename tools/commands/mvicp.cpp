#include "app/refine/TrueDepthScanProcess.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <chrono>
#include <cstdio>
#include <nlohmann/json.hpp>

namespace {
constexpr std::pair<const char*, MVMode> modes[] = {
    {"normal", MVMode::Normal}, {"fragments", MVMode::Fragments}, {"merging", MVMode::Merging}, {"odometry", MVMode::Odometry}};

MVICPArgs optionsOf(const Arguments& arguments) {
    const std::string preset = arguments.text("preset", "defaults");
    const auto presets = mvicpPresets();
    const auto chosen = std::find_if(presets.begin(), presets.end(), [&](const MVICPPreset& one) { return one.name == preset; });
    if (chosen == presets.end()) throw UsageError("--preset is fast, defaults, hq, odometry or odometry-big");
    MVICPArgs args = chosen->args;
    if (arguments.has("mode")) {
        const auto mode = std::find_if(std::begin(modes), std::end(modes), [&](const auto& one) { return one.first == arguments.text("mode"); });
        if (mode == std::end(modes)) throw UsageError("--mode is normal, fragments or odometry");
        args.mode = mode->second;
    }
    args.render_tracks_video = arguments.has("tracks");
    if (args.render_tracks_video && args.mode != MVMode::Normal) throw UsageError("--tracks goes with the mode normal: the others track no points");
    return args;
}

void mvicpRun(const Arguments& arguments) {
    const TrueDepthScanProcess process(optionsOf(arguments));
    const auto scan = openScan(arguments.words[0]);
    const auto start = std::chrono::steady_clock::now();
    const SaveAnchorReturnInfo made = runProcess(process, *scan, arguments, "Processing");
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    const std::string model = scan->url / "textured_output.obj", poses = scan->url / "optimized_poses";
    if (wantsJson()) {
        nlohmann::json told{{"model", model}, {"poses", poses}, {"faces", made.numFaces}, {"vertices", made.numVerts}, {"seconds", seconds}};
        if (process.args.render_tracks_video) told["tracks"] = scan->url / "tracks.mp4";
        return printJson(told);
    }
    std::printf("Found the places of the frames and made a textured model of %llu faces in %.1f s: %s\n", static_cast<unsigned long long>(made.numFaces), seconds, model.c_str());
}
}

extern const Command mvicpCommand{
    "mvicp", "SCAN", "makes the model of a front-camera scan, whose poses weren't recorded",
    {{"preset", "NAME", "fast, defaults, hq, odometry or odometry-big"},
     {"mode", "NAME", "normal, fragments or odometry; the preset's if not given"},
     {"tracks", "", "draws the points that it follows into a video"},
     {"anyway", "", "continues even if edits are lost"}},
    mvicpRun};
