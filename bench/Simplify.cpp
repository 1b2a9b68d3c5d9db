/*
 * Compares the ways to simplify a mesh by time, memory and loss of shape, on noisy rooms that are
 * generated. One part runs every registered method from file to file and measures against the
 * exact room; another runs in memory and gives its figures in relation to Open3D's; the last takes
 * a mesh of 15 million faces through the method in chunks. The errors are root mean squares over
 * points spread on the simplified surface, so a region counts by its area and not by its number of
 * vertices.
 */
#include "app/refine/Simplify.h"
#include "bench/Benchmark.h"
#include "bench/SurfacePoints.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/geometry/ObjText.h"
#include "core/meshing/DecimateOpenMesh.h"
#include "core/meshing/EdgeCollapse.h"
#include "core/meshing/FastSimplify.h"
#include "core/meshing/SimplifyFiles.h"
#include "tests/support/NoisyRoom.h"

#include <Eigen/Geometry>
#include <cmath>
#include <cstdio>
#include <malloc.h>
#include <open3d/geometry/KDTreeFlann.h>
#include <open3d/geometry/PointCloud.h>
#include <open3d/geometry/TriangleMesh.h>

namespace {
using Eigen::Vector3d;

open3d::geometry::TriangleMesh toOpen3d(const SimpleObjMesh& mesh) {
    open3d::geometry::TriangleMesh result;
    for (size_t v = 0; v < mesh.numVertices(); ++v)
        result.vertices_.emplace_back(mesh.positions[3 * v], mesh.positions[3 * v + 1], mesh.positions[3 * v + 2]);
    for (size_t f = 0; f < mesh.numFaces(); ++f)
        result.triangles_.emplace_back(mesh.indices[3 * f], mesh.indices[3 * f + 1], mesh.indices[3 * f + 2]);
    return result;
}

// The distance to the plane holds only if the point projects into the triangle; otherwise the
// nearest place is on an edge. For (0,0,0), (1,0,0), (0,1,0) the point (0.2, 0.2, 3) is 3 away by
// the plane, and (2, 0, 0) is 1 away by an edge.
double distanceToTriangle(const Vector3d& p, const Vector3d& a, const Vector3d& b, const Vector3d& c) {
    const Vector3d normal = (b - a).cross(c - a);
    auto toEdge = [&](const Vector3d& from, const Vector3d& to) {
        const Vector3d edge = to - from;
        // t is where the point falls along the edge, held between its two ends. The tiny lower
        // bound keeps an edge without length from dividing by zero; t is then 0 and the distance
        // is that to the corner.
        const double t = std::clamp((p - from).dot(edge) / std::max(edge.squaredNorm(), 1e-30), 0.0, 1.0);
        return (from + t * edge - p).norm();
    };
    const bool inside = (b - a).cross(p - a).dot(normal) >= 0 && (c - b).cross(p - b).dot(normal) >= 0 && (a - c).cross(p - c).dot(normal) >= 0;
    // In a triangle without area the normal is zero and all three tests above pass. The length
    // check sends such triangles on to the edges, as normalising would give no direction.
    if (inside && normal.norm() > 0) return std::abs((p - a).dot(normal.normalized()));
    return std::min({toEdge(a, b), toEdge(b, c), toEdge(c, a)});
}

/// Distances to a surface, looked for around the nearest vertices.
class Surface {
public:
    // Lists for every vertex the triangles that touch it, so that a query can go from near
    // vertices to the faces around them.
    explicit Surface(const open3d::geometry::TriangleMesh& mesh)
        : mesh_(mesh), tree_(mesh), around_(mesh.vertices_.size()) {
        for (size_t t = 0; t < mesh.triangles_.size(); ++t)
            for (int corner : mesh.triangles_[t]) around_[size_t(corner)].push_back(uint32_t(t));
    }
    double distance(const Vector3d& p) const {
        std::vector<int> near;
        std::vector<double> squares;
        // Only triangles at the four nearest vertices are tried. A large one whose corners all lie
        // further off can be missed, so the result may be too great but never too small.
        tree_.SearchKNN(p, 4, near, squares);
        // Stays infinite if no triangle touches the vertices found.
        double least = INFINITY;
        for (int vertex : near)
            for (uint32_t t : around_[size_t(vertex)]) {
                const Eigen::Vector3i& c = mesh_.triangles_[t];
                least = std::min(least, distanceToTriangle(p, mesh_.vertices_[size_t(c[0])], mesh_.vertices_[size_t(c[1])], mesh_.vertices_[size_t(c[2])]));
            }
        return least;
    }

private:
    // Only a reference: the mesh has to outlive the surface and must not change, or the tree and
    // the lists no longer fit it.
    const open3d::geometry::TriangleMesh& mesh_;
    open3d::geometry::KDTreeFlann tree_;
    std::vector<std::vector<uint32_t>> around_;
};

/// RMS over evenly spread points of the simplified mesh.
double rms(const Surface& original, const open3d::geometry::TriangleMesh& simplified) {
    // Sampling is not a const operation in Open3D, so it works on a copy.
    auto mesh = simplified;
    const auto points = mesh.SamplePointsUniformly(200'000)->points_;
    std::vector<double> squares(points.size());
    // Every index writes only its own element, which needs no lock. The sum is made afterwards in
    // a fixed order and doesn't depend on how the work was divided.
    parallelFor(points.size(), [&](size_t i) { squares[i] = std::pow(original.distance(points[i]), 2); }, 256);
    double sum = 0;
    for (double square : squares) sum += square;
    return std::sqrt(sum / double(squares.size()));
}

void againstOpen3d() {
    const SimpleObjMesh room = noisyRoom(1'000'000, 0.002f);
    const size_t target = 100'000;
    const auto original = toOpen3d(room);
    const Surface surface(original);
    double reference = 0, referenceDistance = 0;
    auto tell = [&](const char* name, double time, const open3d::geometry::TriangleMesh& mesh) {
        const double distance = rms(surface, mesh);
        // The first result told becomes the 100 % of all later ones, so Open3D has to run first.
        // If it took 8 s, a method of 2 s shows 25 %.
        if (!reference) reference = time, referenceDistance = distance;
        std::printf("%-22s %7.2f s (%3.0f %%) %8zu faces %8.3f mm (%3.0f %%)\n", name, time, 100 * time / reference, mesh.triangles_.size(),
                    distance * 1000, 100 * distance / referenceDistance);
    };
    std::printf("%zu faces to %zu; time and distance also in %% of Open3D's\n", room.numFaces(), target);
    std::shared_ptr<open3d::geometry::TriangleMesh> theirs;
    const double time = seconds([&] { theirs = original.SimplifyQuadricDecimation(int(target), INFINITY, 1.0); });
    tell("Open3D", time, *theirs);

    auto ours = [&](const char* name, auto&& work) {
        // Each method gets a fresh copy, made before the clock starts, because it changes the mesh
        // in place.
        SimpleObjMesh mesh = room;
        const double time = seconds([&] { work(mesh); });
        tell(name, time, toOpen3d(mesh));
    };
    ours("fast", [&](SimpleObjMesh& mesh) {
        ObjText content;
        // Moved in and out again, so that no copying of the arrays is charged to the method.
        content.mesh = std::move(mesh);
        simplify_mesh(content, target);
        mesh = std::move(content.mesh);
    });
    ours("edge collapse", [&](SimpleObjMesh& mesh) { collapseEdges(mesh, target); });
    // These two take the share to keep instead of a number of faces: 0.1 of about a million
    // matches the target of the others.
    ours("OpenMesh, quadric", [&](SimpleObjMesh& mesh) { (void)decimateQuadric(mesh, 0.1f); });
    ours("OpenMesh, shape", [&](SimpleObjMesh& mesh) { (void)decimateForShape(mesh, 0.1f); });
}

/// From file to file; memory counts against the arrays of the mesh.
void everyMethod() {
    const TemporaryFolder folder;
    const std::string in = folder.path() / "in.obj", out = folder.path() / "out.obj";
    SimpleObjMesh room = noisyRoom(2'000'000, 0.004f);
    // Positions and indices both take four bytes an element. Memory is later divided by this, so
    // 3.0 means three times the size of the mesh itself.
    const double bytes = 4 * double(room.positions.size() + room.indices.size());
    (void)writeObj(in, room, {});
    std::printf("%zu noisy faces to 5 %%, from file to file\n", room.numFaces());
    // The methods read the file, so the mesh in memory is released lest it raise the base of each.
    room = {};
    for (const Simplifier& method : simplifiers()) {
        malloc_trim(0);
        peakMemory();
        const size_t base = peakMemory();   // nothing ran since: what is in use now
        const double time = seconds([&] { method.run(in, out, 0.05f, {}); });
        // Taken before the result is read back, which would otherwise add to the peak of the
        // method.
        const double memory = double(peakMemory() - base) / bytes;
        const SimpleObjMesh mesh = readObj(out)->mesh;
        double sum = 0;
        const auto points = surfacePoints(mesh);
        // The exact shape of the room is known, so the noise of the input counts as error too and
        // a method can gain by evening it out.
        for (const Eigen::Vector3f& point : points) sum += std::pow(double(distanceToRoom(point)), 2);
        std::printf("%-22s %7.2f s %8zu faces %8.3f mm %6.1f × the mesh\n", method.name, time, mesh.numFaces(),
                    1000 * std::sqrt(sum / double(points.size())), memory);
    }
}

void inChunks() {
    const TemporaryFolder folder;
    const std::string path = folder.path() / "room.obj";
    {
        // The mesh lives only in this block and is gone before the peak is reset below; in chunks
        // the memory is the point of the measurement.
        const SimpleObjMesh room = noisyRoom(15'000'000, 0.002f);
        (void)writeObj(path, room, {});
        std::printf("%zu faces from file to file, in chunks: ", room.numFaces());
    }
    peakMemory();
    SaveAnchorReturnInfo info;
    // Input and output are the same file, so the large mesh is replaced by its simplified form.
    const double time = seconds([&] { info = SimplifyMeshFileChunks(path, path, 0.1f); });
    std::printf("%.1f s to %llu faces, %.1f GB\n", time, static_cast<unsigned long long>(info.numFaces), double(peakMemory()) / 1e9);
}

void run() {
    everyMethod();
    againstOpen3d();
    inChunks();
}
}

extern const Benchmark simplifying{"simplify", "two million noisy faces to a twentieth by every method; one million to a tenth, against Open3D's quadric decimation; 15 million in chunks", run};
