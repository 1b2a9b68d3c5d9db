/*
 * Checks two measures of how well camera poses agree with depth: how much frames contradict each
 * other, and whether an earlier set of poses fits better than a new one. The first test uses a
 * flat wall whose right answer is plain, the second a generated scan whose true poses are known
 * and can be disturbed on purpose.
 */
#include "core/mvicp/FitCheck.h"

#include "app/recording/SampleScan.h"
#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"
#include "core/mvicp/CaptureFolder.h"
#include "core/mvicp/FrameRecords.h"

#include <gtest/gtest.h>

TEST(FitCheck, TellsFramesThatLookThroughEachOther) {
    TemporaryFolder folder;
    Pixels16 wall(160, 120);
    std::fill(wall.data.begin(), wall.data.end(), uint16_t(400));
    std::vector<FrameData> frames(4);
    for (size_t i = 0; i < frames.size(); ++i) {
        frames[i].depthPath = folder.path() / ("depth_" + std::to_string(i) + ".png");
        ASSERT_TRUE(writePng(frames[i].depthPath, wall));
        Camera2& camera = frames[i].camera;
        // The centre (80, 60) is the middle of the 160 x 120 picture, so the camera looks straight
        // at the wall.
        camera.intrinsics << 120, 0, 80, 0, 120, 60, 0, 0, 1;
        camera.setImageSize(160, 120);
        Eigen::Matrix4f pose = Eigen::Matrix4f::Identity();
        // Sliding sideways does not change the distance to a flat wall, so equal depth pictures
        // are consistent with these poses.
        pose(0, 3) = 0.02f * float(i);   // along the wall
        camera.setImagePose(pose);
    }
    EXPECT_LT(mvicp::contradiction(frames, 0.5f), 0.01);
    for (size_t i = 0; i < frames.size(); ++i) {
        Eigen::Matrix4f pose = frames[i].camera.imagePose;
        // Now the cameras also move along their viewing direction while the depths stay equal.
        // Each frame puts the wall 0.05 further on, so one sees through the other's surface.
        pose(2, 3) = 0.05f * float(i);
        frames[i].camera.setImagePose(pose);
    }
    EXPECT_GT(mvicp::contradiction(frames, 0.5f), 0.3);
}

TEST(FitCheck, KnowsWhenTheEarlierModelFitsBetter) {
    const TemporaryFolder folder;
    SampleScan sample = SampleScan::frontCamera("table");
    sample.frames = 24;
    sample.sensor.width = 640, sample.sensor.height = 480, sample.sensor.depthWidth = 320, sample.sensor.depthHeight = 240;
    ASSERT_TRUE(sample.write(folder.path() / "scan"));
    auto good = mvicp::load_frames(folder.path() / "scan", folder.path(), {});
    ASSERT_TRUE(good) << good.reason();
    // The loaded poses are replaced by the true ones, with the axes flipped to the convention of
    // the frames, so that good has no pose error of its own.
    for (size_t i = 0; i < good->size(); ++i) (*good)[i].camera.setImagePose(flipCameraAxes(sample.truePose(double(i))));
    std::vector<FrameData> bent = *good;
    // Only every second frame is shifted. The same shift for all would move the whole model and
    // leave the frames in agreement.
    for (size_t i = 0; i < bent.size(); i += 2) {
        Eigen::Matrix4f pose = bent[i].camera.imagePose;
        pose(1, 3) += 0.003f;
        bent[i].camera.setImagePose(pose);
    }
    // Saves the poses as an earlier run would have left them and returns the path.
    const auto of = [&](const char* name, const std::vector<FrameData>& frames) {
        EXPECT_TRUE(mvicp::write_frames_json(frames, folder.path() / name));
        return folder.path() / name;
    };
    // The file holds the earlier poses and the vector the new ones; swapping the two must turn the
    // answer round.
    EXPECT_TRUE(mvicp::earlierFitsBetter(of("good", *good), bent, 0.5f, {}));
    EXPECT_FALSE(mvicp::earlierFitsBetter(of("bent", bent), *good, 0.5f, {}));
    // Without an earlier file there is nothing to prefer, and the new poses stand.
    EXPECT_FALSE(mvicp::earlierFitsBetter(folder.path() / "none", *good, 0.5f, {}));
}
