#include "core/meshing/EditFile.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/meshing/Weld.h"

#include <algorithm>
#include <atomic>
#include <cmath>

namespace {
bool isFinite(const std::vector<float>& values) {
    std::atomic<bool> finite = true;
    parallelRanges(values.size(), 1 << 16, [&](size_t begin, size_t end) {
        if (!std::all_of(values.begin() + long(begin), values.begin() + long(end), [](float value) { return std::isfinite(value); })) finite = false;
    });
    return finite;
}

Result<void> edited(const std::string& input, const std::string& output, const MeshFileEdit& edit, const Job& job, const MeshWork& work,
                    SaveAnchorReturnInfo& info) {
    if (edit.fraction && !(*edit.fraction > 0 && *edit.fraction <= 1)) return Failure{"The share of faces to keep must lie between 0 and 1"};
    auto content = readObj(input, {.materials = edit.materials, .origin = true});
    if (!content) return content.failure();
    SimpleObjMesh& mesh = content->mesh;
    const size_t faces = mesh.numFaces();
    info.numVerts = info.inputNumVerts = mesh.numVertices();
    info.numFaces = info.inputNumFaces = faces;
    if (!faces) return Failure{"\"" + input + "\" has no faces"};
    if (edit.fraction && std::llround(double(*edit.fraction) * double(faces)) <= 3) return Failure{"Object will not survive such extreme decimation"};

    weld(mesh, &content->faceMaterials);
    if (edit.fraction) {   // vertices without a face would count as kept ones
        content->shapes = {{"", 0}};
        mesh = std::move(meshesOfShapes(*content)[0]);
    }
    if (!job.report(0.1f)) return Failure::cancelled();
    if (auto done = work(*content, job.part(0.1f, 0.9f)); !done) return done;
    if (job.cancelled()) return Failure::cancelled();
    if (!mesh.numFaces()) return Failure{"Nothing would remain of the mesh"};
    if (edit.fraction && mesh.numFaces() >= faces) return Failure{"Unable to reduce mesh."};
    if (!isFinite(mesh.positions)) return Failure{"The mesh is too large to work with"};
    if (edit.fraction && double(mesh.numFaces()) > 1.1 * double(*edit.fraction) * double(faces) + 4)
        job.note("No more faces can go without harm to the shape: " + std::to_string(mesh.numFaces()) + " of " + std::to_string(faces) + " remain");

    if (auto written = writeObj(output, *content, {"# OBJ Exported by " + std::string(productAddress) + " \n"}, job); !written) return written;
    if (content->leftOut.colours) job.note("The colors of the vertices are left out");
    if (content->leftOut.texcoords) job.note("The texture coordinates are left out");
    if (content->leftOut.materials) job.note("The materials and their colors are left out");
    info.numVerts = mesh.numVertices();
    info.numFaces = mesh.numFaces();
    info.success = 1;
    return {};
}
}

SaveAnchorReturnInfo editMeshFile(const std::string& input, const std::string& output, const MeshFileEdit& edit, const Job& job,
                                  const MeshWork& work) {
    SaveAnchorReturnInfo info;
    if (auto done = edited(input, output, edit, job, work, info); !done) {
        logLine("[meshing] " + done.reason());
        job.fail(done.reason());
        return info;
    }
    logFormat("[meshing] %zu vertices, %zu faces; before %zu, %zu", size_t(info.numVerts), size_t(info.numFaces), size_t(info.inputNumVerts),
              size_t(info.inputNumFaces));
    job.report(1);
    return info;
}
