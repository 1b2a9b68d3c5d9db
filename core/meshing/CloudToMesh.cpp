#include "core/meshing/CloudToMesh.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/KDTreeVectorOfVectorsAdaptor.h"
#include "core/geometry/ObjText.h"
#include "core/geometry/OpenCloud.h"
#include "core/geometry/PlyFile.h"
#include "core/meshing/FastSimplify.h"

#include <Eigen/Eigenvalues>
#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <open3d/geometry/TriangleMesh.h>
#include <pthread.h>
#include <queue>

using Eigen::Vector3d;
using Tree = mvicp::KDTreeVectorOfVectorsAdaptor<Vector3d>;

namespace {
constexpr double grid = 0.006;            // metres between the points that the reconstruction gets
constexpr double smoothing = 0.07;        // the widest radius in which they are evened out, where they lie far apart
constexpr size_t enough = 30;             // neighbours to even out a point; more would round off small things
constexpr double alike = 0.7;             // cosine between normals of the same side: a thin wall has two
constexpr double margin = 1.1;            // of the reconstruction's cube around the points
constexpr size_t fewest = 50;             // points; the library can't cope with a handful
constexpr double farthestPlace = 1000;    // from the origin: a mesh has six digits
constexpr double farthest = 0.03;         // from the points: what lies beyond was never seen

struct Plane {
    Vector3d middle, normal;
};

/// Threads that start meanwhile get small stacks. The reconstruction starts thousands, one after the other; those of the
/// usual size were given back to the system each time, which took most of its time.
struct SmallStacks {
    pthread_attr_t before;
    SmallStacks() {
        pthread_getattr_default_np(&before);
        pthread_attr_t small;
        pthread_getattr_default_np(&small);
        pthread_attr_setstacksize(&small, 1 << 20);
        pthread_setattr_default_np(&small);
        pthread_attr_destroy(&small);
    }
    ~SmallStacks() {
        pthread_setattr_default_np(&before);
        pthread_attr_destroy(&before);
    }
    SmallStacks(const SmallStacks&) = delete;
};

/// The plane through some points within `radius`, near ones counting more.
Plane planeThrough(const Tree::Found& found, const std::vector<Vector3d>& points, double radius) {
    auto weight = [&](double squaredDistance) { return std::exp(-squaredDistance / (radius * radius)); };
    Vector3d middle = Vector3d::Zero();
    double weights = 0;
    for (const auto& [i, distance] : found) middle += weight(distance) * points[i], weights += weight(distance);
    middle /= weights;
    Eigen::Matrix3d spread = Eigen::Matrix3d::Zero();
    for (const auto& [i, distance] : found) spread += weight(distance) * (points[i] - middle) * (points[i] - middle).transpose();
    Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver;
    solver.computeDirect(spread);
    return {middle, solver.eigenvectors().col(0).normalized()};
}

/// Without points at absurd places, for which the library has no cells.
open3d::geometry::PointCloud withinReach(const open3d::geometry::PointCloud& cloud) {
    std::vector<size_t> kept;
    for (size_t i = 0; i < cloud.points_.size(); ++i)
        if (cloud.points_[i].norm() < farthestPlace) kept.push_back(i);
    return *cloud.SelectByIndex(kept);
}

/// Moves every point onto the plane of its neighbours on the same side of the surface, and drops those that have none:
/// a single one far off would stretch the reconstruction's cube until nothing else shows in it.
void evenOut(open3d::geometry::PointCloud& cloud) {
    const std::vector<Vector3d>&points = cloud.points_, &normals = cloud.normals_;
    const Tree tree(points);
    std::vector<Vector3d> moved = points;
    std::vector<uint8_t> alone(points.size());
    parallelRanges(points.size(), 256, [&](size_t begin, size_t end) {
        Tree::Found found;
        for (size_t i = begin; i < end; ++i) {
            double radius = 2 * grid;
            for (;; radius = std::min(1.5 * radius, smoothing)) {
                tree.within(points[i], radius * radius, found);
                std::erase_if(found, [&](const auto& neighbour) { return normals[neighbour.first].dot(normals[i]) < alike; });
                if (found.size() >= enough || radius == smoothing) break;
            }
            if ((alone[i] = found.size() < 3)) continue;
            const Plane plane = planeThrough(found, points, radius);
            moved[i] -= plane.normal.dot(points[i] - plane.middle) * plane.normal;
        }
    });
    std::vector<size_t> kept;
    for (size_t i = 0; i < alone.size(); ++i)
        if (!alone[i]) kept.push_back(i);
    cloud.points_ = std::move(moved);
    cloud = *cloud.SelectByIndex(kept);
}

/// Whether a triangle has a surface and no edge shorter than a tenth of a millimetre.
bool isSound(const Vector3d& a, const Vector3d& b, const Vector3d& c) {
    return (b - a).cross(c - a).norm() >= 1e-7 && (b - c).norm() >= 1e-4 && (a - b).norm() >= 1e-4 && (a - c).norm() >= 1e-4;
}
}

