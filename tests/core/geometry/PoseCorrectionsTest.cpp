/*
 * Checks how refined poses, known for some frames only, are carried over to a whole recorded scan.
 * Most tests build a short walk along x, change the recorded or the refined poses in a known way,
 * and expect the true places back. applyRefinedPoses moves the frames themselves, while the
 * fitting functions move the refined poses back onto the record. The camera, the reading of
 * photographs and the estimate of relative size are checked here too.
 */
#include "core/geometry/PoseCorrections.h"

#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/geometry/Photographs.h"

#include <Eigen/Geometry>
#include <gtest/gtest.h>

using Eigen::Matrix4f, Eigen::Vector3f;

namespace {
// Turns first and places afterwards, so the place is not swung round by the turn.
Matrix4f pose(const Vector3f& place, float turn, const Vector3f& axis = Vector3f::UnitY()) {
    return (Eigen::Translation3f(place) * Eigen::AngleAxisf(turn, axis.normalized())).matrix();
}

// One step along x, 0.2 radians more turn about y and one unit of time for each frame.
std::vector<FrameData> walk(int frames) {
    std::vector<FrameData> list(static_cast<size_t>(frames));
    for (int i = 0; i < frames; ++i) {
        list[size_t(i)].camera.setImagePose(pose({float(i), 0, 0}, 0.2f * float(i)));
        list[size_t(i)].time = 100 + i;
    }
    return list;
}
}

TEST(Camera2, APoseThatIsSetHoldsForPointsAndPixels) {
    Camera2 camera;
    camera.setImageSize(640, 480);
    camera.intrinsics << 500, 0, 320, 0, 500, 240, 0, 0, 1;
    camera.projection.setZero();
    // Twice the focal length over the image size, so that the projection describes the same lens
    // as the intrinsics above.
    camera.projection(0, 0) = 2 * 500 / 640.f, camera.projection(1, 1) = 2 * 500 / 480.f;
    camera.projection(2, 2) = camera.projection(3, 2) = -1, camera.projection(2, 3) = -0.002f;
    const auto recorded = camera.poseVector();
    camera.setImagePose(pose({1, 2, 3}, 0.7f, {1, 2, 3}));
    // Going from a pixel to a point and back only closes if setting the pose updated both
    // directions.
    for (const Eigen::Vector2f& pixel : {Eigen::Vector2f(320, 240), Eigen::Vector2f(10, 20), Eigen::Vector2f(600, 300)})
        EXPECT_LT((camera.project(camera.unproject(pixel, 1.5f)) - pixel).norm(), 0.01f);
    // The pose as it was recorded has to outlive a correction, so the comparison is exact.
    EXPECT_EQ(camera.poseVector(), recorded);
}

TEST(PoseCorrections, FramesBetweenPhotographsFollowThemByTime) {
    auto frames = walk(6);
    const auto before = frames;
    frames[2].time = 101.25;   // a quarter of the way from frame 1 to frame 3
    frames[3].time = 102;
    const Matrix4f turn = pose({0, 0, 0}, 0.4f, {1, 0, 1});
    RefinedPoses refined(6);
    refined[1] = before[1].camera.imagePose;
    refined[3] = pose({0, 1, 0}, 0) * before[3].camera.imagePose;
    // Only the rotation is multiplied. Turning the whole matrix would also swing the camera's
    // place around the world's origin.
    refined[3]->topLeftCorner<3, 3>() = turn.topLeftCorner<3, 3>() * refined[3]->topLeftCorner<3, 3>();
    applyRefinedPoses(refined, frames);

    auto moved = [&](size_t i) { return Vector3f(frames[i].camera.position - before[i].camera.position); };
    auto turned = [&](size_t i) {
        return Eigen::AngleAxisf(Eigen::Matrix3f(frames[i].camera.imagePose.topLeftCorner<3, 3>() * before[i].camera.imagePose.topLeftCorner<3, 3>().transpose())).angle();
    };
    // Frame 2 gets a quarter of the correction, 0.25 of the move and 0.1 of the 0.4 radians.
    // Frames before the first refined pose take its correction, here none, and those after the
    // last take that of frame 3 in full.
    const float part[] = {0, 0, 0.25f, 1, 1, 1};
    for (size_t i = 0; i < 6; ++i) {
        EXPECT_LT((moved(i) - Vector3f(0, part[i], 0)).norm(), 1e-5f) << i;
        EXPECT_NEAR(turned(i), 0.4f * part[i], 1e-3f) << i;
    }

    // A scan that was extended goes on with another clock: there the order of the frames counts.
    frames = before;
    // Time now runs backwards from frame 1 to frame 3 and can't give a share. By its order frame 2
    // lies halfway, hence 0.5.
    frames[3].time = frames[4].time = 5;
    applyRefinedPoses(refined, frames);
    EXPECT_NEAR(moved(2).y(), 0.5f, 1e-5f);
}

