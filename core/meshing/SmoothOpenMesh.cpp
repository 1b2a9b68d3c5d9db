#include "core/base/Log.h"
#include "core/geometry/ObjText.h"
#include "core/meshing/MeshFiles.h"
#include "core/meshing/OpenMeshMesh.h"

#include <OpenMesh/Tools/Smoother/JacobiLaplaceSmootherT.hh>
#include <algorithm>
#include <chrono>

namespace {
/// Half-edges without the link back, which smoothing never needs: a sixth of the mesh's memory.
struct MyTraits : OpenMesh::DefaultTraits {
    HalfedgeAttributes(OpenMesh::Attributes::None);
};
using Mesh = OpenMesh::TriMesh_ArrayKernelT<MyTraits>;

void smooth(Mesh& mesh, int iterations) {
    using Smoother = OpenMesh::Smoother::JacobiLaplaceSmootherT<Mesh>;
    Smoother smoother(mesh);
    smoother.initialize(Smoother::Tangential_and_Normal, Smoother::C1);  // with uniform weights
    smoother.smooth(unsigned(std::max(iterations, 0)));
}
}

SaveAnchorReturnInfo SmoothMeshFileOpenMesh(const std::string& input, const std::string& output, int iterations,
                                            const Job& job) {
    auto fail = [&](const std::string& reason) {
        logFormat("Error: %s", reason.c_str());
        job.fail(reason);
        return SaveAnchorReturnInfo{};
    };
    auto start = std::chrono::steady_clock::now();
    auto lap = [&] { return std::chrono::duration<double>(std::chrono::steady_clock::now() - std::exchange(start, std::chrono::steady_clock::now())).count(); };

    Mesh mesh;
    {
        auto content = readObj(input);
        if (!content) return fail(content.reason());
        toOpenMesh(content->mesh, mesh);
    }
    logFormat("read mesh...done (%.2fs)", lap());
    logFormat("  #V %zu", mesh.n_vertices());
    if (!job.report(0.3f)) return fail("Cancelled");

    smooth(mesh, iterations);
    double seconds = lap();
    logFormat("smoothing...done (%.2fs, %.0f Vertices/s)", seconds, iterations * double(mesh.n_vertices()) / seconds);
    if (!job.report(0.8f)) return fail("Cancelled");

    SaveAnchorReturnInfo info;
    info.numVerts = mesh.n_vertices();
    info.numFaces = mesh.n_faces();
    std::string head = "# " + std::to_string(info.numVerts) + " vertices, " + std::to_string(info.numFaces) + " faces\n";
    auto written = writeObj(output, fromOpenMesh(mesh), {head, ObjNumbers::SixDigits});
    if (!written) return fail(written.reason());
    logFormat("write mesh...done (%.2fs)", lap());
    info.success = 1;
    job.report(1);
    return info;
}