bool hasUsefulNormals(const PlyContent& cloud) {
    return cloud.normals.size() == cloud.points.size() && std::any_of(cloud.normals.begin(), cloud.normals.end(), [](const Eigen::Vector3f& n) { return n.squaredNorm() > 0.25f; });
}

void estimateCloudNormals(PlyContent& cloud, const std::vector<Vector3d>& cameras) {
    const double step = cameras.empty() ? 0.02 : 0.01;
    constexpr double reach = 0.05, nearReach = 0.025;
    const auto thin = withinReach(openCloud(cloud)).VoxelDownSample(step);
    const std::vector<Vector3d>& points = thin->points_;
    cloud.normals.assign(cloud.points.size(), Eigen::Vector3f::Zero());
    if (points.empty()) return;
    const Tree tree(points);
    std::vector<Vector3d> normals(points.size());
    std::vector<std::vector<uint32_t>> neighbours(points.size());
    parallelRanges(points.size(), 256, [&](size_t begin, size_t end) {
        Tree::Found found;
        for (size_t i = begin; i < end; ++i) {
            const double radius = cameras.empty() ? reach : nearReach;
            tree.within(points[i], radius * radius, found);
            normals[i] = planeThrough(found, points, radius).normal;
            double facing = 0;   // the nearest cameras count nearly alone: others may look at the back
            for (const Vector3d& camera : cameras) facing += normals[i].dot(camera - points[i]) / std::pow((camera - points[i]).squaredNorm(), 4);
            if (facing < 0) normals[i] *= -1;
            for (const auto& [other, distance] : found)
                if (other != i && cameras.empty()) neighbours[i].push_back(other);
        }
    });

    // The side goes from neighbour to neighbour, over the flattest steps first.
    std::vector<uint8_t> reached(points.size());
    for (size_t first = 0; cameras.empty() && first < points.size(); ++first) {
        if (reached[first]) continue;
        std::vector<uint32_t> part;
        using Step = std::tuple<double, uint32_t, uint32_t>;   // how flat, to, from
        std::priority_queue<Step> steps;
        steps.emplace(1, uint32_t(first), uint32_t(first));
        while (!steps.empty()) {
            const auto [flat, to, from] = steps.top();
            steps.pop();
            if (std::exchange(reached[to], 1)) continue;
            part.push_back(to);
            if (normals[to].dot(normals[from]) < 0) normals[to] *= -1;
            for (uint32_t next : neighbours[to])
                if (!reached[next]) steps.emplace(std::abs(normals[next].dot(normals[to])), next, to);
        }
        // The lowest level surface is a floor or a table: it is seen from above.
        std::vector<uint32_t> level;
        std::copy_if(part.begin(), part.end(), std::back_inserter(level), [&](uint32_t i) { return std::abs(normals[i].y()) > 0.9; });
        std::sort(level.begin(), level.end(), [&](uint32_t a, uint32_t b) { return points[a].y() < points[b].y(); });
        double up = 0;
        for (size_t i = 0; i < (level.size() + 4) / 5; ++i) up += normals[level[i]].y();
        if (up < 0) for (uint32_t i : part) normals[i] *= -1;
    }
    parallelFor(cloud.points.size(), [&](size_t i) {
        const Vector3d point = cloud.point(i);
        if (!(point.norm() < farthestPlace)) return;
        if (const auto nearest = tree.nearest(point)) cloud.normals[i] = normals[nearest->place].cast<float>();
    }, 1024);
}

