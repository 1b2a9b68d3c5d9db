#include "core/meshing/OpenMeshMesh.h"
#include "core/meshing/Smooth.h"

#include <OpenMesh/Tools/Smoother/JacobiLaplaceSmootherT.hh>

namespace {
/// Half-edges without the link back, which smoothing never needs: a sixth of the mesh's memory.
struct MyTraits : OpenMesh::DefaultTraits {
    HalfedgeAttributes(OpenMesh::Attributes::None);
};
using Mesh = OpenMesh::TriMesh_ArrayKernelT<MyTraits>;
}

void smoothGently(SimpleObjMesh& mesh, int iterations, const Job& job) {
    Mesh smoothed;
    toOpenMesh(mesh, smoothed);
    mesh = {};
    using Smoother = OpenMesh::Smoother::JacobiLaplaceSmootherT<Mesh>;
    Smoother smoother(smoothed);
    smoother.initialize(Smoother::Tangential_and_Normal, Smoother::C1);  // with uniform weights
    for (int i = 0; i < iterations && job.report(float(i) / float(iterations)); ++i) smoother.smooth(1);
    mesh = fromOpenMesh(smoothed);
}
