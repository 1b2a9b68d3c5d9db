#include "app/storage/FrameFiles.h"

#include "core/base/OutputFile.h"
#include "core/geometry/DepthImages.h"

#include <gtest/gtest.h>

#include <cmath>

TEST(FrameFiles, ImagesOfAFrame) {
    TemporaryFolder folder;
    Pixels8 photograph(64, 48, 3, 20);
    for (int y = 0; y < 24; ++y) for (int x = 0; x < 32; ++x) photograph.at(x, y, 0) = 250;  // red at the top left
    ASSERT_TRUE(writeFrameImage(folder.path(), 0, photograph, true));
    ASSERT_TRUE(writeFrameImage(folder.path(), 123456, photograph, true));
    EXPECT_EQ(readImageSize(folder.path() / "frame_123456.jpg").value(), (ImageSize{64, 48}));
    EXPECT_FALSE(std::filesystem::exists(folder.path() / "thumb_123456.jpg"));
    Pixels8 thumbnail = readImage(folder.path() / "thumb_00000.jpg").value();
    ASSERT_EQ(thumbnail.width, 12);
    ASSERT_EQ(thumbnail.height, 16);
    EXPECT_GT(thumbnail.at(10, 2, 0), 200);  // a clockwise turn brings the top left to the top right
    EXPECT_LT(thumbnail.at(2, 2, 0), 60);
    EXPECT_EQ(rotated(rotated(photograph, 3), 1), photograph);
    EXPECT_EQ(rotated(rotated(photograph, 1), 1), rotated(photograph, 2));

    PixelsF depth(5, 2);
    depth.data = {0.0625f, 0.03125f, 0.0005f, 1.2345f, 65.535f, 70, -1, NAN, INFINITY, 0};
    ASSERT_TRUE(writeDepthImage(folder.path(), 7, depth));
    EXPECT_EQ(readImage16(folder.path() / "depth_00007.png")->data, (std::vector<uint16_t>{63, 31, 1, 1235, 65535, 0, 0, 0, 0, 0}));
    Pixels8 levels(3, 1);
    levels.data = {0, 1, 2};
    ASSERT_TRUE(writeConfidenceImage(folder.path(), 7, levels));
    EXPECT_EQ(readImage(folder.path() / "conf_00007.png", 0).value(), levels);
}
