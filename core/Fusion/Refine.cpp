#include "core/Fusion/Refine.h"

#include "core/Fusion/RefineChunks.h"
#include "core/Fusion/RefineFinish.h"
#include "core/base/Log.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/ObjText.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <new>

namespace {
constexpr float usualDepth = 5;   // metres; deeper is too coarse

/// One of the two ways to refine: what they don't share.
struct Way {
    float maxDepth;               ///< metres
    FinishOptions finish;
};

Way oneVolume(const RefineMeshArgs& args) {
    return {args.max_depth, {.smoothingIterations = args.smoothing_iterations, .mediumQuality = args.use_medium_hq}};
}

Way chunks(const RefineMeshArgs& args) {
    return {usualDepth, {.smoothingIterations = args.smoothing_iterations}};
}

uint64_t memoryFor(const Outline& outline, const RefineMeshArgs& args) {
    const double voxelsAcross = 1000 * Outline::cellSize / std::max(double(args.voxel_size_mm), 1.0);
    return uint64_t(1536 * double(outline.numFull()) * voxelsAcross * voxelsAcross);
}

SaveAnchorReturnInfo refine(const std::string& framesFolder, const std::string& depthBase, const std::string& outPath,
                            const RefineMeshArgs& args, const Job& job, const std::function<Way(const Outline&)>& choose) try {
    auto failed = [&](const std::string& reason) {
        job.fail(reason);
        logLine("[Fusion/refine] " + job.reason());
        return SaveAnchorReturnInfo();
    };
    if (!(args.voxel_size_mm >= 0.5f)) return failed("The voxel size must be at least 1 mm");
    if (!(args.truncation_dist_mm > 0)) return failed("The truncation distance must be more than 0 mm");
    job.report(0);
    const LoadedFrames frames = LoadWithPosesInUse(framesFolder, depthBase);
    Outline outline = Outline::of(frames, args, usualDepth, job.part(0, 0.05f));
    Way way = choose(outline);
    if (way.maxDepth != outline.maxDepth) outline = Outline::of(frames, args, way.maxDepth, job.part(0, 0.05f));
    frames.tell(job, outline.damaged);

    const auto now = [] { return std::chrono::steady_clock::now(); };
    const auto seconds = [](auto from, auto to) { return std::chrono::duration<double>(to - from).count(); };
    const auto begin = now();
    SimpleObjMesh mesh = fuseChunks(frames, outline, args, job.part(0.05f, 0.85f));
    way.finish.images = uint64_t(std::count_if(frames.begin(), frames.end(), [](auto& frame) { return !frame.imagePath.empty(); }));
    const auto fused = now();
    if (!mesh.numFaces() || !finishRefinedMesh(mesh, args, way.finish, job.part(0.85f, 0.97f)))
        return failed(job.cancelled() ? Failure::cancelled().reason : "The scan could not be refined");
    const auto finished = now();
    if (!job.report(0.97f)) return failed(Failure::cancelled().reason);
    const std::string head = "# OBJ Exported by " + std::string(productAddress) + " \n";
    if (auto written = writeObj(std::filesystem::path(outPath) / "export_refined.obj", mesh, {head}); !written) return failed(written.reason());
    SaveAnchorReturnInfo info;
    info.numVerts = mesh.numVertices(), info.numFaces = mesh.numFaces(), info.success = 1;
    logFormat("[Fusion/refine] Fused in %.1f s, finished in %.1f s, written in %.1f s", seconds(begin, fused), seconds(fused, finished), seconds(finished, now()));
    job.report(1);
    return info;
} catch (const std::exception& error) {
    job.fail(dynamic_cast<const std::bad_alloc*>(&error) ? "There isn't enough memory for so fine a mesh; choose a larger voxel size" : error.what());
    logLine("[Fusion/refine] " + job.reason());
    return {};
}
}

SaveAnchorReturnInfo processFramesOpen3d(const std::string& framesFolder, const std::string& depthBase,
                                         const std::string& outPath, const RefineMeshArgs& args, const Job& job) {
    return refine(framesFolder, depthBase, outPath, args, job, [&](auto&) { return oneVolume(args); });
}

SaveAnchorReturnInfo processFramesChunks(const std::string& framesFolder, const std::string& depthBase,
                                         const std::string& outPath, const RefineMeshArgs& args, const Job& job) {
    return refine(framesFolder, depthBase, outPath, args, job, [&](auto&) { return chunks(args); });
}

uint64_t refineMemoryEstimate(const std::string& framesFolder, const std::string& depthBase, const RefineMeshArgs& args, const Job& job) {
    try {
        return memoryFor(Outline::of(LoadWithPosesInUse(framesFolder, depthBase), args, usualDepth, job), args);
    } catch (const std::exception&) {
        return 0;
    }
}

SaveAnchorReturnInfo refineScan(const std::string& framesFolder, const std::string& depthBase, const std::string& outPath,
                                const RefineMeshArgs& args, bool mayUseOneVolume, const Job& job) {
    const uint64_t most = uint64_t(args.is_phone ? 2 : 4) << 30;
    return refine(framesFolder, depthBase, outPath, args, job,
                  [&](const Outline& outline) { return mayUseOneVolume && memoryFor(outline, args) <= most ? oneVolume(args) : chunks(args); });
}
