#include "app/refine/PhotoPoses.h"

#include "app/recording/SampleScan.h"
#include "app/refine/OptimizePoses.h"
#include "app/storage/FolderCopy.h"
#include "core/base/OutputFile.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PoseFiles.h"
#include "core/sfm/SparsePoints.h"
#include "tests/support/FolderContents.h"
#include "tests/support/WalkError.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {
/// A small table whose records tell poses that wander off.
struct PhotoPosesTest : testing::Test {
    TemporaryFolder folder;
    SampleScan sample = SampleScan::small("table");
    std::shared_ptr<Scan> scan;

    PhotoPosesTest() {
        sample.frames = 40, sample.photographEvery = 2;
        sample.sensor.width = 960, sample.sensor.height = 720;
        sample.drift = 0.03f, sample.driftAngle = 3;
        EXPECT_TRUE(sample.write(folder.path()));
        scan = Scan::init(folder.path());
    }
    float error(bool newPoses) const { return walkError(sample, LoadAll(scan->url, "", "", false, newPoses)); }
};
}

TEST_F(PhotoPosesTest, FindWhereTheSensorReallyWas) {
    const auto captured = contentsOf(folder.path());
    ASSERT_TRUE(writeJpeg(scan->frameImageURLs()[7], Pixels8(960, 720, 3, 128)));   // one photograph shows nothing
    const float before = error(true);
    const auto report = findPhotoPoses(*scan);
    ASSERT_TRUE(report) << report.reason();
    EXPECT_EQ(report->found.photographs, 20u);
    EXPECT_EQ(report->found.placed, 19u);
    EXPECT_GT(report->found.points, 1000u);
    EXPECT_LT(error(true), 0.1f * before);
    EXPECT_LT(error(true), 0.0015f);
    EXPECT_TRUE(fs::exists(scan->url / "zol/sfm_points.ply"));
    EXPECT_EQ(scan->loadCameraFrames()[5].cameraPoseARFrame, flipCameraAxes(LoadWithPosesInUse(scan->url)[5].camera.imagePose));   // as shown

    const TemporaryFolder copy;   // has the poses, but not every photograph twice
    copyFolder(scan->url, copy.path(), false, {});
    EXPECT_EQ(LoadAll(copy.path(), "", "", false, true)[5].camera.imagePose, LoadAll(scan->url, "", "", false, true)[5].camera.imagePose);
    EXPECT_TRUE(fs::exists(copy.path() / "zol/prebundle.sfm"));
    EXPECT_FALSE(fs::exists(copy.path() / "zol/views"));
}

TEST_F(PhotoPosesTest, PosesInUseThatAreAsGoodStayAndWorseOnesGo) {
    const fs::path optimized = scan->url / "optimized_poses";
    for (const bool good : {true, false}) {
        auto frames = LoadAll(scan->url);
        if (good)
            for (size_t i = 0; i < frames.size(); ++i) frames[i].camera.setImagePose(flipCameraAxes(sample.truePose(double(i))));
        ASSERT_TRUE(SaveFramesWithPoses(frames, optimized));
        const auto report = findPhotoPoses(*scan);
        ASSERT_TRUE(report) << report.reason();
        EXPECT_EQ(report->used, !good);
        EXPECT_EQ(fs::exists(optimized), good);
        EXPECT_EQ(fs::exists(scan->url / "zol/synth_0.out"), !good);
        EXPECT_TRUE(fs::exists(scan->url / "zol/sfm_points.ply"));
        fs::remove_all(optimized);
    }
}

TEST_F(PhotoPosesTest, TooFewThatShowTheSameLeaveTheEarlierResult) {
    fs::create_directory(scan->url / "zol");
    ASSERT_TRUE(writeFile(scan->url / "zol" / "synth_0.out", "earlier"));
    const auto photographs = scan->frameImageURLs();
    for (size_t i = 5; i < photographs.size(); ++i) ASSERT_TRUE(writeJpeg(photographs[i], Pixels8(960, 720, 3, 128)));
    const auto before = contentsOf(folder.path());
    EXPECT_EQ(findPhotoPoses(*scan).reason(), "The photographs show too little of the same");
    EXPECT_EQ(contentsOf(folder.path()), before);
}

