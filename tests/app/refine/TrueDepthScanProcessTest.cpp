/*
 * Takes made-up front camera captures through the whole run, up to the textured model, and
 * compares the camera places it finds with the true ones, which the sample knows. The table
 * capture is written once and copied into a fresh folder for each test, which may then damage,
 * thin out or replace it. Runs leave their poses in optimized_poses, where the fixture reads them
 * back to measure the error. Other tests check that failures change nothing, that an observer is
 * told of frames in a usable order, and that a second run stays where the scan was put.
 */
#include "app/refine/TrueDepthScanProcess.h"

#include "app/recording/SampleScan.h"
#include "app/storage/OwnNames.h"
#include "core/base/OutputFile.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PoseFiles.h"
#include "core/geometry/SimpleObjMesh.h"
#include "core/mvicp/CaptureFolder.h"
#include "core/mvicp/Centre.h"
#include "core/mvicp/Observer.h"
#include "core/video/VideoFile.h"
#include "tests/support/FolderContents.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace fs = std::filesystem;

namespace {
/// Small pictures once round the things on the table, or round a foot.
SampleScan smallSample(const std::string& scene = "table") {
    SampleScan sample = SampleScan::frontCamera(scene);
    // Tests further down rely on these 60 frames, both in their loops over the calibration files
    // and in the messages they expect.
    sample.frames = 60;
    sample.sensor.width = 640, sample.sensor.height = 480, sample.sensor.depthWidth = 320, sample.sensor.depthHeight = 240;
    return sample;
}

struct TrueDepthScanProcessTest : testing::Test {
    static inline std::unique_ptr<TemporaryFolder> captured;   // once for all tests
    TemporaryFolder folder;
    std::shared_ptr<Scan> scan;
    TrueDepthScanProcess process;

    TrueDepthScanProcessTest() {
        if (!captured) {
            captured = std::make_unique<TemporaryFolder>();
            EXPECT_TRUE(smallSample().write(captured->path()));
        }
        fs::copy(captured->path(), folder.path(), fs::copy_options::recursive);
        scan = Scan::init(folder.path());
        process.args.voxel_size_mm = 3, process.args.truncation_dist_mm = 12;   // for speed
    }
    // Deletes the shared capture after the last test of the suite instead of leaving it until the
    // program ends.
    static void TearDownTestSuite() { captured.reset(); }

    /// The median distance of the cameras from the truth, after a rigid fit, in metres.
    double placeError(const std::string& scene = "table", int recorded = 60) const {
        const auto frames = LoadAll(folder.path() / "optimized_poses", folder.path());
        SampleScan sample = smallSample(scene);
        // The frame count must be that of the capture, because the same frame number lies
        // elsewhere on the round when it is divided into 35 steps and not 60.
        sample.frames = recorded;
        Eigen::Matrix3Xd told(3, frames.size()), truth(3, frames.size());
        for (size_t i = 0; i < frames.size(); ++i) {
            // Frames may have been left out, so the truth is looked up by the number in the name
            // and not by position in the list: "frame_00007" without its first 6 characters gives
            // 7.
            const int number = std::stoi(fs::path(frames[i].jsonPath).stem().string().substr(6));
            told.col(Eigen::Index(i)) = frames[i].camera.position.cast<double>();
            truth.col(Eigen::Index(i)) = sample.truePose(number).topRightCorner<3, 1>().cast<double>();
        }
        // A run may choose its own origin and heading, so its places are first laid on the true
        // ones. What remains after that is the error proper.
        const Eigen::Matrix4d fit = Find3DAffineTransform(told, truth, false);
        Eigen::RowVectorXd errors = (fit.topRows<3>() * told.colwise().homogeneous() - truth).colwise().norm();
        std::sort(errors.begin(), errors.end());
        // With 60 sorted errors this is the one at index 30. At least one record must exist, so
        // this is called after a successful run.
        return errors[errors.size() / 2];
    }
    static constexpr int footFrames = 35;
    // Replaces the copied table capture. The scan has to be opened again, as the old object
    // describes files that are gone.
    void captureFoot() {
        fs::remove_all(folder.path());
        SampleScan sample = smallSample("foot");
        sample.frames = footFrames;
        ASSERT_TRUE(sample.write(folder.path()));
        scan = Scan::init(folder.path());
    }
    // The reason needs to be only a part of the message, but the folder has to be the same
    // afterwards, including whatever an earlier run left there.
    void failsWithoutTrace(const std::string& reason, const Job& job = {}) {
        const auto before = contentsOf(folder.path());
        const auto made = process.run(*scan, job);
        ASSERT_FALSE(made) << reason;
        EXPECT_NE(made.reason().find(reason), std::string::npos) << made.reason();
        EXPECT_TRUE(contentsOf(folder.path()) == before) << reason;
    }
};

/// Remembers where it was told that the frames are.
struct Watcher final : mvicp::Observer {
    std::map<int, Eigen::Matrix4f> places;
    size_t shown = 0, moved = 0;
    size_t mostMatched = 0;   ///< points of a matching cloud
    void show(std::vector<mvicp::ShownFrame> frames) override {
        // The place of each frame is kept, but only frames that bring points are counted as shown.
        for (const auto& frame : frames) places[frame.index] = frame.worldFromCamera, shown += !frame.points.empty();
        for (const auto& frame : frames)
            if (!frame.showsCamera) mostMatched = std::max(mostMatched, frame.points.size());
    }
    // A move for a frame that was not shown before, or that was cleared since, makes at() throw.
    // The run therefore has to keep the order of show, move and clear.
    void move(int index, const Eigen::Matrix4f& pose) override { places.at(index) = pose, ++moved; }
    void clear() override { places.clear(); }
};
}

