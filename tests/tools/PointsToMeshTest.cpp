#include "app/recording/SampleScan.h"
#include "app/refine/ScanPoints.h"
#include "core/base/OutputFile.h"
#include "core/geometry/ObjText.h"
#include "core/geometry/PlyFile.h"
#include "core/meshing/CloudToMesh.h"
#include "platform/ar/simulated/SimulatedScene.h"
#include "platform/scene/Shapes.h"
#include "tests/support/FolderContents.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {
const auto& world() {
    static const auto table = ar::SimulatedScene::named("table", ar::SimulatedScene::Light::Plain);
    return *table;
}

/// The things on the table with some of its top, a point every 6 mm.
PlyContent things() {
    Eigen::AlignedBox3f region = world().subject();
    region.min().y() -= 0.01f;
    const SimpleObjMesh mesh = world().surface(0.006f, region);
    PlyContent cloud;
    cloud.normals.resize(mesh.numVertices(), Eigen::Vector3f::Zero());
    for (size_t v = 0; v < mesh.numVertices(); ++v) cloud.points.push_back(Eigen::Vector3f::Map(&mesh.positions[v * 3]));
    for (size_t i = 0; i < mesh.indices.size(); i += 3) {
        const uint32_t* v = &mesh.indices[i];
        const Eigen::Vector3f normal = (cloud.points[v[1]] - cloud.points[v[0]]).cross(cloud.points[v[2]] - cloud.points[v[0]]);
        for (int k = 0; k < 3; ++k) cloud.normals[v[k]] += normal;
    }
    for (auto& normal : cloud.normals) normal.normalize();
    return cloud;
}

/// Metres from the truth: in the middle, and of all but every hundredth corner.
std::pair<float, float> errorsOf(const fs::path& file) {
    const auto read = readObj(file);
    if (!read || !read->mesh.numVertices()) return {1, 1};
    std::vector<float> errors;
    for (size_t v = 0; v < read->mesh.numVertices(); ++v) errors.push_back(std::abs(world().distance(Eigen::Vector3f::Map(&read->mesh.positions[v * 3]))));
    std::sort(errors.begin(), errors.end());
    return {errors[errors.size() / 2], errors[errors.size() * 99 / 100]};
}
}

TEST(PointsToMesh, FollowsTheSurfaceAndInventsNone) {
    const TemporaryFolder home;
    const PlyContent cloud = things();
    ASSERT_TRUE(writePly(home.path() / "points.ply", {cloud.points, cloud.normals, {}}));
    const auto made = ConvertCloudToMesh(home.path() / "points.ply", home.path() / "mesh.obj");
    ASSERT_TRUE(made) << made.reason();
    const auto [middle, most] = errorsOf(home.path() / "mesh.obj");
    EXPECT_LT(middle, 0.003f);
    EXPECT_LT(most, 0.03f);
    // Thin and hollow things keep their shape: nearly every point has the mesh close by, looking the same way.
    const auto surface = view3d::meshGeometry(readObj(home.path() / "mesh.obj")->mesh);
    size_t near = 0;
    for (size_t i = 0; i < cloud.points.size(); ++i) {
        const Eigen::Vector3f point = cloud.points[i], normal = cloud.normals[i];
        near += surface->hit({point + 0.005f * normal, -normal}, false, 0.01f).has_value();
    }
    EXPECT_GT(double(near) / double(cloud.points.size()), 0.9);

    auto right = [&](const std::vector<Eigen::Vector3d>& cameras) {
        PlyContent bare = cloud;
        estimateCloudNormals(bare, cameras);
        size_t count = 0, seen = 0;   // from above, not within or below the things
        for (size_t i = 0; i < bare.points.size(); ++i)
            if (cloud.normals[i].y() > 0.5f) ++seen, count += bare.normals[i].dot(cloud.normals[i]) > 0;
        return double(count) / double(seen);
    };
    std::vector<Eigen::Vector3d> walk;
    for (int i = 0; i < 60; ++i) walk.push_back(world().handheldPose(world().pathSeconds() / 60 * i).topRightCorner<3, 1>().cast<double>());
    EXPECT_GT(right(walk), 0.93);
    EXPECT_GT(right({}), 0.8);   // things cut off their table are the hardest
}

