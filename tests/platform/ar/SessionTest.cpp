#include "platform/ar/Session.h"

#include "core/Fusion/MarchingCubes.h"
#include "core/base/OutputFile.h"
#include "platform/ar/OrientationDetector.h"
#include "platform/ar/SceneReconstruction.h"
#include "platform/ar/simulated/SimulatedWalk.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <set>

TEST(WorldMap, GoesRoundAndNothingElseIsRead) {
    TemporaryFolder folder;
    const auto path = folder.path() / "map";
    ar::WorldMap map{"scene room", Eigen::Matrix4f::Identity()};
    map.placeFromWorld(0, 3) = 2.5f;
    ASSERT_TRUE(ar::writeWorldMap(path, map));
    auto read = ar::readWorldMap(path);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->place, map.place);
    EXPECT_EQ(read->placeFromWorld, map.placeFromWorld);

    const std::string bytes = readFile(path).value();
    for (size_t n = 0; n < bytes.size() - map.place.size(); ++n) {
        ASSERT_TRUE(writeFile(path, bytes.substr(0, n)));
        EXPECT_FALSE(ar::readWorldMap(path)) << n;
    }
    for (const std::string& bad : {bytes + std::string(2000, 'x'), std::string("orvalis map 2") + bytes.substr(13), bytes.substr(0, 20) + std::string(4, '\xff') + bytes.substr(24)}) {
        ASSERT_TRUE(writeFile(path, bad));
        EXPECT_FALSE(ar::readWorldMap(path));
    }
}

TEST(MeshAnchors, ShareTheVerticesOfTheirBorders) {
    ar::Session session(ar::simulatedSource({.scene = ar::SimulatedScene::named("room", ar::SimulatedScene::Light::Plain), .seconds = 3, .sensor = {.width = 480, .height = 360}}), 2);
    session.run({.sceneReconstruction = true}, {});
    while (session.next()) {}
    const auto& anchors = session.currentFrame()->meshAnchors;
    ASSERT_GT(anchors.size(), 3u);
    using Point = std::array<float, 3>;
    size_t shared = 0;
    std::map<Point, int> owners;
    for (const auto& anchor : anchors) {
        std::set<Point> own;
        for (size_t i = 0; i < anchor->vertices.size(); i += 3) own.insert({anchor->vertices[i], anchor->vertices[i + 1], anchor->vertices[i + 2]});
        for (const Point& point : own) shared += ++owners[point] == 2;
    }
    EXPECT_GT(shared, 50u);
    // No vertex lies within a hair of another without being the same.
    std::map<std::array<int, 3>, int> near;
    for (const auto& [point, count] : owners) ++near[{int(std::lround(point[0] * 1e4f)), int(std::lround(point[1] * 1e4f)), int(std::lround(point[2] * 1e4f))}];
    size_t doubled = 0;
    for (const auto& [place, count] : near) doubled += count > 1;
    EXPECT_LT(doubled, owners.size() / 100);
}

TEST(MeshAnchors, AreTheSurfaceOfTheWholeVolume) {
    ar::Session session(ar::simulatedSource({.scene = ar::SimulatedScene::named("room", ar::SimulatedScene::Light::Plain), .seconds = 4, .sensor = {.width = 480, .height = 360}}), 2);
    session.run({}, {});
    ar::SceneReconstruction reconstruction;
    using Triangle = std::array<float, 9>;
    auto triangles = [](const std::vector<float>& vertices, const std::vector<uint32_t>& faces, float scale, std::vector<Triangle>& all) {
        for (size_t i = 0; i < faces.size(); i += 3) {
            Triangle& triangle = all.emplace_back();
            for (size_t k = 0; k < 9; ++k) triangle[k] = vertices[size_t(faces[i + k / 3]) * 3 + k % 3] * scale;
        }
    };
    int count = 0;
    while (const ar::FramePtr frame = session.next()) {
        reconstruction.add(frame, true);
        if (++count % 13) continue;   // frames of several rounds, and none
        const auto anchors = reconstruction.finish();
        std::vector<Triangle> pieces, whole;
        for (const auto& anchor : anchors) triangles(anchor->vertices, anchor->faces, 1, pieces);
        const IsoMesh mesh = marching_cubes_tsdf(reconstruction.volume(), {.leastWeight = 2 * sureWeight});
        triangles(mesh.vertices, mesh.indices, reconstruction.volume().voxelScale, whole);
        std::sort(pieces.begin(), pieces.end()), std::sort(whole.begin(), whole.end());
        ASSERT_GT(whole.size(), 1000u);
        ASSERT_TRUE(pieces == whole) << "after " << count << " frames";
    }
}

TEST(OrientationDetector, ReportsSupportedOrientations) {
    OrientationDetector detector;
    detector.handleDeviceMotion({0, -0.9f, -0.3f});
    EXPECT_EQ(detector.deviceOrientation(), DeviceOrientation::Portrait);
    detector.handleDeviceMotion({0, 0.1f, -1});   // flat on the table: stays
    EXPECT_EQ(detector.deviceOrientation(), DeviceOrientation::Portrait);
    detector.handleCameraPose(Eigen::Matrix4f::Identity());   // the camera's picture is level
    EXPECT_EQ(detector.deviceOrientation(), DeviceOrientation::LandscapeLeft);
}
