#include "core/Fusion/ThinThings.h"

#include <algorithm>
#include <gtest/gtest.h>

// Before a wall 3 m away, at 1 m, where a pixel is 5 mm wide: a post, a bar, a board and a wrong reading.
TEST(ThinThings, AreWidenedAndNothingElseIs) {
    DepthFrame frame;
    frame.depth = PixelsF(100, 80, 1, 3);
    frame.confidence = Pixels8(100, 80, 1, 1);
    frame.intrinsics(0, 0) = frame.intrinsics(1, 1) = 200;
    auto put = [&](int left, int top, int right, int bottom) {
        for (int y = top; y < bottom; ++y)
            for (int x = left; x < right; ++x) frame.depth.at(x, y) = 1, frame.confidence.at(x, y) = 2;
    };
    put(20, 0, 21, 80), put(40, 60, 100, 61), put(60, 10, 70, 50), put(85, 30, 86, 31);
    frame.depth.at(19, 40) = frame.depth.at(21, 40) = 0;   // edges are often not measured
    const DepthFrame before = frame;
    widenThinThings(before, 0.02f, frame);
    auto wide = [&](int x, int y) { return frame.depth.at(x, y) == 1 && frame.confidence.at(x, y) == 2; };
    for (int k = -2; k <= 2; ++k) EXPECT_TRUE(wide(20 + k, 40) && wide(70, 60 + k)) << k;
    EXPECT_FALSE(wide(17, 40) || wide(23, 40) || wide(70, 57) || wide(70, 63));
    for (int y = 5; y < 55; ++y)
        for (int x = 50; x < 100; ++x) EXPECT_EQ(frame.depth.at(x, y), before.depth.at(x, y)) << x << ", " << y;

    DepthFrame doubted = before, without = before;   // the post was left out
    doubted.confidence = {};
    for (int y = 0; y < 80; ++y) without.depth.at(20, y) = 0;
    widenThinThings(doubted, 0.02f, without);
    for (int k = -2; k <= 2; ++k) EXPECT_TRUE(without.depth.at(20 + k, 40) == 1 && without.confidence.at(20 + k, 40) == 1) << k;
}
