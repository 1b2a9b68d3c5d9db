/*
 * Writes small sample scans to a temporary folder and reads them back with the app's own loaders.
 * Depth pixels are carried into space through the recorded cameras and measured against the
 * simulated scene they came from, so files, calibration and poses have to agree. The other tests
 * cover drift, which may alter the recorded poses but not the images, the front camera's different
 * set of files, and writes that fail.
 */
#include "app/recording/SampleScan.h"

#include "core/base/OutputFile.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/SimpleObjMesh.h"

#include <gtest/gtest.h>

TEST(SampleScan, IsACompleteScanWhosePixelsAreTrue) {
    TemporaryFolder home;
    SampleScan sample = SampleScan::small("table");
    // The loop below reads depth pixels through the colour camera, so the two must not be set
    // apart.
    sample.sensor.offset = ar::Offset::None;
    sample.gps = true;
    ASSERT_TRUE(sample.write(home.path() / "scan"));

    auto scan = Scan::init(home.path() / "scan");
    ASSERT_TRUE(scan && scan->scanInfo);
    EXPECT_EQ(scan->numDepthImages(), 24u);
    EXPECT_EQ(scan->numFrameImages(), 8u);
    EXPECT_TRUE(scan->hasDepthForAllFrames());
    EXPECT_TRUE(scan->location());
    SimpleObjMesh mesh;
    ASSERT_TRUE(simple_obj_load(scan->url.string().append("/export.obj").c_str(), mesh));
    EXPECT_EQ(scan->scanInfo->numFaces, int64_t(mesh.numFaces()));
    EXPECT_GT(mesh.numFaces(), 1000u);

    auto world = ar::SimulatedScene::named("table", sample.light);
    // A point unprojected with its true depth lies on a surface, where the scene's distance is
    // zero. Every fifth pixel in both directions is tried.
    for (const FrameData& frame : LoadAll(scan->url.string())) {
        auto depth = readImage16(frame.depthPath);
        ASSERT_TRUE(depth);
        for (int y = 0; y < depth->height; y += 5)
            for (int x = 0; x < depth->width; x += 5) {
                // The camera counts in image pixels, so depth pixels are scaled up first. With an
                // image 288 wide and depth 128 wide, x = 5 would become 11.25.
                Eigen::Vector2f pixel(float(x) * float(frame.camera.imageWidth) / float(depth->width), float(y) * float(frame.camera.imageHeight) / float(depth->height));
                // Depth is stored in thousandths, so 1500 becomes 1.5, and the tolerance is two
                // such steps to either side of the surface.
                EXPECT_LT(std::abs(world->distance(frame.camera.unproject(pixel, float(depth->at(x, y)) / 1000))), 0.002f);
            }
    }
}

TEST(SampleScan, DriftIsInTheRecordsAlone) {
    TemporaryFolder home;
    SampleScan sample = SampleScan::small("table");
    ASSERT_TRUE(sample.write(home.path() / "true"));
    // The same sample is written again with only the drift changed, so any difference between the
    // folders comes from that.
    sample.drift = 0.02f, sample.driftAngle = 1;
    ASSERT_TRUE(sample.write(home.path() / "drifted"));
    auto straight = LoadAll(home.path() / "true"), drifted = LoadAll(home.path() / "drifted");
    ASSERT_EQ(drifted.size(), straight.size());
    float before = 0;
    for (size_t i = 0; i < drifted.size(); ++i) {
        const float off = (drifted[i].camera.position - straight[i].camera.position).norm();
        // Compares each frame's error with the one before, starting from zero, so the first frame
        // must be nearly true as well. An error growing from 0.010 to 0.015 passes; a jump to
        // 0.020 doesn't.
        EXPECT_LT(std::abs(off - before), 0.006f);   // slowly
        before = off;
    }
    // By now this holds the error of the last frame: drift must have built up, but within bounds.
    EXPECT_GT(before, 0.01f);
    EXPECT_LT(before, 0.05f);
    // Late files are compared, where the poses have drifted furthest, and they must match byte for
    // byte.
    for (const char* name : {"frame_00021.jpg", "depth_00023.png", "export.obj"})
        EXPECT_EQ(readFile(home.path() / "true" / name).value(), readFile(home.path() / "drifted" / name).value());
}

TEST(SampleScan, FrontCameraTellsOnlyWhereItLooked) {
    TemporaryFolder home;
    const std::string folder = home.path() / "scan";
    SampleScan sample = SampleScan::frontCamera("table");
    sample.light = ar::SimulatedScene::Light::Plain;
    sample.frames = 6;
    // The rotations read back are compared with the true ones, which a drifting angle would spoil.
    sample.driftAngle = 0;
    sample.sensor = {.width = 288, .height = 216, .depthWidth = 128, .depthHeight = 96};   // its offset isn't this camera's
    ASSERT_TRUE(sample.write(folder));
    const auto scan = Scan::init(folder);
    ASSERT_TRUE(scan && scan->scanInfo);
    EXPECT_EQ(scan->scanInfo->captureMode, ScanMode::TrueDepth);
    EXPECT_FALSE(scan->hasDepthOffset());
    EXPECT_FALSE(scan->hasOnlyImages());
    EXPECT_EQ(scan->countFiles("frame_", ".json"), 0u);

    const auto world = ar::SimulatedScene::named("table", sample.light);
    for (int i = 0; i < sample.frames; ++i) {
        Camera2 camera;
        // Asks for the calibration at the size of the depth image, so depth pixel (64, 48), the
        // middle, can be unprojected without scaling.
        ReadCalibrationJson(camera, folder + "/" + frameFileName("calib", i, "json"), 128, 96);
        const Eigen::Matrix4f truth = sample.truePose(i);
        // Only the 3 by 3 rotation is compared, after the true pose is brought to the loader's
        // camera axes.
        EXPECT_LT((camera.imagePose - flipCameraAxes(truth)).topLeftCorner(3, 3).norm(), 1e-5f);
        // With its position, which the scan doesn't tell, its depth lies on the surface.
        camera.position = truth.topRightCorner<3, 1>();
        const auto depth = readImage16(folder + "/" + frameFileName("depth", i, "png"));
        ASSERT_TRUE(depth);
        EXPECT_LT(std::abs(world->distance(camera.unproject({64, 48}, float(depth->at(64, 48)) / 1000))), 0.001f);
        EXPECT_LT(depth->at(64, 48), 500);
        // The resized copy is as wide as the depth image, while the original keeps the sensor's
        // 288.
        EXPECT_EQ(readImageSize(folder + "/images_resized/" + frameFileName("frame", i, "jpg"))->width, 128);
        EXPECT_EQ(readImageSize(folder + "/" + frameFileName("frame", i, "jpg"))->width, 288);
    }
    // This scene is refused for the front camera, and the refusal must not leave a folder behind.
    sample.scene = "room";
    EXPECT_FALSE(sample.write(home.path() / "room"));
    EXPECT_FALSE(std::filesystem::exists(home.path() / "room"));
}

TEST(SampleScan, FailureLeavesNothing) {
    TemporaryFolder home;
    SampleScan sample = SampleScan::small();
    Job job;
    // Cancelled before the write starts, so the write has to notice it and fail.
    job.cancel();
    EXPECT_FALSE(sample.write(home.path() / "scan", job));
    EXPECT_FALSE(std::filesystem::exists(home.path() / "scan"));
    // Written without the cancelled job, so this failure comes from the unknown scene alone, and
    // its reason names that scene.
    sample.scene = "moon";
    EXPECT_EQ(sample.write(home.path() / "scan").reason(), "There is no scene \"moon\"");
}
