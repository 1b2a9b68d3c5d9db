#include "app/storage/AppSettings.h"
#include "core/Fusion/Fusion.h"
#include "core/Fusion/OVFusion.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <chrono>
#include <cstdio>
#include <nlohmann/json.hpp>
#include <optional>

namespace {

/// An engine that takes saved depth as it is read: nothing is left to correct.
std::unique_ptr<IFusion> engineFor(const DepthFrame& first, bool dense) {
    const FusionSetupArgs args = fusionSetup(first, {first.depth.width, first.depth.height}, AppSettings::highResModeVoxelSize.get(), dense);
    if (dense) {
        auto engine = std::make_unique<Fusion>();
        engine->setup(args);
        return engine;
    }
    auto engine = std::make_unique<OVFusion>();
    engine->setup(args);
    engine->setMaxDepth(AppSettings::maxDepthRange.get());
    return engine;
}

void fuse(const Arguments& arguments) {
    if (!arguments.has("out")) throw UsageError("Say where the mesh goes: --out FILE");
    const NamedDepth source = openDepth(arguments.words[0]);
    const LoadedFrames& frames = source.frames;
    const Job job = terminalJob("Fusing");
    const bool dense = arguments.has("dense");
    const int minConfidence = int(AppSettings::confidenceThreshold.get());
    const auto start = std::chrono::steady_clock::now();

    std::unique_ptr<IFusion> engine;
    constexpr size_t batch = 32;  // read together
    std::vector<std::optional<DepthFrame>> read(batch);
    size_t used = 0;
    for (size_t i = 0; i < frames.size(); ++i) {
        if (!job.report(0.9f * float(i) / float(frames.size()))) throw CommandError(Failure::cancelled().reason);
        if (i % batch == 0)
            parallelFor(std::min(batch, frames.size() - i), [&](size_t k) {
                auto frame = load_depth_image(frames[i + k], minConfidence, source.hasOffset);
                if (frame) read[k] = std::move(*frame);
                else read[k].reset(), logLine("[Fusion] " + frame.reason());
            });
        auto& frame = read[i % batch];
        if (!frame) continue;
        if (!engine) engine = engineFor(*frame, dense);
        fitToSetup(*frame, engine->fusionParams());
        used += engine->integrate(*frame);
        engine->finish();  // so that none is dropped
    }
    frames.tell(job, frames.size() - used);
    if (!used) throw CommandError("There are no depth images that can be read");

    const std::string path = arguments.text("out");
    SaveAnchorReturnInfo saved;
    auto written = writeWhereNamed(path, [&](const std::filesystem::path& target) -> Result<void> {
        const TemporaryFolder aside;   // a scan without a surface costs no earlier mesh
        const std::string mesh = aside.path() / "mesh.obj";
        saved = engine->saveMesh(mesh, job);
        if (!saved.success) return Failure{job.reason().empty() ? "The mesh could not be written" : job.reason()};
        if (!saved.numFaces) return Failure{"No surface came out of the depth images"};
        return writeFile(target, MappedFile::open(mesh).value().text());
    });
    if (!written) throw CommandError(written.reason());
    job.report(1);
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    if (wantsJson())
        return printJson({{"model", path}, {"frames", used}, {"faces", saved.numFaces}, {"vertices", saved.numVerts}, {"seconds", seconds}});
    std::printf("Fused %zu frames into %llu faces in %.1f s: %s\n", used, static_cast<unsigned long long>(saved.numFaces), seconds, path.c_str());
    if (!dense) std::printf("Depth counted up to %g m; --set maxDepthRange=METERS changes that\n", AppSettings::maxDepthRange.get());
}

}  // namespace

extern const Command fuseCommand{
    "fuse", "SCAN", "replays the depth of a scan or a recorded sequence through the live fusion",
    {{"out", "FILE", "the OBJ file to write"}, {"dense", "", "with the engine that has a fixed volume"}}, fuse};
