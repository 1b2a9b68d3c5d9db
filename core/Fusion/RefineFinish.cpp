#include "core/Fusion/RefineFinish.h"

#include "core/base/Log.h"
#include "core/meshing/EdgeCollapse.h"
#include "core/meshing/FastSimplify.h"
#include "core/meshing/Smooth.h"
#include "core/meshing/Weld.h"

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

bool finishRefinedMesh(SimpleObjMesh& mesh, const RefineMeshArgs& args, const FinishOptions& options, const Job& job) {
    const uint64_t faces = mesh.numFaces(), vertices = mesh.numVertices();
    auto stopped = [&](const std::string& reason) { return job.fail(reason), false; };
    if (vertices > (args.is_phone ? 55'000'000 : 65'000'000)) return stopped("The refined mesh is too large; choose a larger voxel size");
    weld(mesh);
    if (options.smoothingIterations >= 1 && faces < (args.is_phone ? 12'000'000 : 18'000'000)) {
        logLine(" >> Smoothing mesh ... ");
        // Takes as much noise off as the plain way does in one pass, but keeps chair legs and table edges.
        constexpr int passes = 5;
        smoothGently(mesh, passes * options.smoothingIterations, job.part(0, 0.4f));
    } else if (options.smoothingIterations >= 1) {
        logLine(" = Smoothing: Could not run due to mesh size ");
    }
    if (job.cancelled()) return stopped(Failure::cancelled().reason);

    float fraction = args.auto_set_simplification ? automaticFraction(faces, options.images) : args.simplification_fraction;
    fraction = limitedFraction(fraction, vertices, args.is_phone);
    if (const size_t target = size_t(double(fraction) * double(mesh.numFaces())); fraction < 0.99f && target > 3) {
        logFormat(" Simplifying... with fraction: %.2f ", double(fraction));
        (options.mediumQuality ? collapseEdges : simplifyFast)(mesh, target, job.part(0.4f, 1));
        if (job.cancelled()) return stopped(Failure::cancelled().reason);
    }
    roundPositions(mesh);
    removeFlatFaces(mesh);
    return true;
}
