#include "core/meshing/SimplifyFiles.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/meshing/Chunks.h"
#include "core/meshing/DecimateOpenMesh.h"
#include "core/meshing/EdgeCollapse.h"
#include "core/meshing/EditFile.h"
#include "core/meshing/FastSimplify.h"

#include <algorithm>
#include <cmath>

namespace {
/// The fast way. False, with the mesh as it was, when it can't take a face away or less than four would remain.
bool simplifyFast(SimpleObjMesh& mesh, float fraction, const Job& job) {
    const size_t faces = mesh.numFaces(), target = size_t(std::llround(double(fraction) * double(faces)));
    if (target <= 3 || target >= faces) return false;
    ObjText content;
    content.mesh = std::move(mesh);
    simplify_mesh(content, target, {}, job);
    mesh = std::move(content.mesh);
    return mesh.numFaces() < faces;
}

Result<void> simplifyCombo(SimpleObjMesh& mesh, float fraction, const Job& job) {
    const float fast = std::pow(fraction, 0.65f);
    const size_t before = mesh.numFaces();
    const float reached = simplifyFast(mesh, fast, job.part(0, 0.4f)) ? float(double(mesh.numFaces()) / double(before)) : 1.f;
    const float rest = fraction / reached;
    if (rest < 0.98f) collapseEdges(mesh, size_t(double(float(rest + 0.11)) * double(mesh.numFaces())), job.part(0.4f, 1));
    logFormat("[SimplifyCombo] - Complete:  Desired simplification: %5.2f    Fast fraction: %5.2f ( actual: %5.2f )   Slow: %5.2f   --> Final: %5.2f ",
              double(fraction), double(fast), double(reached), double(rest), double(mesh.numFaces()) / double(before));
    return {};
}

template <bool isPhone>
Result<void> simplifyChunks(SimpleObjMesh& mesh, float fraction, const Job& job) {
    const size_t faces = mesh.numFaces();
    std::vector<SimpleObjMesh> chunks = splitIntoChunks(std::move(mesh));
    job.report(0.2f);
    parallelFor(chunks.size(), [&](size_t i) {
        const size_t target = size_t(std::llround(double(fraction) * double(chunks[i].numFaces())));
        if (job.cancelled() || target <= 3) return;
        ObjText content;
        content.mesh = std::move(chunks[i]);
        simplify_mesh(content, target, {.keepBorder = true}, job.part(0.2f, 0.2f));
        chunks[i] = std::move(content.mesh);
    });
    mesh = joinChunks(chunks);
    chunks = {};
    const size_t vertices = mesh.numVertices();
    logFormat(" [Chunked Simplify] Mesh size after undupe:  %zu verts, %zu faces ", vertices, mesh.numFaces());
    if (!job.report(0.6f)) return {};
    if (vertices > 12'499'999) return Failure{"The mesh is too large to simplify as a whole"};

    // The cuts kept all their vertices, which the last pass takes away.
    const double wanted = double(fraction) * double(faces);
    const float last = std::max(wanted < double(mesh.numFaces()) ? std::min(float(wanted / double(mesh.numFaces())), 0.9f) : 0.9f, 0.05f);
    const Job rest = job.part(0.6f, 1);
    if (vertices >= (isPhone ? 4'500'000 : 8'000'000)) return decimateQuadric(mesh, last, rest);
    if (last < 0.6f) return simplifyCombo(mesh, last, rest);
    simplifyFast(mesh, last, rest);
    return {};
}

/// An edit whose work needs the mesh alone.
SaveAnchorReturnInfo simplifyFile(const std::string& input, const std::string& output, float fraction, const Job& job,
                                  Result<void> (*work)(SimpleObjMesh& mesh, float fraction, const Job& job)) {
    return editMeshFile(input, output, {.fraction = fraction}, job,
                        [&](ObjText& content, const Job& step) { return work(content.mesh, fraction, step); });
}
}

SaveAnchorReturnInfo simplify_mesh_file(const std::string& input, const std::string& output, bool keepBorder, float fraction, const Job& job) {
    return editMeshFile(input, output, {.fraction = fraction, .materials = true}, job, [&](ObjText& content, const Job& step) -> Result<void> {
        simplify_mesh(content, size_t(std::llround(double(fraction) * double(content.mesh.numFaces()))), {.keepBorder = keepBorder}, step);
        return {};
    });
}

SaveAnchorReturnInfo SimplifyMeshFile(const std::string& input, const std::string& output, float fraction, const Job& job) {
    return simplify_mesh_file(input, output, false, fraction, job);
}

SaveAnchorReturnInfo SimplifyMeshFileCombo(const std::string& input, const std::string& output, float fraction, const Job& job) {
    return simplifyFile(input, output, fraction, job, simplifyCombo);
}

SaveAnchorReturnInfo SimplifyMeshFileVCG(const std::string& input, const std::string& output, float fraction, const Job& job) {
    return simplifyFile(input, output, fraction, job, [](SimpleObjMesh& mesh, float share, const Job& step) -> Result<void> {
        collapseEdges(mesh, size_t(double(share) * double(mesh.numFaces())), step);
        return {};
    });
}

SaveAnchorReturnInfo EqualizeMeshFaces(const std::string& input, const std::string& output, float fraction, const Job& job) {
    return simplifyFile(input, output, fraction, job, decimateForShape);
}

SaveAnchorReturnInfo SimplifyMeshFileOpenMesh(const std::string& input, const std::string& output, float fraction, const Job& job) {
    return simplifyFile(input, output, fraction, job, decimateQuadric);
}

SaveAnchorReturnInfo SimplifyMeshFileChunks(const std::string& input, const std::string& output, bool isPhone, float fraction,
                                            const Job& job) {
    return simplifyFile(input, output, fraction, job, isPhone ? simplifyChunks<true> : simplifyChunks<false>);
}