TEST(PoseCorrections, AJumpOfTheSensorIsTakenBackWhereItWas) {
    for (const Vector3f& jump : {Vector3f(0, 0, 0.25f), Vector3f(0.15f, 0, 0), Vector3f(-0.15f, 0, 0)}) {   // across the walk, along it, against it
        std::vector<FrameData> frames(6);
        RefinedPoses refined(6);
        // Steps are 0.05 long except the one from frame 3 to frame 4, which contains the jump.
        for (size_t i = 0; i < 6; ++i) frames[i].camera.setImagePose(pose(Vector3f(0.05f * float(i), 0, 0) + (i < 4 ? Vector3f(0, 0, 0) : jump), 0));
        // The two known corrections differ by the whole jump. Spreading that evenly would shift
        // frames 2 and 3, which were right; it has to fall entirely between frames 3 and 4.
        refined[1] = frames[1].camera.imagePose, refined[5] = pose({0.25f, 0, 0}, 0);
        applyRefinedPoses(refined, frames);
        for (size_t i = 0; i < 6; ++i) EXPECT_LT((frames[i].camera.position - Vector3f(0.05f * float(i), 0, 0)).norm(), 1e-5f) << i << ' ' << jump.transpose();
    }
}

TEST(PoseCorrections, RefinedPosesThatSlidAwayComeBackAsOne) {
    const auto frames = walk(5);   // all on one line
    const Matrix4f slid = pose({0.3f, -0.2f, 0.5f}, 0.5f, {1, 1, 0});
    RefinedPoses refined;
    // One rigid motion for all poses, so a single motion must undo it. Places on a line leave the
    // turn about that line open, and only the cameras' directions can settle it.
    for (const FrameData& frame : frames) refined.push_back(slid * frame.camera.imagePose);
    refined[2].reset();
    fitToRecorded(refined, frames);
    for (size_t i : {0, 1, 3, 4}) EXPECT_TRUE(refined[i]->isApprox(frames[i].camera.imagePose, 1e-5f));
    EXPECT_FALSE(refined[2]);
}

TEST(PoseCorrections, PlacesThatAJumpSetApartDoNotTipTheScan) {
    auto frames = walk(8);
    RefinedPoses truth;
    for (const FrameData& frame : frames) truth.push_back(frame.camera.imagePose);
    // The second half of the record is shifted up and sideways. One motion fitted to all the
    // places would tilt to meet both halves.
    for (size_t i = 4; i < 8; ++i) frames[i].camera.setImagePose(pose({0, 0.05f, 0.4f}, 0) * *truth[i]);
    RefinedPoses refined = truth, reconstructed = truth;
    fitToRecorded(refined, frames);
    ASSERT_TRUE(fitToRecordedPath(reconstructed, frames));
    // Compares the first camera's y axis, which would lean if the scan were tipped.
    for (const RefinedPoses& poses : {refined, reconstructed}) EXPECT_LT((poses[0]->col(1) - truth[0]->col(1)).norm(), 1e-5f);
}

TEST(Photographs, OneThatCantBeReadIsNamedAndLeftOut) {
    const TemporaryFolder folder;
    std::vector<std::string> logged;
    const LogSink before = setLogSink([&](std::string_view line) { logged.emplace_back(line); });
    std::vector<FrameData> frames(4);   // the last has no photograph
    for (size_t i = 0; i < 3; ++i) frames[i].imagePath = folder.path() / (std::to_string(i) + ".jpg");
    // Widths of 8 and 10 tell the two readable pictures apart.
    for (size_t i : {0, 2}) ASSERT_TRUE(writeJpeg(frames[i].imagePath, Pixels8(int(i) + 8, 8, 3)));
    ASSERT_TRUE(writeFile(frames[1].imagePath, "no picture"));

    std::vector<int> widths(4);
    EXPECT_EQ(forEachPhotograph(frames, [&](size_t i, Pixels8& picture) { widths[i] = picture.width; }), 2u);
    EXPECT_EQ(widths, (std::vector<int>{8, 0, 10, 0}));
    // A frame without a photograph is passed over silently; just the unreadable file is reported.
    ASSERT_EQ(logged.size(), 1u);
    EXPECT_NE(logged[0].find("1.jpg"), std::string::npos);

    Job job;
    job.cancel();
    // A job cancelled beforehand hands out no picture at all.
    EXPECT_EQ(forEachPhotograph(frames, [](size_t, Pixels8&) { FAIL(); }, job), 0u);
    setLogSink(before);
}

TEST(RelativeSize, CountsOneSideOfAJump) {
    std::vector<Eigen::Vector3d> photographs, recorded;
    for (int i = 0; i < 48; ++i) {
        const double angle = i * 0.13;
        photographs.emplace_back(std::sin(angle), 0.1 * std::sin(3 * angle), std::cos(angle));
        // Recorded places are twice as far apart as in the photographs, and the second half is
        // shifted by a jump. A size taken from distances across the jump would miss 2 by more than
        // the tolerance allows.
        recorded.push_back(2 * photographs.back() + (i < 24 ? Eigen::Vector3d(0, 0, 0) : Eigen::Vector3d(1.2, 0, 0.3)));
    }
    EXPECT_NEAR(relativeSize(photographs, recorded), 2, 0.01);
}
