#include "core/Fusion/RefineFinish.h"

#include "core/base/Log.h"
#include "core/meshing/MeshFiles.h"
#include "core/meshing/SimplifyFiles.h"

#include <algorithm>
#include <cmath>

float automaticFraction(uint64_t faces, uint64_t images) {
    const float density = images ? float(double(faces) / double(images)) : faces ? INFINITY : 0;
    const float densityFactor = std::max(1 - density / 40'000, 0.45f);
    const float size = std::clamp(float(faces), 100'000.f, 6'000'000.f);
    const float sizeFactor = (size - 100'000) / -5'900'000 * 0.9f + 1;
    const float fraction = std::max(densityFactor * sizeFactor, 0.08f);
    logFormat("[Fusion/refine] auto set simplification frac: %.2f  for %llu faces, scan density: %.2f, density factor: %.2f  "
              "( sf = %.2f pre-density ) , #images: %llu ", double(fraction), static_cast<unsigned long long>(faces),
              double(density), double(densityFactor), double(sizeFactor), static_cast<unsigned long long>(images));
    return fraction;
}

float limitedFraction(float fraction, uint64_t vertices, bool isPhone) {
    const double budget = isPhone ? 3'500'000 : 6'000'000;
    if (double(vertices) * fraction <= budget) return fraction;
    fraction = std::max(float(budget / double(vertices)), 0.05f);
    logFormat("[Fusion/refine] Further limiting simplifaction to %5.2f from max faces", double(fraction));
    return fraction;
}

namespace {
/// Takes over the counts of a step that worked; one that failed costs only its own effect.
void adopt(SaveAnchorReturnInfo& info, const SaveAnchorReturnInfo& step, const Job& stepJob, const char* name) {
    if (step.success == 1) info = step;
    else logFormat("[Fusion/refine] %s failed, going on without: %s", name, stepJob.reason().c_str());
}

void smooth(const std::string& path, SaveAnchorReturnInfo& info, const RefineMeshArgs& args, const FinishOptions& options, const Job& job) {
    const uint64_t mostToSmooth = args.is_phone ? 12'000'000 : 18'000'000, mostToWeld = args.is_phone ? 15'000'000 : 20'000'000;
    const Job step = job.separate();
    if (options.smoothingIterations >= 1 && info.numFaces < mostToSmooth) {
        logLine(" >> Smoothing mesh ... ");
        adopt(info, (options.mediumQuality ? SmoothMeshFileOpenMesh : SmoothMeshFile)(path, path, options.smoothingIterations, step), step, "Smoothing");
        return;
    }
    if (options.smoothingIterations >= 1) logLine(" = Smoothing: Could not run due to mesh size ");
    if (info.numFaces < mostToWeld) adopt(info, UndupeVertsFile(path, step), step, "Welding");
    else logLine(" = Could not run Smoothing or Undupe due to mesh size ");
}

/// The road to `fraction` that fits the size of the mesh.
SaveAnchorReturnInfo simplify(const std::string& path, uint64_t vertices, float fraction, const RefineMeshArgs& args,
                              const FinishOptions& options, const Job& job) {
    if (options.mediumQuality) return SimplifyMeshFileVCG(path, path, fraction, job);
    if (vertices >= (args.is_phone ? 4'500'000 : 8'000'000)) return SimplifyMeshFileChunks(path, path, args.is_phone, fraction, job);
    return fraction < 0.6f ? SimplifyMeshFileCombo(path, path, fraction, job) : SimplifyMeshFile(path, path, fraction, job);
}
}

SaveAnchorReturnInfo finishRefinedMesh(const std::string& path, SaveAnchorReturnInfo info, const RefineMeshArgs& args,
                                       const FinishOptions& options, const Job& job) {
    const uint64_t faces = info.numFaces, vertices = info.numVerts;
    smooth(path, info, args, options, job.part(0, 0.4f));
    auto stopped = [&](const char* reason) {
        job.fail(reason);
        info.success = 0;
        return info;
    };
    if (job.cancelled()) return stopped("Cancelled");

    float fraction = args.auto_set_simplification ? automaticFraction(faces, options.images) : args.simplification_fraction;
    fraction = limitedFraction(fraction, vertices, args.is_phone);
    if (vertices > (args.is_phone ? 55'000'000 : 65'000'000)) return stopped("The refined mesh is too large; choose a larger voxel size");
    if (fraction < 0.99f) {
        logFormat(" Simplifying... with fraction: %.2f ", double(fraction));
        const Job step = job.part(0.4f, 1).separate();
        adopt(info, simplify(path, vertices, fraction, args, options, step), step, "Simplifying");
        if (job.cancelled()) return stopped("Cancelled");
    }
    job.report(1);
    info.success = 1;
    return info;
}
