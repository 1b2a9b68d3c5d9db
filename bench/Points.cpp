/*
 * Turns point clouds into meshes and prints the time, the memory and how well the mesh fits the
 * true surface. The table's cloud comes from a simulated capture and is meshed with its normals,
 * without them, and with normals estimated from the cameras; a large noisy cloud of a room,
 * sampled straight from the scene, follows. The same routine judges them all by comparing with the
 * scene itself, so clouds and cameras must be in the scene's coordinates. Fixed random seeds keep
 * the sampling the same from run to run.
 */
#include "app/recording/SessionDriver.h"
#include "bench/Benchmark.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/geometry/KDTreeVectorOfVectorsAdaptor.h"
#include "core/geometry/ObjText.h"
#include "core/geometry/PlyFile.h"
#include "core/meshing/CloudToMesh.h"
#include "platform/ar/simulated/SimulatedWalk.h"
#include "platform/preferences/Folders.h"
#include "platform/scene/Shapes.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <random>

using namespace capture;
using Eigen::Vector3d, Eigen::Vector3f;

namespace {
// Gives the capture somewhere to report to without a screen. Whether saved is set afterwards is
// how the caller learns if there is a scan.
struct Silent final : CaptureView {
    std::shared_ptr<Scan> saved;
    void showAlert(const std::string&, const std::string& message, const std::vector<AlertAction>&) override { std::printf("  %s\n", message.c_str()); }
    void scanSaved(const std::shared_ptr<Scan>& scan) override { saved = scan; }
};

// An empty cloud stands for a failed capture; run() tests for that.
struct Captured {
    PlyContent cloud;                 ///< in the scene's own place
    std::vector<Vector3d> cameras;
};

Captured capturedPoints(const std::shared_ptr<const ar::SimulatedScene>& scene) {
    Silent view;
    CaptureController controller(std::make_unique<ar::Session>(ar::simulatedSource({.scene = scene}), 1), view);
    controller.scanModeSelected(ScanMode::PointCloud);
    controller.viewWillAppear();
    SessionDriver(controller, {.checksDisk = false}).run([] { return true; });
    const auto map = controller.session->currentWorldMap();
    if (!view.saved || !map) return {};
    auto cloud = readPly(view.saved->url / "points.ply");
    if (!cloud) return {};
    const Eigen::Matrix4f placeFromWorld = map->placeFromWorld;
    for (Vector3f& point : cloud->points) point = (placeFromWorld * point.homogeneous()).head<3>().eval();
    // Directions take just the 3 x 3 part of the matrix, as the shift would change where they
    // point.
    for (Vector3f& normal : cloud->normals) normal = (placeFromWorld.topLeftCorner<3, 3>() * normal).eval();
    Captured captured{std::move(*cloud), {}};
    // The cameras are moved by the same matrix as the points, because the normals are later
    // estimated from both together.
    for (const CameraFrame& frame : view.saved->loadCameraFrames({})) captured.cameras.push_back((placeFromWorld * frame.cameraPoseARFrame).topRightCorner<3, 1>().cast<double>());
    return captured;
}

struct Spot {
    Vector3f point, normal;
};

/// Spots spread evenly over a mesh.
std::vector<Spot> spread(const SimpleObjMesh& mesh, size_t count) {
    auto corner = [&](size_t i) { return Vector3f(Vector3f::Map(&mesh.positions[3 * size_t(mesh.indices[i])])); };
    std::vector<double> until(mesh.numFaces());
    double area = 0;
    // Running sum of the cross products' lengths, twice the faces' areas; the factor doesn't
    // matter since the sum is only compared with shares of its own total.
    for (size_t f = 0; f < until.size(); ++f) until[f] = area += double((corner(3 * f + 1) - corner(3 * f)).cross(corner(3 * f + 2) - corner(3 * f)).norm());
    std::mt19937 random(1);
    std::uniform_real_distribution<float> any(0, 1);
    std::vector<Spot> spots;
    for (size_t i = 0; i < count; ++i) {
        // Steps through the total area evenly and takes the face where the step falls. Faces of
        // weight 1 and 3 with four spots: the steps 0.5, 1.5, 2.5 and 3.5 give the first face one
        // spot and the second three. Faces without area are passed over, so the normal below has a
        // length to divide by. The mesh must have some area.
        const size_t f = size_t(std::lower_bound(until.begin(), until.end(), area * (double(i) + 0.5) / double(count)) - until.begin());
        float u = any(random), v = any(random);
        // Folds the outer half of the square back into the triangle, which keeps the spread even:
        // (0.8, 0.7) becomes (0.2, 0.3).
        if (u + v > 1) u = 1 - u, v = 1 - v;
        const Vector3f a = corner(3 * f), ab = corner(3 * f + 1) - a, ac = corner(3 * f + 2) - a;
        spots.push_back({a + u * ab + v * ac, ab.cross(ac).normalized()});
    }
    return spots;
}

struct Errors {
    double median, worst, above;   ///< millimetres; of all but a hundredth; the share above a limit
};

// Takes its own copy, as it sorts. The list mustn't be empty. Of 200000 distances the worst is the
// one at index 198000, so single outliers don't decide it; a distance equal to the limit doesn't
// count as above.
Errors errorsOf(std::vector<float> metres, float limit) {
    std::sort(metres.begin(), metres.end());
    const auto above = metres.end() - std::upper_bound(metres.begin(), metres.end(), limit);
    return {1e3 * double(metres[metres.size() / 2]), 1e3 * double(metres[metres.size() * 99 / 100]), double(above) / double(metres.size())};
}

/// Makes the mesh, and tells how far it lies from the truth, and what it lacks of the things that the scene is about.
void measure(const char* name, const PlyContent& cloud, const ar::SimulatedScene& scene, const TemporaryFolder& folder) {
    const auto ply = folder.path() / "points.ply", obj = folder.path() / "mesh.obj";
    if (!writePly(ply, {cloud.points, cloud.normals, {}})) return (void)std::puts("  no room for the cloud");
    peakMemory();
    // Begins as a failure because the result is assigned inside the timed lambda.
    Result<SaveAnchorReturnInfo> made = Failure{};
    const double time = seconds([&] { made = ConvertCloudToMesh(ply, obj); });
    const size_t memory = peakMemory();
    if (!made) return (void)std::printf("  %-24s %s\n", name, made.reason().c_str());
    const SimpleObjMesh mesh = readObj(obj)->mesh;
    const std::vector<Spot> on = spread(mesh, 200000);
    std::vector<float> off(on.size());
    // The sign is dropped, so lying inside the true surface is as wrong as lying outside.
    parallelFor(on.size(), [&](size_t i) { off[i] = std::abs(scene.distance(on[i].point)); }, 1024);
    const Errors errors = errorsOf(std::move(off), 0.02f);
    std::printf("  %-24s %8zu %8zu %5.1f s %5zu MB %6.2f mm %6.1f mm %6.2f %%", name, cloud.points.size(), mesh.numFaces(), time, memory >> 20,
                errors.median, errors.worst, 100 * errors.above);

    // How much of the things is there, as far as points show it: a surface within 5 mm that looks the same way.
    Eigen::AlignedBox3f things = scene.subject();
    // Leaves out the lowest 3 mm, where the things meet what they stand on.
    things.min().y() += 0.003f;
    const mvicp::KDTreeVectorOfVectorsAdaptor<Vector3f> tree(cloud.points);
    std::vector<Spot> shown = spread(scene.surface(0.004f, things), 100000);
    // Spots without a captured point within 5 mm go, so the mesh isn't charged for what the
    // capture missed. The limit is passed squared.
    std::erase_if(shown, [&](const Spot& spot) { return !tree.nearest(spot.point, 0.005f * 0.005f); });
    const auto surface = view3d::meshGeometry(SimpleObjMesh(mesh));
    surface->prepareHits();
    constexpr float reach = 0.005f;
    std::vector<uint8_t> found(shown.size());
    parallelFor(shown.size(), [&](size_t i) { found[i] = surface->hit({shown[i].point + reach * shown[i].normal, -shown[i].normal}, false, 2 * reach).has_value(); }, 1024);
    // With no spots left this prints 0 % instead of dividing by zero.
    std::printf(" %6.1f %%\n", 100 * double(std::count(found.begin(), found.end(), 1)) / double(std::max<size_t>(1, found.size())));
}

void run() {
    TemporaryFolder documents;
    setDocumentsFolder(documents.path());
    const auto table = ar::SimulatedScene::named("table");
    std::printf("  %-24s %8s %8s %7s %8s %9s %9s %8s %8s\n", "", "points", "faces", "time", "memory", "error", "99 %", "> 20 mm", "things");
    Captured captured = capturedPoints(table);
    if (captured.cloud.points.empty()) return (void)std::puts("  no points were captured");
    measure("table, its normals", captured.cloud, *table, documents);
    // The three runs change one cloud in turn: the points stay the same and only the normals
    // differ, which makes the rows comparable.
    captured.cloud.normals.clear();
    measure("without normals", captured.cloud, *table, documents);
    estimateCloudNormals(captured.cloud, captured.cameras);
    measure("by the cameras", captured.cloud, *table, documents);
    setDocumentsFolder({});

    const auto room = ar::SimulatedScene::named("room");
    std::mt19937 random(1);
    std::normal_distribution<float> noise(0, 0.003f);
    PlyContent cloud;
    for (const Spot& spot : spread(room->surface(0.03f), 1000000))
        cloud.points.push_back(spot.point + noise(random) * spot.normal), cloud.normals.push_back(spot.normal);
    measure("a room", cloud, *room, documents);
}
}

extern const Benchmark pointsToMesh{"points", "a captured cloud becomes a mesh: time, memory, distance to the truth", run};