Result<SimpleObjMesh> poisson_mesh_from_cloud(const PlyContent& cloud, const Job& job) {
    open3d::geometry::PointCloud all = openCloud(cloud);
    all.RemoveNonFinitePoints();
    if (all.points_.empty()) return Failure{"The cloud holds no points"};
    const size_t count = all.points_.size();
    all = withinReach(all);
    if (all.points_.size() < count / 2) return Failure{"The cloud lies more than 1 km from its origin, too far for exact places"};
    auto points = all.VoxelDownSample(grid);
    // Where both sides of something thin met, the normals cancel out.
    std::vector<size_t> clear;
    for (size_t i = 0; i < points->normals_.size(); ++i)
        if (points->normals_[i].squaredNorm() > 0.01) clear.push_back(i);
    points = points->SelectByIndex(clear);
    if (points->points_.size() < fewest) return Failure{"The cloud holds too few points for a surface"};
    points->NormalizeNormals();
    logLine("begin moving least squares");
    evenOut(*points);
    if (points->points_.size() < fewest) return Failure{"The points lie too far apart for a surface"};
    if (!job.report(0.2f)) return Failure::cancelled();

    logLine("begin poisson reconstruction");
    // Finer cells than the points can fill change nothing but the time, which triples with each level.
    const double width = margin * (points->GetMaxBound() - points->GetMinBound()).maxCoeff();
    const auto depth = size_t(std::clamp(std::ceil(std::log2(width / (grid / 2))), 5., 10.));
    const auto surface = [&] {
        const SmallStacks stacks;
        return std::get<0>(open3d::geometry::TriangleMesh::CreateFromPointCloudPoisson(*points, depth, 0, float(margin), false, 1));
    }();
    if (!job.report(0.85f)) return Failure::cancelled();
    const std::vector<Vector3d>& corners = surface->vertices_;
    const Tree tree(points->points_);
    std::vector<uint8_t> seen(corners.size());
    parallelFor(corners.size(), [&](size_t i) { seen[i] = bool(tree.nearest(corners[i], farthest * farthest)); }, 1024);

    SimpleObjMesh mesh;
    std::vector<uint32_t> number(corners.size(), ~0u);
    for (const Eigen::Vector3i& face : surface->triangles_) {
        if (!seen[size_t(face[0])] || !seen[size_t(face[1])] || !seen[size_t(face[2])]) continue;
        if (!isSound(corners[size_t(face[0])], corners[size_t(face[1])], corners[size_t(face[2])])) continue;
        for (int k = 0; k < 3; ++k) {
            uint32_t& place = number[size_t(face[k])];
            if (place == ~0u) {
                place = uint32_t(mesh.numVertices());
                for (int axis = 0; axis < 3; ++axis) mesh.positions.push_back(float(corners[size_t(face[k])][axis]));
            }
            mesh.indices.push_back(place);
        }
    }
    if (!mesh.numFaces()) return Failure{"The points give no surface"};
    return mesh;
}

Result<SaveAnchorReturnInfo> ConvertCloudToMesh(const std::filesystem::path& path, const std::filesystem::path& output, const Job& job) try {
    auto cloud = readPly(path);
    if (!cloud) return cloud.failure();
    logFormat("Loaded %zu points", cloud->points.size());
    if (cloud->points.empty()) return Failure{"\"" + path.filename().string() + "\" holds no points"};
    if (!hasUsefulNormals(*cloud)) estimateCloudNormals(*cloud);
    auto mesh = poisson_mesh_from_cloud(*cloud, job.part(0, 0.9f));
    if (!mesh) return mesh.failure();
    ObjText content;
    content.mesh = std::move(*mesh);
    SaveAnchorReturnInfo made;
    made.inputNumVerts = content.mesh.numVertices(), made.inputNumFaces = content.mesh.numFaces();
    simplify_mesh(content, content.mesh.numFaces() / 5, {}, job.part(0.9f, 0.98f));
    if (!content.mesh.numFaces()) return Failure{"The points give no surface"};
    if (auto written = writeObj(output, content, {}, job); !written) return written.failure();
    if (job.cancelled()) return Failure::cancelled();
    made.numVerts = content.mesh.numVertices(), made.numFaces = content.mesh.numFaces(), made.success = 1;
    job.report(1);
    return made;
} catch (const std::exception& error) {
    logFormat("[cloud] %s", error.what());
    return Failure{"The points can't be made a mesh"};
}
