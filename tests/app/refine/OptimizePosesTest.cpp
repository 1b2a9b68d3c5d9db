#include "app/refine/OptimizePoses.h"

#include "app/recording/SampleScan.h"
#include "app/storage/ScanRun.h"
#include "core/base/OutputFile.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PoseFiles.h"
#include "tests/support/FolderContents.h"
#include "tests/support/WalkError.h"

#include <Eigen/LU>
#include <gtest/gtest.h>

#include <functional>
#include <map>

namespace fs = std::filesystem;

namespace {
/// A small table whose records tell poses that wander off.
struct OptimizePosesTest : testing::Test {
    TemporaryFolder folder;
    SampleScan sample = SampleScan::small("table");
    std::shared_ptr<Scan> scan;

    OptimizePosesTest() {
        sample.frames = 36;
        sample.sensor.width = 960, sample.sensor.height = 720;
        sample.drift = 0.03f, sample.driftAngle = 3;
        EXPECT_TRUE(sample.write(folder.path()));
        scan = Scan::init(folder.path());
    }
    std::map<std::string, std::string> contents() const { return contentsOf(folder.path()); }
    float error(const fs::path& records) const {
        const auto frames = LoadAll(records, scan->url, scan->url);
        EXPECT_EQ(frames.size(), size_t(sample.frames));   // those without photograph too
        return walkError(sample, frames);
    }
};

/// Lets the records of a scan tell places that are off by so many metres.
void recordOff(const fs::path& folder, const std::function<Eigen::Vector3f(size_t)>& offset) {
    std::vector<FrameData> frames = LoadAll(folder);
    for (size_t i = 0; i < frames.size(); ++i) {
        Eigen::Matrix4f pose = frames[i].camera.imagePose;
        pose.topRightCorner<3, 1>() += offset(i);
        frames[i].camera.setImagePose(pose);
    }
    ASSERT_TRUE(SaveFramesWithPoses(frames, folder));
}
}

TEST_F(OptimizePosesTest, EveryFrameOfADriftedScanComesNearerToTheTruth) {
    const auto captured = contents();
    const float before = error(scan->url);
    for (PoseMethod method : {PoseMethod::Photographs, PoseMethod::Depth}) {
        const auto report = optimizePoses(*scan, method, false);
        ASSERT_TRUE(report) << report.reason();
        EXPECT_LT(error(scan->url / "optimized_poses"), before * 0.1f);
        EXPECT_LT(report->gapAfter, report->gapBefore / 2);
        EXPECT_GT(report->placesSeenAgain, 0u);
        const auto optimized = contents();
        EXPECT_EQ(optimizePoses(*scan, method, true).reason(), "The poses can't be made better: the photographs fit together already.");
        EXPECT_EQ(contents(), optimized);
        ASSERT_TRUE(removeOptimizedPoses(*scan));
        EXPECT_EQ(contents(), captured);
    }
    EXPECT_FALSE(removeOptimizedPoses(*scan));
}

TEST_F(OptimizePosesTest, OneThatFailsOrIsStoppedLeavesTheEarlierPoses) {
    fs::create_directory(scan->url / "optimized_poses");
    ASSERT_TRUE(writeFile(scan->url / "optimized_poses" / "frame_00000.json", "{}"));
    const auto before = contents();
    for (PoseMethod method : {PoseMethod::Photographs, PoseMethod::Depth})
        for (float moment : {0.f, 0.5f}) {
            auto self = std::make_shared<std::optional<Job>>();
            const Job job([self, moment](float fraction) { if (fraction >= moment) (*self)->cancel(); });
            *self = job;
            EXPECT_EQ(optimizePoses(*scan, method, false, {}, job).reason(), "Cancelled");
            self->reset();
            EXPECT_EQ(contents(), before);
        }
    {
        auto other = ScanRun::begin(*scan);
        EXPECT_EQ(optimizePoses(*scan, PoseMethod::Depth, false).reason(), "This scan is being processed already");
    }
    for (const auto& entry : fs::directory_iterator(folder.path()))
        if (entry.path().filename().string().starts_with("depth_")) fs::remove(entry.path());
    for (PoseMethod method : {PoseMethod::Photographs, PoseMethod::Depth})
        EXPECT_EQ(optimizePoses(*scan, method, false).reason(), "The scan keeps no depth, which better poses need");
    EXPECT_EQ(contents().at("optimized_poses/frame_00000.json"), "{}");
}

TEST_F(OptimizePosesTest, AFrontCameraScanKeepsItsOnlyPoses) {
    scan->scanInfo->captureMode = ScanMode::TrueDepth;
    fs::create_directory(scan->url / "optimized_poses");
    EXPECT_FALSE(removeOptimizedPoses(*scan));
    EXPECT_FALSE(optimizePoses(*scan, PoseMethod::Photographs, false));
    EXPECT_TRUE(hasOptimizedPoses(*scan));
}

