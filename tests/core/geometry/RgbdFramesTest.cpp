/*
 * Turns recorded frames into Open3D lenses, point clouds and colour-with-depth pictures and checks
 * them against the simulated scene they were taken of. The scene gives the distance of a point to
 * its true surface, which serves as the measure for both plain and smoothed clouds. The last test
 * filters a depth picture made by hand.
 */
#include "core/geometry/RgbdFrames.h"

#include "app/recording/SampleScan.h"
#include "core/base/OutputFile.h"
#include "core/geometry/FrameLoader.h"

#include <gtest/gtest.h>
#include <open3d/camera/PinholeCameraIntrinsic.h>
#include <open3d/geometry/PointCloud.h>
#include <open3d/geometry/RGBDImage.h>

TEST(RgbdFrames, PointsLieOnTheTrueSurface) {
    const TemporaryFolder folder;
    const std::string scan = folder.path() / "scan";
    SampleScan sample = SampleScan::small("table");
    sample.frames = 4;
    // The points are held to 3 mm of the scene below, so the simulated sensor must not add an
    // offset of its own.
    sample.sensor.offset = ar::Offset::None;
    ASSERT_TRUE(sample.write(scan));
    const auto scene = ar::SimulatedScene::named("table", sample.light);
    const std::vector<FrameData> frames = LoadAll(scan);

    // The lens in the frame is that of the photograph, 480 wide. For the depth picture, 256 wide,
    // the focal length shrinks by 256 / 480.
    EXPECT_NEAR(load_intrinsic(frames[0], false)->GetFocalLength().first, frames[0].camera.intrinsics(0, 0) * 256 / 480, 1e-3);
    EXPECT_EQ(load_intrinsic(frames[0], true)->width_, 480);

    for (bool colour : {false, true}) {
        CloudOptions options;
        options.colour = colour;
        options.minConfidence = 2;
        options.normals = true;
        auto cloud = load_cloud(frames[0], options);
        ASSERT_TRUE(cloud);
        ASSERT_GT((*cloud)->points_.size(), 10'000u);
        EXPECT_EQ((*cloud)->HasColors(), colour);
        EXPECT_TRUE((*cloud)->HasNormals());
        for (const Eigen::Vector3d& point : (*cloud)->points_) ASSERT_LT(std::abs(scene->distance(point.cast<float>())), 0.003f);
        options.worldCoordinates = false;
        const auto seen = load_cloud(frames[0], options).value();
        // In the camera's own coordinates what is seen lies ahead, at positive z.
        for (const Eigen::Vector3d& point : seen->points_) ASSERT_GT(point.z(), 0);
    }

    // Frame 1 has no photograph, which leaves the colour black.
    ASSERT_TRUE(frames[1].imagePath.empty());
    auto rgbd = load_rgbd(frames[1], 0, false, false, 5);
    ASSERT_TRUE(rgbd);
    EXPECT_EQ((*rgbd)->color_.num_of_channels_, 3);
    // The black picture takes the width of the depth, 256, not the 480 of a photograph.
    EXPECT_EQ((*rgbd)->color_.width_, 256);

    FrameData none = frames[0];
    // With the depth file gone each loader must report failure. The lens fails too, because its
    // size comes from that file when the photograph's is not asked for.
    none.depthPath = scan + "/none.png";
    EXPECT_FALSE(load_rgbd(none, 0, false, false, 5));
    EXPECT_FALSE(load_cloud(none, {}));
    EXPECT_FALSE(load_intrinsic(none, false));
}

TEST(RgbdFrames, SmoothDepthLiesCloserToTheSurface) {
    const TemporaryFolder folder;
    SampleScan sample = SampleScan::small("foot");
    sample.frames = 1;
    sample.sensor.offset = ar::Offset::None, sample.sensor.depthNoise = 1;
    sample.sensor.depthWidth = 640, sample.sensor.depthHeight = 480;
    ASSERT_TRUE(sample.write(folder.path() / "scan"));
    const auto scene = ar::SimulatedScene::named("foot", sample.light);
    const FrameData frame = LoadAll(folder.path() / "scan")[0];
    for (const bool colour : {false, true}) {
        // Indexed by `smooth`: off[0] is the mean distance from the surface without smoothing,
        // off[1] with it.
        double off[2] = {};
        for (const bool smooth : {false, true}) {
            const auto cloud = load_cloud(frame, {.minConfidence = 2, .colour = colour, .smooth = smooth}).value();
            // Divides by the size of the cloud at hand, since smoothing may keep another number of
            // points.
            for (const Eigen::Vector3d& point : cloud->points_) off[smooth] += std::abs(double(scene->distance(point.cast<float>()))) / double(cloud->points_.size());
        }
        // Smoothing must take away more than 35 % of the mean error, with colours and without.
        EXPECT_LT(off[1], 0.65 * off[0]);
    }
}

TEST(RgbdFrames, OnlyStepsThatRiseToTheRightLoseTheirDepth) {
    for (bool rises : {false, true}) {
        Pixels16 depth(20, 12);
        for (int y = 0; y < 12; ++y)
            for (int x = 0; x < 20; ++x) depth.at(x, y) = (x < 10) == rises ? 1000 : 1100;
        const Pixels16 kept = run_filter_depth_edges(depth, 2.77f);
        EXPECT_EQ(kept == depth, !rises);
        // Column 9 is the last before the step. It loses its depth when the right side is farther
        // and keeps its 1100 when the right side is nearer.
        EXPECT_EQ(kept.at(9, 5), rises ? 0 : 1100);
        // Away from the step nothing may change.
        EXPECT_EQ(kept.at(2, 5), depth.at(2, 5));
    }
}