TEST(PointsToMesh, PointsFarOffSpoilNothing) {
    const TemporaryFolder home;
    for (const bool bare : {false, true}) {
        PlyContent cloud = things();
        for (const float place : {40.f, 900.f, 1e9f}) cloud.points.push_back({place, 0, 0}), cloud.normals.push_back({0, 1, 0});
        ASSERT_TRUE(writePly(home.path() / "points.ply", {cloud.points, bare ? std::vector<Eigen::Vector3f>() : cloud.normals, {}}));
        const auto made = ConvertCloudToMesh(home.path() / "points.ply", home.path() / "mesh.obj");
        ASSERT_TRUE(made) << made.reason();
        EXPECT_LT(errorsOf(home.path() / "mesh.obj").first, 0.003f);
    }
    PlyContent away = things();   // where a mesh would have steps of half a metre
    away.origin.x() = 4e6;
    ASSERT_TRUE(writePly(home.path() / "away.ply", away));
    EXPECT_FALSE(ConvertCloudToMesh(home.path() / "away.ply", home.path() / "away.obj"));
}

TEST(PointsToMesh, FailuresLeaveWhatWasThere) {
    const TemporaryFolder home;
    const fs::path mesh = home.path() / "mesh.obj";
    ASSERT_TRUE(writeFile(mesh, "earlier"));
    ASSERT_TRUE(writePly(home.path() / "empty.ply", {}));
    ASSERT_TRUE(writePly(home.path() / "one.ply", {{{0, 0, 0}}, {{0, 1, 0}}, {}}));
    ASSERT_TRUE(writeFile(home.path() / "damaged.ply", "ply\nnothing"));
    for (const char* name : {"empty.ply", "one.ply", "damaged.ply", "none.ply"}) EXPECT_FALSE(ConvertCloudToMesh(home.path() / name, mesh)) << name;
    EXPECT_EQ(*readFile(mesh), "earlier");
}

TEST(PointsToMesh, AScanOfPointsGetsAMeshAndACapturedOneStays) {
    const TemporaryFolder home;
    const PlyContent cloud = things();
    ASSERT_TRUE(writePly(home.path() / "points.ply", {cloud.points, cloud.normals, {}}));
    const auto scan = Scan::init(home.path());
    ASSERT_TRUE(scan);
    scan->scanInfo = ScanInfo();
    scan->scanInfo->captureMode = ScanMode::PointCloud;
    ASSERT_TRUE(scan->saveScanInfo());

    Job cancelled;
    cancelled.cancel();
    EXPECT_EQ(makeMeshOfPoints(*scan, cancelled, PROGRAM).reason(), "Cancelled");
    EXPECT_FALSE(scan->untexturedMeshURL());
    const auto made = makeMeshOfPoints(*scan, {}, PROGRAM);
    ASSERT_TRUE(made) << made.reason();
    EXPECT_EQ(scan->scanInfo->numFaces, int64_t(made->numFaces));
    EXPECT_TRUE(canMeshPoints(*scan));   // anew

    const std::string mesh = *readFile(home.path() / "export.obj");
    ASSERT_TRUE(writePly(home.path() / "points.ply", {}));
    EXPECT_EQ(makeMeshOfPoints(*scan, {}, PROGRAM).reason(), "\"points.ply\" holds no points");
    EXPECT_EQ(*readFile(home.path() / "export.obj"), mesh);
    scan->scanInfo->captureMode = ScanMode::LowRes;
    EXPECT_FALSE(canMeshPoints(*scan));
}

TEST(PointsToMesh, ProcessingAScanOfPointsIsAllOrNothing) {
    const TemporaryFolder home;
    const fs::path folder = home.path() / "scan";
    ASSERT_TRUE(SampleScan::small().write(folder));
    for (const auto& entry : fs::directory_iterator(folder))
        if (entry.path().extension() == ".png") fs::remove(entry.path());
    fs::remove(folder / "export.obj");
    const PlyContent cloud = things();
    ASSERT_TRUE(writePly(folder / "points.ply", {cloud.points, cloud.normals, {}}));
    const fs::path photographs = home.path() / "photographs";
    fs::create_directory(photographs);
    auto move = [](const fs::path& from, const fs::path& to) {
        for (const auto& entry : fs::directory_iterator(from))
            if (entry.path().extension() == ".jpg") fs::rename(entry.path(), to / entry.path().filename());
    };
    auto process = [&] { return std::system((PROGRAM " process --preset fast \"" + folder.string() + "\" > /dev/null 2>&1").c_str()); };
    move(folder, photographs);
    const auto before = contentsOf(folder);
    EXPECT_NE(process(), 0);   // a mesh, but nothing to texture it from
    EXPECT_TRUE(contentsOf(folder) == before);
    move(photographs, folder);
    EXPECT_EQ(process(), 0);
    const auto scan = Scan::init(folder);
    EXPECT_TRUE(scan->hasTexturedModel());
    EXPECT_TRUE(scan->untexturedMeshURL());
    EXPECT_GT(scan->scanInfo->numFaces_orig, 0);
}