TEST_F(TrueDepthScanProcessTest, DirectionsAloneBecomeAModelThatIsTheSameEachTime) {
    Watcher watcher;
    process.observer = &watcher;
    auto made = process.run(*scan);
    ASSERT_TRUE(made) << made.reason();
    EXPECT_LT(placeError(), 0.0005);
    for (const auto& entry : fs::directory_iterator(folder.path()))   // else an export from behind a link would lack it
        EXPECT_TRUE(isOwnName(folder.path(), entry.path().filename().native())) << entry.path();
    EXPECT_TRUE(scan->hasTexturedModel());
    EXPECT_EQ(Scan::init(folder.path())->scanInfo->numFaces, int64_t(made->numFaces));
    EXPECT_GE(watcher.shown, 60u + 30u);
    EXPECT_GT(watcher.moved, 30u);
    // Empty because the run clears its observer at the end; the counts above show that there was
    // something to clear.
    EXPECT_TRUE(watcher.places.empty());
    SimpleObjMesh mesh;   // where the viewer's camera looks during the run
    ASSERT_TRUE(simple_obj_load((folder.path() / "export_refined.obj").c_str(), mesh));
    Eigen::AlignedBox3f box;
    for (size_t i = 0; i < mesh.positions.size(); i += 3) box.extend(Eigen::Vector3f(&mesh.positions[i]));
    EXPECT_LT(box.center().norm(), 0.08f);

    const auto first = contentsOf(folder.path());
    // The second run goes unwatched, so equal files also show that an observer has no influence on
    // the result.
    process.observer = nullptr;
    ASSERT_TRUE(process.run(*scan));
    // The record in info.json is the one file that may differ. A file that the first run didn't
    // leave makes at() throw.
    for (const auto& [name, content] : contentsOf(folder.path())) EXPECT_TRUE(name == "info.json" || first.at(name) == content) << name;
}

TEST_F(TrueDepthScanProcessTest, TheVideoStandsInForPhotographs) {
    // One photograph is saved from the shared capture before the folder is emptied. Put beside the
    // video later, it is a picture that the run must use as it is and not overwrite with one from
    // the video.
    const std::string kept = *readFile(folder.path() / "frame_00007.jpg");
    fs::remove_all(folder.path());
    SampleScan sample = smallSample();
    sample.asVideo = true;
    ASSERT_TRUE(sample.write(folder.path()));
    scan = Scan::init(folder.path());
    EXPECT_EQ(scan->numFrameImages(), 0u);
    ASSERT_TRUE(writeFile(folder.path() / "frame_00007.jpg", kept));

    process.args.render_tracks_video = true;
    const auto made = process.run(*scan);
    ASSERT_TRUE(made) << made.reason();
    EXPECT_LT(placeError(), 0.002);
    EXPECT_EQ(*readFile(folder.path() / "frame_00007.jpg"), kept);
    EXPECT_TRUE(fs::exists(folder.path() / "frame_00059.jpg") && fs::exists(folder.path() / "images_resized/frame_00007.jpg"));
    EXPECT_EQ(video::VideoReader::open(folder.path() / "tracks.mp4")->count(), 60);
    for (const auto& [name, content] : contentsOf(folder.path())) EXPECT_TRUE(name.find("capture") == std::string::npos && name[0] != '.') << name;

    // Nobody can tell which picture is left over.
    fs::remove_all(folder.path() / "images_resized");
    // Frame 30 loses its calibration and depth, so 59 frames face 60 pictures. Paired by order
    // alone, those after the gap would go to the wrong frames, hence the run has to refuse.
    fs::remove(folder.path() / "calib_00030.json");
    fs::remove(folder.path() / "depth_00030.png");
    failsWithoutTrace("60 pictures for 59 frames");
}

