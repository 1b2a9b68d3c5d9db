/*
 * Checks that refining the camera poses of a recorded scan makes them better or leaves the scan as
 * it was. The fixture writes a simulated scan into a temporary folder and gives the true poses of
 * its photographed frames. The tests spoil some poses, hand the scan to a PoseRun or to the jump
 * and joint alignment functions, and compare the result with the truth. A PoseRun is begun on a
 * folder, is offered poses or settles them itself, and then finishes into an output path, where it
 * may refuse.
 */
#include "core/geometry/PoseFit.h"

#include "app/recording/SampleScan.h"
#include "core/base/OutputFile.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PoseFiles.h"
#include "core/mvicp/JointAlignment.h"
#include "core/mvicp/Jumps.h"
#include "core/mvicp/PoseRun.h"
#include "tests/support/FolderContents.h"

#include <Eigen/Geometry>
#include <gtest/gtest.h>

namespace {
/// A frame that shows nothing but a white wall 2 m ahead.
FitView whiteWall() {
    FitView view;
    view.width = 256, view.height = 192;
    view.lens << 220, 0, 128, 0, 220, 96, 0, 0, 1;
    // Each place lies on the ray of its own pixel at depth 2, row by row. Pixel x = 238 gives (238
    // - 128) / 110 = 1 m to the right, which the lens projects back to 220 * 1 / 2 + 128 = 238.
    for (int y = 0; y < view.height; ++y)
        for (int x = 0; x < view.width; ++x) view.places.push_back({Eigen::Vector3f(float(x - 128) / 110, float(y - 96) / 110, 2), Eigen::Vector3f(0, 0, -1)});
    // One grey value everywhere leaves the photograph without an edge, so neither picture nor
    // shape tells where along the wall a camera stands.
    view.photograph = Pixels8(480, 360, 1, 200);
    view.greyLens << 412, 0, 240, 0, 412, 180, 0, 0, 1;
    view.blur(0);
    return view;
}

Eigen::Matrix4d at(double x, double y, double z) { return Eigen::Affine3d(Eigen::Translation3d(x, y, z)).matrix(); }

/// A scan of a table, with the truth.
struct PoseFitTest : testing::Test {
    TemporaryFolder folder;
    SampleScan sample = SampleScan::small("table");
    PoseFitTest() {
        sample.frames = 60, sample.photographEvery = 2;
        EXPECT_TRUE(sample.write(folder.path()));
    }
    Poses truth() const {
        // Entry k belongs to frame 2k, as only every second frame has a photograph: 60 frames make
        // 30 poses.
        Poses poses;
        for (int i = 0; i < sample.frames; i += sample.photographEvery) poses.push_back(flipCameraAxes(sample.truePose(i)).cast<double>());
        return poses;
    }
};
}

TEST_F(PoseFitTest, PosesThatTearOnePlaceAreRefusedThoughMostPlacesFitBetter) {
    // In use are poses whose last third is unsteady.
    std::vector<FrameData> frames = LoadAll(folder.path());
    // Frames 40, 44 up to 56 are every other photographed frame, so each of them disagrees by 2.2
    // cm with the photographed frames beside it.
    for (size_t i = 40; i < frames.size(); i += 4) frames[i].camera.setImagePose(at(0.02, 0.01, 0).cast<float>() * frames[i].camera.imagePose);
    ASSERT_TRUE(SaveFramesWithPoses(frames, folder.path() / "optimized_poses"));
    // The run reads this folder but finishes into another, so the contents must be the same at the
    // end, refused or not.
    const auto before = contentsOf(folder.path());
    for (const bool torn : {true, false}) {
        auto run = PoseRun::begin(folder.path(), true, {});
        ASSERT_TRUE(run) << run.reason();
        Poses poses = truth();
        // Entries 8, 10 and 12, which are frames 16, 20 and 24, move away from the truth. The
        // other offered poses are true and so better than those in use, yet this one bad place
        // must outweigh them.
        for (size_t i = 8; torn && i < 14; i += 2) poses[i] = at(0.02, 0.01, 0) * poses[i];
        run->offer(poses, {});
        const TemporaryFolder output;
        const auto report = run->finish(output.path() / "poses");
        ASSERT_EQ(bool(report), !torn);
        // A refusal must leave no output folder behind.
        EXPECT_EQ(std::filesystem::exists(output.path() / "poses"), !torn);
        if (torn) EXPECT_EQ(report.reason(), "No better poses were found. The scan stays as it was.");
        else EXPECT_LE(report->gapAfter, report->gapBefore);
    }
    EXPECT_EQ(contentsOf(folder.path()), before);
}

