#include "core/meshing/SimplifyFiles.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/ObjText.h"
#include "core/meshing/Chunks.h"
#include "core/meshing/DecimateOpenMesh.h"
#include "core/meshing/EdgeCollapse.h"
#include "core/meshing/FastSimplify.h"

#include <cmath>
#include <algorithm>
#include <functional>

namespace {
using Simplify = std::function<Result<void>(SimpleObjMesh& mesh, const Job& job)>;

/// Reads a mesh, simplifies it and writes it.
SaveAnchorReturnInfo onFile(const std::string& input, const std::string& output, float fraction, const Job& job,
                            ObjStyle style, const Simplify& simplify) {
    SaveAnchorReturnInfo info;
    auto failed = [&](const std::string& reason) {
        logLine("[Simplify] " + reason);
        job.fail(reason);
        return info;
    };
    if (!(fraction > 0 && fraction <= 1)) return failed("The share of faces to keep must lie between 0 and 1");
    auto content = readObj(input);
    if (!content) return failed(content.reason());
    SimpleObjMesh& mesh = content->mesh;
    if (mesh.indices.empty()) return failed("\"" + input + "\" has no faces");
    if (auto done = simplify(mesh, job.part(0.1f, 0.9f)); !done) return failed(done.reason());
    if (job.cancelled()) return failed("Cancelled");
    if (auto written = writeObj(output, mesh, style); !written) return failed(written.reason());
    info.numVerts = mesh.numVertices();
    info.numFaces = mesh.numFaces();
    info.success = 1;
    job.report(1);
    return info;
}

size_t share(double fraction, size_t count) { return size_t(fraction * double(count)); }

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

void simplifyCombo(SimpleObjMesh& mesh, float fraction, const Job& job) {
    const float fast = std::pow(fraction, 0.65f);
    const size_t before = mesh.numFaces();
    const float reached = simplifyFast(mesh, fast, job.part(0, 0.4f)) ? float(double(mesh.numFaces()) / double(before)) : 1.f;
    const float rest = fraction / reached;
    if (rest < 0.98f) collapseEdges(mesh, share(float(rest + 0.11), mesh.numFaces()), job.part(0.4f, 1));
    logFormat("[SimplifyCombo] - Complete:  Desired simplification: %5.2f    Fast fraction: %5.2f ( actual: %5.2f )   Slow: %5.2f   --> Final: %5.2f ",
              double(fraction), double(fast), double(reached), double(rest), double(mesh.numFaces()) / double(before));
}

Result<void> simplifyChunks(SimpleObjMesh& mesh, bool isPhone, float fraction, const Job& job) {
    const size_t faces = mesh.numFaces();
    std::vector<SimpleObjMesh> chunks = splitIntoChunks(mesh);
    mesh = {};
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
    if (vertices >= (isPhone ? 4'500'000 : 8'000'000)) return decimateQuadric(mesh, last);
    if (last < 0.6f) simplifyCombo(mesh, last, rest);
    else if (!simplifyFast(mesh, last, rest)) return Failure{"Unable to reduce mesh."};
    return {};
}

const ObjStyle sixDigits{.numbers = ObjNumbers::SixDigits};
}

SaveAnchorReturnInfo SimplifyMeshFileCombo(const std::string& input, const std::string& output, float fraction, const Job& job) {
    return onFile(input, output, fraction, job, sixDigits, [&](SimpleObjMesh& mesh, const Job& step) -> Result<void> {
        simplifyCombo(mesh, fraction, step);
        return {};
    });
}

SaveAnchorReturnInfo SimplifyMeshFileVCG(const std::string& input, const std::string& output, float fraction, const Job& job) {
    return onFile(input, output, fraction, job, sixDigits, [&](SimpleObjMesh& mesh, const Job& step) -> Result<void> {
        collapseEdges(mesh, share(fraction, mesh.numFaces()), step);
        return {};
    });
}

SaveAnchorReturnInfo EqualizeMeshFaces(const std::string& input, const std::string& output, float fraction, const Job& job) {
    return onFile(input, output, fraction, job, sixDigits,
                  [&](SimpleObjMesh& mesh, const Job&) { return decimateForShape(mesh, fraction); });
}

SaveAnchorReturnInfo SimplifyMeshFileOpenMesh(const std::string& input, const std::string& output, float fraction, const Job& job) {
    return onFile(input, output, fraction, job, sixDigits,
                  [&](SimpleObjMesh& mesh, const Job&) { return decimateQuadric(mesh, fraction); });
}

SaveAnchorReturnInfo SimplifyMeshFileChunks(const std::string& input, const std::string& output, bool isPhone, float fraction,
                                            const Job& job) {
    return onFile(input, output, fraction, job, sixDigits,
                  [&](SimpleObjMesh& mesh, const Job& step) { return simplifyChunks(mesh, isPhone, fraction, step); });
}
