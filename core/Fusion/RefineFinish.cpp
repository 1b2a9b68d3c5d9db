#include "core/Fusion/RefineFinish.h"

#include "core/base/Log.h"
#include "core/geometry/MeshCrop.h"
#include "core/meshing/EdgeCollapse.h"
#include "core/meshing/FastSimplify.h"
#include "core/meshing/Smooth.h"
#include "core/meshing/Weld.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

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

/// Takes out small pieces near a large surface: readings that strayed from it. What stands alone stays, down to a voxel's
/// face: a knob on a cord, or all that the depth shows of a thin post.
static void removeCrumbs(SimpleObjMesh& mesh, float voxel) {
    const float dust = voxel * voxel, crumb = 9 * dust, surface = 1000 * dust, near = 8 * voxel;
    std::vector<uint32_t> joined(mesh.numVertices());   // leads to the vertex that stands for the whole piece
    std::iota(joined.begin(), joined.end(), 0);
    auto pieceOf = [&](uint32_t v) {
        while (joined[v] != v) v = joined[v] = joined[joined[v]];
        return v;
    };
    for (size_t i = 0; i < mesh.indices.size(); i += 3)
        for (size_t k = 1; k < 3; ++k) joined[pieceOf(mesh.indices[i + k])] = pieceOf(mesh.indices[i]);

    auto point = [&](uint32_t v) { return Eigen::Vector3f::Map(&mesh.positions[3 * size_t(v)]); };
    std::vector<float> areas(joined.size());   // by piece
    for (size_t i = 0; i < mesh.indices.size(); i += 3) {
        const uint32_t* v = &mesh.indices[i];
        areas[pieceOf(v[0])] += (point(v[1]) - point(v[0])).cross(point(v[2]) - point(v[0])).norm() / 2;
    }

    using Cell = std::array<int, 3>;
    auto cellOf = [&](uint32_t v) {
        const Eigen::Vector3i cell = (point(v) / near).array().floor().matrix().cast<int>();
        return Cell{cell.x(), cell.y(), cell.z()};
    };
    std::vector<Cell> occupied;   // by large surfaces
    for (uint32_t v = 0; v < joined.size(); ++v)
        if (areas[pieceOf(v)] >= surface)
            if (const Cell cell = cellOf(v); occupied.empty() || occupied.back() != cell) occupied.push_back(cell);
    if (occupied.empty()) return;
    std::sort(occupied.begin(), occupied.end());

    std::vector<uint8_t> strayed(joined.size());   // by piece
    for (uint32_t v = 0; v < joined.size(); ++v) {
        const uint32_t piece = pieceOf(v);
        if (areas[piece] >= crumb || strayed[piece]) continue;
        strayed[piece] = areas[piece] < dust;
        const Cell cell = cellOf(v);
        for (int n = 0; n < 27 && !strayed[piece]; ++n)
            strayed[piece] = std::binary_search(occupied.begin(), occupied.end(), Cell{cell[0] + n % 3 - 1, cell[1] + n / 3 % 3 - 1, cell[2] + n / 9 - 1});
    }
    std::vector<uint8_t> stays(mesh.numFaces());
    for (size_t face = 0; face < stays.size(); ++face) stays[face] = !strayed[pieceOf(mesh.indices[3 * face])];
    keepFaces(mesh, stays);
}

bool finishRefinedMesh(SimpleObjMesh& mesh, const RefineMeshArgs& args, const FinishOptions& options, const Job& job) {
    const uint64_t faces = mesh.numFaces(), vertices = mesh.numVertices();
    auto stopped = [&](const std::string& reason) { return job.fail(reason), false; };
    if (vertices > (args.is_phone ? 55'000'000 : 65'000'000)) return stopped("The refined mesh is too large; choose a larger voxel size");
    weld(mesh);
    removeCrumbs(mesh, args.voxel_size_mm / 1000);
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
