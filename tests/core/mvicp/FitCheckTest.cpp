#include "core/mvicp/FitCheck.h"

#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"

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
        camera.intrinsics << 120, 0, 80, 0, 120, 60, 0, 0, 1;
        camera.setImageSize(160, 120);
        Eigen::Matrix4f pose = Eigen::Matrix4f::Identity();
        pose(0, 3) = 0.02f * float(i);   // along the wall
        camera.setImagePose(pose);
    }
    EXPECT_LT(mvicp::contradiction(frames, 0.5f), 0.01);
    for (size_t i = 0; i < frames.size(); ++i) {
        Eigen::Matrix4f pose = frames[i].camera.imagePose;
        pose(2, 3) = 0.05f * float(i);
        frames[i].camera.setImagePose(pose);
    }
    EXPECT_GT(mvicp::contradiction(frames, 0.5f), 0.3);
}
