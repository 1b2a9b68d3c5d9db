/*
 * Tips a painted room with applyTransform, finds its floor, levels the scan and compares the first
 * camera's pose with the one before the tipping.
 */
#include "app/storage/FloorLevel.h"
#include "core/base/OutputFile.h"
#include "tests/support/PaintedRoom.h"

#include <gtest/gtest.h>

using Eigen::Vector3f;

/// A tipped and sunken room comes back level, with its photographs, and keeps its box and its direction.
TEST(FloorLevel, ATippedRoomStandsOnItsFloorAgain) {
    TemporaryFolder folder;
    painted_room::saveMesh(folder.path(), painted_room::mesh(0.1f));
    const Camera2 camera = painted_room::cameraAt(0.2f, 64, 48);
    painted_room::saveFrame(folder.path(), 0, camera, painted_room::photograph(camera));
    auto scan = Scan::init(folder.path());
    ASSERT_TRUE(scan && scan->prepareRecord());
    const Eigen::Matrix4f before = scan->loadCameraFrames().at(0).cameraPoseARFrame;

    // Turns the room by 7 degrees about a slanted horizontal axis first and then sinks it by 0.4
    // m.
    const Eigen::Affine3f tipped = Eigen::Translation3f(0, -0.4f, 0) * Eigen::AngleAxisf(7 * float(M_PI) / 180, Vector3f(1, 0, 0.4f).normalized());
    ASSERT_TRUE(scan->applyTransform(tipped.matrix()));
    auto floor = FloorLevel::find(*scan);
    ASSERT_TRUE(floor) << floor.reason();
    auto moved = levelScan(*scan, floor->transform());
    ASSERT_TRUE(moved) << moved.reason();
    // The outer result tells whether levelling succeeded, the inner one whether anything had to be
    // moved.
    EXPECT_TRUE(*moved);

    // What is left of the tipping after levelling. Element (1, 1) is the cosine of the angle
    // between the old and new vertical, so a turn about the vertical wouldn't count; (1, 3) is the
    // remaining difference in height.
    const Eigen::Matrix4f after = scan->loadCameraFrames().at(0).cameraPoseARFrame, left = after * before.inverse();
    EXPECT_LT(std::acos(left(1, 1)) * 180 / M_PI, 0.05);
    EXPECT_NEAR(left(1, 3), 0, 0.003f);
    ASSERT_TRUE(scan->scanInfo->userOBB);
    EXPECT_GT(scan->scanInfo->userOBB->heightAxis().first.y(), 0.9999f);
    EXPECT_NEAR(scan->scanInfo->userOBB->heightAxis().second, 2.5f, 0.1f);

    // Once level, always level: nothing is written a second time.
    floor = FloorLevel::find(*scan);
    moved = levelScan(*scan, floor->transform());
    ASSERT_TRUE(moved);
    EXPECT_FALSE(*moved);
}