// Few pairs reach across the jump, and all others fit already.
TEST(OptimizePoses, AJumpOnAWalkThatDoesNotReturnIsClosedAndTipsNothing) {
    const TemporaryFolder folder;
    SampleScan sample = SampleScan::small("table");
    sample.frames = 60, sample.photographEvery = 1, sample.jump = 0.4f;
    ASSERT_TRUE(sample.write(folder.path()));
    const auto recorded = LoadAll(folder.path());
    for (size_t i = 0; i < recorded.size(); ++i)
        if (i < 18 || i >= 42) std::filesystem::remove(recorded[i].imagePath);   // less than half the way round
    const auto scan = Scan::init(folder.path());
    const auto report = optimizePoses(*scan, PoseMethod::Depth, false);
    ASSERT_TRUE(report) << report.reason();
    EXPECT_NE(describe(*report).find("was closed: 40 cm, after photograph 12."), std::string::npos) << describe(*report);
    const auto frames = LoadWithPosesInUse(scan->url);
    EXPECT_LT(walkError(sample, frames), 0.005f);
    for (size_t i = 0; i < frames.size(); ++i) {
        const Eigen::Matrix4f toldFromTrue = flipCameraAxes(frames[i].camera.imagePose) * sample.truePose(double(i)).inverse();
        EXPECT_LT(std::hypot(toldFromTrue(0, 1), toldFromTrue(2, 1)), 0.003f) << i;   // radians
    }
    EXPECT_FALSE(optimizePoses(*scan, PoseMethod::Depth, false));
}

// Halfway the walk turns before a wall that has no spots to match.
TEST(OptimizePoses, AJumpBeforeABareWallIsClosed) {
    const TemporaryFolder folder;
    SampleScan sample = SampleScan::small("corridor");
    sample.frames = 120, sample.photographEvery = 1, sample.jump = 0.4f;
    ASSERT_TRUE(sample.write(folder.path()));
    const auto report = optimizePoses(*Scan::init(folder.path()), PoseMethod::Depth, false);
    ASSERT_TRUE(report) << report.reason();
    EXPECT_NE(describe(*report).find("cm, after photograph 60."), std::string::npos) << describe(*report);
    EXPECT_LT(walkError(sample, LoadWithPosesInUse(folder.path())), 0.01f);
}

// Along pale walls little but the light tells how far a camera has come.
TEST(OptimizePoses, ABareCorridorIsNotBent) {
    const TemporaryFolder folder;
    SampleScan sample = SampleScan::small("corridor");
    sample.frames = 120, sample.photographEvery = 1;
    sample.sensor.depthNoise = sample.sensor.imageNoise = 1, sample.sensor.falloff = 0.3f;
    ASSERT_TRUE(sample.write(folder.path()));
    recordOff(folder.path(), [](size_t i) {
        const float t = float(i) / 10;
        return Eigen::Vector3f(0.005f * std::sin(t), 0.005f * std::sin(1.3f * t), 0.005f * std::sin(0.7f * t));
    });
    const auto report = optimizePoses(*Scan::init(folder.path()), PoseMethod::Depth, false);
    ASSERT_TRUE(report) << report.reason();
    const auto frames = LoadWithPosesInUse(folder.path());
    for (size_t i = 0; i < frames.size(); ++i)
        EXPECT_LT((frames[i].camera.position - sample.truePose(double(i)).topRightCorner<3, 1>()).norm(), 0.01f) << i;
}

// The depth of a corridor stays the same along it, and on a rug with a pattern the same spots are found at wrong places.
TEST(OptimizePoses, AJumpIsClosedWhereLittleTellsThePlace) {
    struct Case { const char* scene; size_t after; Eigen::Vector3f jump; };
    for (const Case& one : {Case{"corridor", 80, {0, 0, 0.25f}}, {"room", 50, {0.15f, 0, 0.2f}}}) {
        const TemporaryFolder folder;
        SampleScan sample = SampleScan::small(one.scene);
        sample.frames = 100, sample.photographEvery = 1;
        ASSERT_TRUE(sample.write(folder.path()));
        EXPECT_FALSE(optimizePoses(*Scan::init(folder.path()), PoseMethod::Depth, false));
        recordOff(folder.path(), [&](size_t i) -> Eigen::Vector3f { return i < one.after ? Eigen::Vector3f::Zero() : one.jump; });
        const auto report = optimizePoses(*Scan::init(folder.path()), PoseMethod::Depth, false);
        ASSERT_TRUE(report) << one.scene << one.after << report.reason();
        const std::string told = "was closed: 25 cm, after photograph " + std::to_string(one.after) + ".";
        EXPECT_NE(describe(*report).find(told), std::string::npos) << describe(*report);
        EXPECT_LT(walkError(sample, LoadWithPosesInUse(folder.path())), 0.005f) << one.scene << one.after;
    }
}

// Too small to be seen in the keypoints, and with too few pairs across it to share them out between solver and judge.
TEST(OptimizePoses, ASmallJumpBeforeTheLastPhotographsIsClosedToo) {
    const TemporaryFolder folder;
    SampleScan sample = SampleScan::small("table");
    sample.frames = 24, sample.photographEvery = 1;
    ASSERT_TRUE(sample.write(folder.path()));
    recordOff(folder.path(), [](size_t i) { return Eigen::Vector3f::Constant(i < 22 ? 0 : 0.03f); });
    const auto report = optimizePoses(*Scan::init(folder.path()), PoseMethod::Depth, false);
    ASSERT_TRUE(report) << report.reason();
    EXPECT_NE(describe(*report).find("cm, after photograph 22."), std::string::npos) << describe(*report);
    EXPECT_LT(walkError(sample, LoadWithPosesInUse(folder.path())), 0.003f);
}
