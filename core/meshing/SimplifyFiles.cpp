#include "core/meshing/SimplifyFiles.h"

#include "core/base/Log.h"
#include "core/meshing/DecimateOpenMesh.h"
#include "core/meshing/EdgeCollapse.h"
#include "core/meshing/EditFile.h"
#include "core/meshing/FastSimplify.h"

#include <algorithm>
#include <cmath>

namespace {
size_t shareOf(const SimpleObjMesh& mesh, float fraction) { return size_t(std::llround(double(fraction) * double(mesh.numFaces()))); }

Result<void> simplifyCombo(SimpleObjMesh& mesh, float fraction, const Job& job) {
    const size_t before = mesh.numFaces(), target = shareOf(mesh, fraction);
    simplifyFast(mesh, shareOf(mesh, std::pow(fraction, 0.65f)), job.part(0, 0.4f));
    const size_t between = mesh.numFaces();
    if (between > target && !job.cancelled()) collapseEdges(mesh, target, job.part(0.4f, 1));
    logFormat("[SimplifyCombo] - Complete: %zu faces, fast to %zu, slowly to %zu of %zu wanted", before, between, mesh.numFaces(), target);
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
        simplify_mesh(content, shareOf(content.mesh, fraction), {.keepBorder = keepBorder}, step);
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
        collapseEdges(mesh, shareOf(mesh, share), step);
        return {};
    });
}

SaveAnchorReturnInfo EqualizeMeshFaces(const std::string& input, const std::string& output, float fraction, const Job& job) {
    return simplifyFile(input, output, fraction, job, decimateForShape);
}

SaveAnchorReturnInfo SimplifyMeshFileOpenMesh(const std::string& input, const std::string& output, float fraction, const Job& job) {
    return simplifyFile(input, output, fraction, job, decimateQuadric);
}

SaveAnchorReturnInfo SimplifyMeshFileChunks(const std::string& input, const std::string& output, float fraction, const Job& job) {
    return SimplifyMeshFile(input, output, fraction, job);
}