TEST_F(TrueDepthScanProcessTest, AFailureLeavesTheScanAsItWas) {
    fs::create_directories(folder.path() / "optimized_poses");
    // These stand for an earlier model. Their content is no valid mesh or pose, only a text that
    // shows whether they were replaced.
    for (const char* earlier : {"export_refined.obj", "optimized_poses/frame_00000.json"}) ASSERT_TRUE(writeFile(folder.path() / earlier, "earlier"));
    for (const float when : {0.05f, 0.3f, 0.5f, 0.7f, 0.9f}) {
        // The handle lets the callback cancel the very job it belongs to, which is created after
        // it.
        auto handle = std::make_shared<Job>();
        const Job job([=](float fraction) { if (fraction >= when) handle->cancel(); });
        *handle = job;
        failsWithoutTrace("Cancelled", job);
        *handle = Job();
    }
    process.args.mode = MVMode::Merging;
    failsWithoutTrace("merge");
    // Going back to the defaults each time leaves just one option wrong per case, so the reason
    // can't come from the case before.
    process.args = {};
    process.args.max_offsets = 0;
    failsWithoutTrace("offset");
    process.args = {};
    process.args.max_radius_factor = 0.002f;   // as if the camera had moved too fast
    failsWithoutTrace("moved too fast");
    for (int i = 0; i < 60; ++i) {
        char name[30];
        std::snprintf(name, sizeof name, "calib_%05d.json", i);
        auto calibration = nlohmann::json::parse(*readFile(folder.path() / name));
        // The intrinsics hold for an image of the size given here. A size of 0 by 0 leaves nothing
        // to scale them by, and the run must say so instead of dividing by zero.
        calibration["intrinsic_matrix_reference_dimensions"] = {0, 0};
        ASSERT_TRUE(writeFile(folder.path() / name, calibration.dump()));
    }
    failsWithoutTrace("reference");
}

TEST_F(TrueDepthScanProcessTest, TwoFramesAreTooFew) {
    // Frames 0 and 1 keep their calibration. The others still have depth and picture, but no
    // longer count as complete.
    for (int i = 2; i < 60; ++i) {
        char name[30];
        std::snprintf(name, sizeof name, "calib_%05d.json", i);
        fs::remove(folder.path() / name);
    }
    failsWithoutTrace("only two complete frames");
    // Depth is needed as much as calibration, so this takes the count from two to one.
    fs::remove(folder.path() / "depth_00001.png");
    failsWithoutTrace("only one complete frame,");
}

TEST_F(TrueDepthScanProcessTest, FragmentsFitTogetherRoundAWholeTable) {
    process.args.mode = MVMode::Fragments;
    const auto made = process.run(*scan);
    ASSERT_TRUE(made) << made.reason();
    EXPECT_LT(placeError(), 0.0008);
}

TEST_F(TrueDepthScanProcessTest, OdometryClosesARoundOfFewFrames) {
    captureFoot();
    // Presets are picked by position, so this test depends on their order in the list. All options
    // are replaced, including the voxel size that the fixture set.
    process.args = mvicpPresets()[4].args;
    const auto made = process.run(*scan);
    ASSERT_TRUE(made) << made.reason();
    EXPECT_LT(placeError("foot", footFrames), 0.001);
}

TEST_F(TrueDepthScanProcessTest, OptionsHoldAtTheFarEndsOfTheirSteppers) {
    captureFoot();
    // Options that a case doesn't name keep their defaults. Where the truncation distance is
    // given, it is four times the voxel size, as with 4 and 16 or 12 and 48.
    const std::pair<const char*, MVICPArgs> cases[] = {
        {"Voxel Size", {.voxel_size_mm = 12}},
        {"Match Voxel Size", {.voxel_size_mm = 4, .truncation_dist_mm = 16, .mv_voxel_size = 0.02f}},
        {"Max Depth", {.max_depth = 2, .voxel_size_mm = 12, .truncation_dist_mm = 48, .mv_voxel_size = 0.005f}},
        {"Max Depth Diff", {.mode = MVMode::Odometry, .voxel_size_mm = 4, .truncation_dist_mm = 16, .mv_odo_max_depth_diff = 0.005f}}};
    for (const auto& [stepper, args] : cases) {
        SCOPED_TRACE(stepper);
        fs::remove_all(folder.path() / "optimized_poses");   // or the earlier model may stay as the better one
        Watcher watcher;
        // The watcher lives for one case only, so the process has to be given the new one before
        // each run.
        process.args = args, process.observer = &watcher;
        const auto made = process.run(*scan);
        EXPECT_TRUE(made) << made.reason();
        // A failed case has been reported by now, and the cases after it are still tried.
        if (!made) continue;
        EXPECT_LT(placeError("foot", footFrames), 0.002);
        EXPECT_GT(ScanSize::of(*scan).surface, 0.3);    // square metres, with the floor round the foot
        EXPECT_LE(watcher.mostMatched, 4000u);          // memory grows with its square
    }
}

