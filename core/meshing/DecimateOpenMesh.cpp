#include "core/meshing/DecimateOpenMesh.h"

#include "core/base/Log.h"
#include "core/meshing/FarthestMove.h"
#include "core/meshing/OpenMeshMesh.h"

#include <OpenMesh/Tools/Decimater/DecimaterT.hh>
#include <OpenMesh/Tools/Decimater/ModAspectRatioT.hh>
#include <OpenMesh/Tools/Decimater/ModNormalDeviationT.hh>
#include <OpenMesh/Tools/Decimater/ModNormalFlippingT.hh>
#include <OpenMesh/Tools/Decimater/ModQuadricT.hh>

namespace {
using Mesh = OpenMesh::TriMesh_ArrayKernelT<>;
using Decimater = OpenMesh::Decimater::DecimaterT<Mesh>;

/// The planes around a vertex don't see an open border move within a flat surface: that costs, too.
struct Quadric : OpenMesh::Decimater::ModQuadricT<Mesh> {
    using Base = OpenMesh::Decimater::ModQuadricT<Mesh>;
    using Base::Base;
    float collapse_priority(const CollapseInfo& collapse) override {
        const float cost = Base::collapse_priority(collapse);
        const Mesh& mesh = collapse.mesh;
        if (cost < 0 || !mesh.is_boundary(collapse.v0)) return cost;
        const auto border = mesh.halfedge_handle(collapse.v0);
        const auto next = mesh.to_vertex_handle(border), previous = mesh.from_vertex_handle(mesh.prev_halfedge_handle(border));
        const auto straight = mesh.point(next == collapse.v1 ? previous : next) - collapse.p1;
        return cost + float((straight % (collapse.p0 - collapse.p1)).sqrnorm());
    }
};

class Progress : public OpenMesh::Decimater::Observer {
public:
    Progress(const Job& job, size_t collapses) : Observer(4096), job_(job), collapses_(collapses) {}
    void notify(size_t step) override { job_.report(float(step) / float(collapses_)); }
    bool abort() const override { return job_.cancelled(); }

private:
    const Job& job_;
    size_t collapses_;
};

template <class AddModules>
Result<void> decimate(SimpleObjMesh& simple, float fraction, const Job& job, AddModules&& addModules) {
    Mesh mesh;
    const size_t vertices = simple.numVertices(), target = size_t(float(vertices) * fraction);   // without those that follow
    toOpenMesh(simple, mesh);
    simple = {};
    mesh.request_face_normals();
    mesh.update_face_normals();
    size_t collapses = 0;
    {
        Decimater decimater(mesh);
        addModules(decimater);
        if (!decimater.initialize()) return Failure{"The mesh can't be decimated"};
        Progress progress(job, vertices - target);
        decimater.set_observer(&progress);
        if (target < vertices && !job.cancelled()) collapses = decimater.decimate(vertices - target);
        mesh.garbage_collection();
    }
    logFormat("  # executed collapses: %zu  # vertices: %zu, %.1f%%", collapses, mesh.n_vertices(),
              100 * double(mesh.n_vertices()) / double(vertices));
    simple = fromOpenMesh(mesh);
    return {};
}
}

Result<void> decimateForShape(SimpleObjMesh& mesh, float fraction, const Job& job) {
    return decimate(mesh, fraction, job, [](Decimater& decimater) {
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

Result<void> decimateQuadric(SimpleObjMesh& mesh, float fraction, const Job& job) {
    const double area = areaOf(mesh), vertices = std::max(double(fraction) * double(mesh.numVertices()), 1.0);
    const double weight = 3 * area / vertices;   // of a remaining vertex, in the mean: each face counts for three
    const double most = 2 * weight * std::pow(farthestMove(area, size_t(2 * vertices)), 2);
    return decimate(mesh, fraction, job, [most](Decimater& decimater) {
        OpenMesh::Decimater::ModHandleT<Quadric> quadric;
        decimater.add(quadric);
        decimater.module(quadric).set_max_err(most, false);
        OpenMesh::Decimater::ModNormalFlippingT<Mesh>::Handle turning;   // within a plane, folding over costs nothing
        decimater.add(turning);
        decimater.module(turning).set_max_normal_deviation(60);
    });
}