TEST_F(PhotoPosesTest, OneThatFailsOrIsStoppedLeavesTheEarlierResult) {
    fs::create_directory(scan->url / "zol");
    ASSERT_TRUE(writeFile(scan->url / "zol" / "synth_0.out", "earlier"));
    const auto before = contentsOf(folder.path());
    for (const float moment : {0.f, 0.3f}) {
        auto self = std::make_shared<std::optional<Job>>();
        const Job job([self, moment](float fraction) { if (fraction >= moment) (*self)->cancel(); });
        *self = job;
        EXPECT_EQ(findPhotoPoses(*scan, job).reason(), "Cancelled");
        self->reset();
        EXPECT_EQ(contentsOf(folder.path()), before);
    }
    const auto photographs = scan->frameImageURLs();
    for (const fs::path& photograph : photographs) ASSERT_TRUE(writeJpeg(photograph, Pixels8(960, 720, 3, 128)));
    EXPECT_EQ(findPhotoPoses(*scan).reason(), "No matching image pairs");
    EXPECT_EQ(contentsOf(folder.path()).at("zol/synth_0.out"), "earlier");
    for (size_t i = 1; i < photographs.size(); ++i) fs::remove(photographs[i]);
    EXPECT_EQ(findPhotoPoses(*scan).reason(), "The scan has only one photograph");
    fs::remove(photographs[0]);
    EXPECT_EQ(findPhotoPoses(*scan).reason(), "The scan has no photographs");
    EXPECT_EQ(contentsOf(folder.path()).at("zol/synth_0.out"), "earlier");
    EXPECT_TRUE(removePhotoPoses(*scan));
    EXPECT_FALSE(removePhotoPoses(*scan));
}

// The same table in two rooms: nothing in the photographs tells them apart.
TEST_F(PhotoPosesTest, RoomsThatNoPhotographJoinsLieAsRecorded) {
    const TemporaryFolder building;
    sample.frames = 60;
    ASSERT_TRUE(sample.write(building.path()));
    const auto first = Scan::init(building.path());
    const std::vector<CameraFrame> frames = first->loadCameraFrames();
    Eigen::Matrix4f shift = Eigen::Matrix4f::Identity();
    shift(0, 3) = 5;
    std::vector<CameraFrame> second = transformCameraFrames(frames, shift);
    const int64_t count = int64_t(frames.size());
    for (CameraFrame& frame : second) {
        for (const auto& [kind, extension] : {std::pair{"frame", "jpg"}, {"depth", "png"}, {"conf", "png"}})
            if (const fs::path file = first->url / frameFileName(kind, frame.frame_index, extension); fs::exists(file))
                copyFile(file, first->url / frameFileName(kind, frame.frame_index + count, extension), true);
        frame.time += frames.back().time - frames.front().time + 5;
    }
    ASSERT_TRUE(saveCameraFrames(first->url, second, count));

    const auto report = findPhotoPoses(*Scan::init(building.path()));
    ASSERT_TRUE(report) << report.reason();
    EXPECT_EQ(report->found.groups, 2u);
    EXPECT_GE(report->found.placed, 56u);
    EXPECT_LE(report->found.compared, 2u * 30 * 29 / 2);
    const auto found = LoadAll(building.path(), "", "", false, true);
    for (size_t i = 0; i < frames.size(); ++i)
        EXPECT_LT((found[i + frames.size()].camera.position - found[i].camera.position - Eigen::Vector3f(5, 0, 0)).norm(), 0.01f) << i;
}

TEST_F(PhotoPosesTest, WithoutDepthNothingIsPromised) {
    for (const FrameData& frame : LoadAll(scan->url)) fs::remove(frame.depthPath);
    const auto report = findPhotoPoses(*scan);
    ASSERT_TRUE(report) << report.reason();
    EXPECT_GT(report->medianMove, 0.002);
    EXPECT_GT(report->farthestMove, report->medianMove);
    for (const char* words : {"20 of 20 photographs found their place", "The cameras moved by", "can't be checked", "may be better"})
        EXPECT_NE(describe(*report).find(words), std::string::npos) << describe(*report);
    EXPECT_NE(adviceOnMesh(*scan).find("can't be refined"), std::string::npos);
}