TEST_F(TrueDepthScanProcessTest, ProcessingAgainKeepsTheScanWhereItWasPut) {
    captureFoot();
    process.args.voxel_size_mm = 12, process.args.mv_voxel_size = 0.005f;
    const Eigen::Isometry3f first(Eigen::Translation3f(0, 0, 3));   // before it has a model
    ASSERT_TRUE(scan->applyTransform(first.matrix()));
    ASSERT_TRUE(process.run(*scan));
    // Read from the right: the scan is first turned by one radian about the tilted axis, then
    // shifted.
    const Eigen::Isometry3f put = Eigen::Translation3f(2, 0.3f, -1) * Eigen::AngleAxisf(1, Eigen::Vector3f(0.2f, 1, 0).normalized());
    ASSERT_TRUE(scan->applyTransform(put.matrix()));
    const fs::path records = folder.path() / "optimized_poses";
    const auto earlier = LoadAll(records, folder.path());
    // Another number of iterations keeps the second run from being a mere repetition of the first,
    // which would match without any effort to lay it on the earlier poses.
    process.args.rotation_iters = 4;
    const auto made = process.run(*scan);
    ASSERT_TRUE(made) << made.reason();
    const auto now = LoadAll(records, folder.path());
    // The frames are compared index by index below, which needs lists of equal length.
    ASSERT_EQ(now.size(), earlier.size());
    for (size_t i = 0; i < now.size(); ++i) EXPECT_LT((now[i].camera.position - earlier[i].camera.position).norm(), 0.002f) << i;
    SimpleObjMesh mesh;
    ASSERT_TRUE(simple_obj_load((folder.path() / "textured_output.obj").c_str(), mesh));
    // The two transforms are applied one after the other, so what lay at the origin is now at put
    // * (0, 0, 3). The first vertex may be anywhere on the model, hence the wide margin.
    EXPECT_LT((Eigen::Vector3f(mesh.positions.data()) - put * first.translation()).norm(), 0.6f);

    // The records are those of the even frames. A run that kept the odd ones finds its place between them.
    auto all = mvicp::load_frames(folder.path(), folder.path(), {});
    ASSERT_TRUE(all);
    SampleScan sample = smallSample("foot");
    sample.frames = footFrames;
    std::vector<FrameData> odd;
    // The odd frames get their true poses, so they fit together exactly but lie in the sample's
    // own space and not where the scan was put.
    for (size_t i = 1; i < all->size(); i += 2) odd.emplace_back((*all)[i]).camera.setImagePose(flipCameraAxes(sample.truePose(double(i))));
    // The record of frame 0 times the inverse of its true pose leads from the sample's space to
    // where the scan lies now. Applied to the true pose of frame 1, the first odd one, it gives
    // the place that frame should be laid on.
    const Eigen::Matrix4f wanted = now[0].camera.imagePose * flipCameraAxes(sample.truePose(0)).inverse() * odd[0].camera.imagePose;
    EXPECT_LT((mvicp::laidOnEarlier(odd, records, Eigen::Matrix4f::Identity())[0].camera.imagePose - wanted).norm(), 0.02f);
}

TEST_F(TrueDepthScanProcessTest, TheFastPresetFollowsAQuickCamera) {
    process.args = mvicpPresets()[0].args;   // 60 frames round the table: steps of 4 cm, where it expects half of that
    // This run draws no tracks, so a video left from another run would not belong to the new model
    // and has to go.
    ASSERT_TRUE(writeFile(folder.path() / "tracks.mp4", "of an earlier run"));
    const auto made = process.run(*scan);
    ASSERT_TRUE(made) << made.reason();
    EXPECT_LT(placeError(), 0.0012);
    EXPECT_FALSE(fs::exists(folder.path() / "tracks.mp4"));
}

TEST_F(TrueDepthScanProcessTest, IncompleteFramesAreNamed) {
    fs::remove(folder.path() / "depth_00013.png");
    // The file exists but can't be read as a picture, which must count the same as the missing
    // depth of frame 13.
    ASSERT_TRUE(writeFile(folder.path() / "frame_00020.jpg", "no picture"));
    std::string told;
    process.args.should_run_mv_icp = false;
    const auto made = process.run(*scan, Job({}, [&](const std::string& sentence) { told += sentence; }));
    ASSERT_TRUE(made) << made.reason();
    // All sentences are joined in one string, so this equality also shows that nothing else was
    // told.
    EXPECT_EQ(told, "2 of 60 frames are incomplete and left out: 00013 00020");
    EXPECT_FALSE(fs::exists(folder.path() / "optimized_poses/frame_00013.json"));
    // The frame after a gap keeps its own number and doesn't move up.
    EXPECT_TRUE(fs::exists(folder.path() / "optimized_poses/frame_00014.json"));
}
