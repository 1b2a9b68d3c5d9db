/*
 * Checks how meshes, depth pictures and coloured points become clouds, mostly by counting the
 * points that come out. Expected counts follow from the input: the area divided by the square of
 * the spacing, or the number of depth pixels that pass. Repeated views of the same place must
 * merge instead of adding up. The project tests write numbered frames with their depth and
 * confidence pictures into a temporary folder and export from there.
 */
#include "app/recording/SampleScan.h"
#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"
#include "core/exporters/MeshToCloud.h"
#include "core/exporters/ProjectCloud.h"
#include "core/geometry/GpsAlignment.h"
#include "core/geometry/SimpleCloud.h"
#include "tests/support/PaintedRoom.h"

#include <gtest/gtest.h>

#include <Eigen/Geometry>
#include <numbers>

namespace fs = std::filesystem;

TEST(MeshToCloud, ScattersByArea) {
    TemporaryFolder folder;
    const fs::path obj = folder.path() / "a.obj", xyz = folder.path() / "a.xyz";
    // One triangle of half a square metre and one of nearly nothing, far apart.
    ASSERT_TRUE(writeFile(obj, "v 0 0 0\nv 1 0 0\nv 0 1 0\nv 9 0 0\nv 9.001 0 0\nv 9 0.001 0\nf 1 2 3\nf 4 5 6\n"));
    ASSERT_TRUE(convert_mesh_to_cloud(obj, "", xyz, 0.02f, {.colorsCommaSeparated = true, .colorsSpaceSeparated = true}));
    const std::string text = readFile(xyz).value();
    const auto lines = std::count(text.begin(), text.end(), '\n');
    // Half a square metre at a spacing of 0.02 m has 0.5 / 0.0004 = 1250 squares, so between 688
    // and 1374 points pass.
    EXPECT_GT(lines, 0.55 * 0.5 / 0.0004);  // of the squares, chance leaves some empty
    EXPECT_LT(lines, 1.1 * 0.5 / 0.0004);
    // The tiny triangle covers far less than one square, yet it must still leave a point near x =
    // 9.
    EXPECT_NE(text.find("\n9.000"), std::string::npos);
    // Both separators were asked for and the comma is used. Without a texture the points are
    // black.
    EXPECT_NE(text.find(",0,0,0\n"), std::string::npos);

    ASSERT_TRUE(writeFile(obj, "v 0 0 0\n"));
    // An empty cloud may be saved, and as .pts it is just its count of 0. A mesh without faces is
    // an error instead, below, and must leave no file in any format.
    for (const char* extension : {".xyz", ".pts"}) EXPECT_TRUE(saveCloud({}, folder.path() / ("b" + std::string(extension)), {}, folder.path()));
    EXPECT_EQ(readFile(folder.path() / "b.pts").value(), "0\n");
    for (const char* extension : {".xyz", ".pts", ".ply", ".pcd", ".e57", ".las", ".PTS"}) {
        const fs::path path = folder.path() / ("c" + std::string(extension));
        EXPECT_FALSE(convert_mesh_to_cloud(obj, "", path, 0.01f, {})) << extension;
        EXPECT_FALSE(fs::exists(path));
    }
}

TEST(ColorCloud, OnePointForEveryCube) {
    const ColorCloud cloud{{{0.1f, 0, 0}, {0, 0, 1}, {0, 10, 255}}, {{0.3f, 0, 0}, {0, 1, 0}, {1, 20, 255}}, {{-0.1f, 0, 0}, {1, 0, 0}, {9, 9, 9}}};
    const ColorCloud thin = thinned(cloud, 1);
    ASSERT_EQ(thin.size(), 2u);
    // -0.1 falls into the cube from -1 to 0, so indices are rounded down; cutting off the fraction
    // would merge all three points. It also comes out first although it went in last.
    EXPECT_FLOAT_EQ(thin[0].position[0], -0.1f);
    // The two others share a cube and become their mean: x is 0.2, green is 15, and the normal is
    // brought back to length 1.
    EXPECT_FLOAT_EQ(thin[1].position[0], 0.2f);
    EXPECT_NEAR(thin[1].normal[1], std::numbers::sqrt2 / 2, 1e-6);
    EXPECT_EQ(thin[1].color[1], 15);
    EXPECT_EQ(thinned(cloud, 1e-8f).size(), 3u);
}

TEST(ProjectCloud, LiftsSureDepthsAndColoursThem) {
    TemporaryFolder folder;
    Pixels16 depth(8, 6, 1, 2000);
    // 0 means no depth and 6000 is already too far, while 5999 still counts.
    depth.at(0, 0) = 0, depth.at(1, 0) = 6000, depth.at(2, 0) = 5999;
    Pixels8 confidence(8, 6, 1, 2);
    // Only pixels with confidence 2 are lifted, so this one is the third to drop out of 48.
    confidence.at(3, 0) = 1;
    const Camera2 camera = painted_room::cameraAt(0, 32, 24);
    for (int i = 0; i < 3; ++i) {
        painted_room::saveFrame(folder.path(), i, camera, Pixels8(32, 24, 3, 77));
        const std::string number = "0000" + std::to_string(i);
        ASSERT_TRUE(writePng(folder.path() / ("depth_" + number + ".png"), depth));
        ASSERT_TRUE(writePng(folder.path() / ("conf_" + number + ".png"), confidence));
    }
    // One broken picture must not fail the export, as the other two frames show the same points.
    ASSERT_TRUE(writeFile(folder.path() / "frame_00001.jpg", "damaged"));
    auto count = export_project_ply(folder.path(), folder.path(), folder.path(), false);
    ASSERT_TRUE(count) << count.reason();
    EXPECT_EQ(*count, 8u * 6 - 3);  // the frames agree
    SimpleCloud cloud;
    ASSERT_TRUE(cloud.loadCloud(folder.path() / "points.ply"));
    ASSERT_TRUE(cloud.hasColors());
    // The colour went through JPEG, so it may be off by a little.
    EXPECT_NEAR(cloud.color(0).x(), 77, 2);
    EXPECT_EQ(cloud.numPoints(), *count);
}

TEST(ProjectCloud, AWalkThatReturnsFindsItsPointsAgain) {
    TemporaryFolder folder;
    const Pixels16 depth(8, 6, 1, 2000);
    for (int i = 0; i < 60; ++i) {   // twenty frames here, twenty in another room, and twenty here again
        Camera2 camera = painted_room::cameraAt(0, 32, 24);
        Eigen::Matrix4f pose = camera.imagePose;
        if (i / 20 == 1) pose(0, 3) += 30;
        // Both poses describe the same camera and have to move together.
        camera.setImagePose(pose), camera.arkitPose = flipCameraAxes(pose);
        painted_room::saveFrame(folder.path(), i, camera, Pixels8(32, 24, 3, 77), depth);
        const std::string number = (i < 10 ? "0000" : "000") + std::to_string(i);
        ASSERT_TRUE(writePng(folder.path() / ("depth_" + number + ".png"), depth));
        ASSERT_TRUE(writePng(folder.path() / ("conf_" + number + ".png"), Pixels8(8, 6, 1, 2)));
    }
    const auto count = export_project_ply(folder.path(), folder.path(), folder.path(), false);
    ASSERT_TRUE(count) << count.reason();
    // One set of 48 points for each of the two places. Frames 40 to 59 find the points of frames 0
    // to 19 again, despite the twenty frames in between.
    EXPECT_EQ(*count, 2u * 8 * 6);
}