TEST_F(PoseFitTest, AJumpIsClosedAndManyAreARepeatingPicture) {
    auto frames = LoadAll(folder.path());
    // Leaves the photographed frames alone, so that views[i] and truth()[i] speak of the same
    // frame.
    std::erase_if(frames, [](const FrameData& frame) { return frame.imagePath.empty(); });
    const std::vector<FitView> views = fitViews(frames, {.sensorOffset = true});
    auto jumping = [this](size_t every) {
        Poses poses = truth();
        // Blocks of `every` poses stand alternately in place and 25 cm aside. With 15 the 30 poses
        // have one jump, at entry 15; with 3 they have nine.
        for (size_t i = 0; i < poses.size(); ++i) poses[i] = at(i / every % 2 ? 0.25 : 0, 0, 0) * poses[i];
        return poses;
    };
    const Poses once = withoutJumps(views, jumping(15)), often = withoutJumps(views, jumping(3));
    for (size_t i = 0; i < once.size(); ++i) EXPECT_LT((once[i] - truth()[i]).col(3).norm(), 0.02) << i;
    // Exact equality: with so many jumps the poses must come back untouched, not merely close.
    EXPECT_EQ(often, jumping(3));
    EXPECT_EQ(openJump(views, jumping(15)), 15u);
    EXPECT_FALSE(openJump(views, once));

    // A pause in the recording, after which the light is another, is no jump.
    std::vector<FitView> paused{views[0], views[1], views[2], views[5], views[6], views[7]};
    const Poses poses = truth();
    for (size_t i = 3; i < paused.size(); ++i)
        for (size_t p = 0; p < paused[i].grey.data.size(); ++p) paused[i].grey.data[p] = p / 8 % 2 ? 20 : 235;
    EXPECT_FALSE(openJump(paused, {poses[0], poses[1], poses[2], poses[5], poses[6], poses[7]}));
}

TEST(JointAlignment, NothingSlidesAlongAWhiteWall) {
    std::vector<FitView> views(4, whiteWall());
    const std::vector<ImagePair> pairs{{0, 1}, {0, 2}, {1, 2}, {1, 3}, {2, 3}};
    // The wall is 2 m ahead of each camera, so all four must stand at the same z. The last three
    // start 20, -10 and 15 mm off the first.
    Poses poses{at(0, 0, 0), at(0.1, 0, 0.02), at(0.2, 0.05, -0.01), at(0.3, 0, 0.015)};
    const Poses settled = alignJointly(views, pairs, poses).poses;
    for (size_t i = 0; i < poses.size(); ++i) {
        // Sideways there is nothing to measure, so x and y must stay where they began. In z the
        // others come to the first pose at 0, not to the mean of 6 mm.
        EXPECT_LT((settled[i] - poses[i]).col(3).head(2).norm(), 0.001) << i;
        EXPECT_NEAR(settled[i](2, 3), 0, 0.002) << i;
    }
}

TEST_F(PoseFitTest, ASurfaceSeenAgainFromElsewhereHoldsSolverAndJudge) {
    // Two visits, from opposite sides of the table; the later one is recorded too high.
    Poses poses = truth();
    std::vector<FrameData> frames = LoadAll(folder.path(), {}, {}, true);
    // Looks more than about 72 degrees away from the direction of pose 3, as the cosine is below
    // 0.3.
    auto opposite = [&](size_t i) { return i >= 12 && poses[i].col(2).dot(poses[3].col(2)) < 0.3; };
    for (size_t i = 0; i < frames.size(); ++i)
        if (i >= 6 && !opposite(i)) std::filesystem::remove(frames[i].imagePath);
    for (size_t i = 6; i < frames.size(); ++i) frames[i].camera.setImagePose((at(0, 0.02, 0) * poses[i]).cast<float>());
    ASSERT_TRUE(SaveFramesWithPoses(frames, folder.path()));

    auto run = PoseRun::begin(folder.path(), true, {});
    ASSERT_TRUE(run) << run.reason();
    run->settle({});
    const auto report = run->finish(folder.path() / "optimized_poses");
    ASSERT_TRUE(report) << report.reason();
    const auto settled = LoadWithPosesInUse(folder.path());
    // The scan in use holds all 60 frames while `poses` holds the photographed ones, hence 2 * i.
    auto tooHigh = [&](size_t i) { return settled[2 * i].camera.position.y() - poses[i](1, 3); };
    for (size_t i = 12; i < frames.size(); ++i)
        if (opposite(i)) { EXPECT_NEAR(tooHigh(i), tooHigh(3), 0.003) << i; }
}
