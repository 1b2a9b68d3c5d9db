#include "core/meshing/DecimateOpenMesh.h"

#include "core/base/Log.h"
#include "core/meshing/OpenMeshMesh.h"

#include <OpenMesh/Tools/Decimater/DecimaterT.hh>
#include <OpenMesh/Tools/Decimater/ModAspectRatioT.hh>
#include <OpenMesh/Tools/Decimater/ModNormalDeviationT.hh>
#include <OpenMesh/Tools/Decimater/ModQuadricT.hh>

namespace {
using Mesh = OpenMesh::TriMesh_ArrayKernelT<>;
using Decimater = OpenMesh::Decimater::DecimaterT<Mesh>;

template <class AddModules>
Result<void> decimate(SimpleObjMesh& simple, float fraction, AddModules&& addModules) {
    Mesh mesh;
    toOpenMesh(simple, mesh);
    simple = {};
    mesh.request_face_normals();
    mesh.update_face_normals();
    size_t collapses = 0;
    const size_t vertices = mesh.n_vertices(), target = size_t(float(vertices) * fraction);
    {
        Decimater decimater(mesh);
        addModules(decimater);
        if (!decimater.initialize()) return Failure{"The mesh can't be decimated"};
        if (target < vertices) collapses = decimater.decimate(vertices - target);
        mesh.garbage_collection();
    }
    logFormat("  # executed collapses: %zu  # vertices: %zu, %.1f%%", collapses, mesh.n_vertices(),
              100 * double(mesh.n_vertices()) / double(vertices));
    simple = fromOpenMesh(mesh);
    return {};
}
}

Result<void> decimateForShape(SimpleObjMesh& mesh, float fraction) {
    return decimate(mesh, fraction, [](Decimater& decimater) {
        OpenMesh::Decimater::ModAspectRatioT<Mesh>::Handle shape;
        decimater.add(shape);
        decimater.module(shape).set_aspect_ratio(5);
        decimater.module(shape).set_binary(false);
        OpenMesh::Decimater::ModNormalDeviationT<Mesh>::Handle turning;
        decimater.add(turning);
        decimater.module(turning).set_normal_deviation(15);
        decimater.module(turning).set_binary(true);
    });
}

Result<void> decimateQuadric(SimpleObjMesh& mesh, float fraction) {
    return decimate(mesh, fraction, [](Decimater& decimater) {
        OpenMesh::Decimater::ModQuadricT<Mesh>::Handle quadric;
        decimater.add(quadric);
        decimater.module(quadric).unset_max_err();
    });
}
