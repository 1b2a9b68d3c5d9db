#include "core/meshing/MeshFiles.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/ObjText.h"
#include "core/meshing/Smooth.h"
#include "core/meshing/Weld.h"

namespace {
SaveAnchorReturnInfo failed(const Job& job, const std::string& reason) {
    logFormat("Error: %s", reason.c_str());
    job.fail(reason);
    return {};
}

Result<SimpleObjMesh> loadWelded(const std::string& path) {
    logFormat("Loading '%s'...", path.c_str());
    auto content = readObj(path);
    if (!content) return content.failure();
    SimpleObjMesh& mesh = content->mesh;
    const size_t loaded = mesh.numVertices();
    logFormat(" Loaded obj vertices: %zu", loaded);
    logFormat(" Loaded obj num_faces: %zu", mesh.numFaces());
    weld(mesh);
    if (size_t unique = mesh.numVertices(); unique != loaded)
        logFormat(" Unique points: %zu   total:  %zu  - diff:  %zu", unique, loaded, loaded - unique);
    return std::move(mesh);
}

SaveAnchorReturnInfo save(const std::string& path, const SimpleObjMesh& mesh, const Job& job) {
    if (!job.report(0.7f)) return failed(job, "Cancelled");
    logLine(" Saving... ");
    auto written = writeObj(path, mesh, {"# OBJ Exported by " + std::string(productAddress) + " \n"});
    if (!written) return failed(job, written.reason());
    job.report(1);
    SaveAnchorReturnInfo info;
    info.numVerts = mesh.numVertices();
    info.numFaces = mesh.numFaces();
    info.success = 1;
    return info;
}
}

SaveAnchorReturnInfo UndupeVertsFile(const std::string& path, const Job& job) {
    return UndupeVertsFileWithOffset(path, Eigen::Vector3f::Zero(), job);
}

SaveAnchorReturnInfo UndupeVertsFileWithOffset(const std::string& path, const Eigen::Vector3f& offset, const Job& job) {
    auto mesh = loadWelded(path);
    if (!mesh) return failed(job, mesh.reason());
    if (!offset.allFinite()) return failed(job, "The offset is not finite");
    parallelFor(mesh->positions.size(), [&](size_t i) { mesh->positions[i] += offset[Eigen::Index(i % 3)]; }, 1 << 16);
    return save(path, *mesh, job);
}

SaveAnchorReturnInfo SmoothMeshFile(const std::string& input, const std::string& output, int iterations, const Job& job) {
    auto mesh = loadWelded(input);
    if (!mesh) return failed(job, mesh.reason());
    if (mesh->indices.empty()) {
        logLine("Error: no shapes in obj file");
        job.fail("\"" + input + "\" has no faces");
        return {};
    }
    if (!job.report(0.4f)) return failed(job, "Cancelled");
    if (iterations > 0) logFormat(" Smoothing for %i iterations...", iterations);
    IsoMesh surface{std::move(mesh->positions), {}, std::move(mesh->indices)};
    laplacian_smooth(surface, iterations);
    return save(output, {std::move(surface.vertices), {}, std::move(surface.indices)}, job);
}
