#include "core/meshing/EditFile.h"
#include "core/meshing/MeshFiles.h"
#include "core/meshing/OpenMeshMesh.h"

#include <OpenMesh/Tools/Smoother/JacobiLaplaceSmootherT.hh>

namespace {
/// Half-edges without the link back, which smoothing never needs: a sixth of the mesh's memory.
struct MyTraits : OpenMesh::DefaultTraits {
    HalfedgeAttributes(OpenMesh::Attributes::None);
};
using Mesh = OpenMesh::TriMesh_ArrayKernelT<MyTraits>;
}

SaveAnchorReturnInfo SmoothMeshFileOpenMesh(const std::string& input, const std::string& output, int iterations,
                                            const Job& job) {
    return editMeshFile(input, output, {}, job, [&](ObjText& content, const Job& step) -> Result<void> {
        Mesh mesh;
        toOpenMesh(content.mesh, mesh);
        content.mesh = {};
        using Smoother = OpenMesh::Smoother::JacobiLaplaceSmootherT<Mesh>;
        Smoother smoother(mesh);
        smoother.initialize(Smoother::Tangential_and_Normal, Smoother::C1);  // with uniform weights
        for (int i = 0; i < iterations && step.report(float(i) / float(iterations)); ++i) smoother.smooth(1);
        content.mesh = fromOpenMesh(mesh);
        return {};
    });
}
