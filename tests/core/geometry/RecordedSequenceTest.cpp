/*
 * Reads back small sequences that the tests write themselves: a folder with one lens file and, for
 * each frame, a pose as text and a depth picture. The tests replace or remove single files and
 * check which frames are kept, which lens and camera each one gets, and that depths and poses
 * agree on where things are. The last test carries the frames on through fusion to a mesh and
 * measures that.
 */
#include "core/geometry/RecordedSequence.h"

#include "core/Fusion/OVFusion.h"
#include "core/geometry/ObjText.h"
#include "tests/support/SequenceOf.h"

#include <Eigen/Geometry>
#include <gtest/gtest.h>

namespace {
// The centre 320, 240 belongs to pictures of 640 x 480, so the lens has to be scaled for depth
// pictures of another size.
const char* const intrinsics = "585 0 320\n0 585 240\n0 0 1\n";
const std::string still = matrixText(Eigen::Matrix4f(Eigen::Matrix4f::Identity()));

/// A sequence of frames that all look at a wall in 2 m.
void writeWall(const std::filesystem::path& folder, size_t frames) {
    std::filesystem::create_directories(folder / "rgbd-frames");
    // ASSERT_TRUE returns from the function it stands in, so this helper has to be void.
    ASSERT_TRUE(writeFile(folder / "camera-intrinsics.txt", intrinsics));
    for (size_t i = 0; i < frames; ++i) {
        ASSERT_TRUE(writeFile(sequenceFile(folder, i, "pose.txt"), still));
        // Depth is in millimetres. The same 2000 in each pixel is a flat wall square to the view,
        // since depth is measured along the axis and not along the ray.
        ASSERT_TRUE(writePng(sequenceFile(folder, i, "depth.png"), Pixels16(64, 48, 1, 2000)));
    }
}
}

TEST(RecordedSequence, EachImageKeepsItsSizeAndGetsItsCamera) {
    TemporaryFolder folder;
    writeWall(folder.path(), 3);
    Eigen::Affine3f moved(Eigen::Translation3f(1, 2, 3));
    moved.rotate(Eigen::AngleAxisf(0.7f, Eigen::Vector3f(1, 2, 3).normalized()));
    ASSERT_TRUE(writeFile(sequenceFile(folder.path(), 1, "pose.txt"), matrixText(moved.matrix())));
    Pixels16 large(1280, 960, 1, 2000);
    // The first three pixels probe the limit of 6 m: 6000 is still read as 6, while 6001 and 65535
    // become 0, which means no depth. The fourth keeps its 2000 and is read as 2.
    large.at(0, 0) = 6000, large.at(1, 0) = 6001, large.at(2, 0) = 65535;
    ASSERT_TRUE(writePng(sequenceFile(folder.path(), 1, "depth.png"), large));

    const auto frames = loadSequence(folder.path());
    ASSERT_TRUE(frames) << frames.reason();
    ASSERT_EQ(frames->size(), 3u);
    const auto read = load_depth_image((*frames)[1], 2, false);
    ASSERT_TRUE(read) << read.reason();
    EXPECT_EQ(read->depth.width, 1280);
    EXPECT_EQ(std::vector<float>(read->depth.data.begin(), read->depth.data.begin() + 4), (std::vector<float>{6, 0, 0, 2}));
    // The picture is twice as wide as the 640 the lens is given for, so 585 becomes 1170.
    EXPECT_FLOAT_EQ(read->intrinsics(0, 0), 1170);
    // Scaling goes from pixel edges, not centres: (320 + 0.5) * 2 - 0.5 = 640.5.
    EXPECT_FLOAT_EQ(read->intrinsics(0, 2), 640.5f);   // the same direction as the middle of pixel 320
    // The pose file has the camera looking along +z; the axes are flipped for the loaded frame.
    EXPECT_TRUE(read->worldFromCamera.isApprox(flipCameraAxes(moved.matrix())));
    // What lies straight ahead, as everything that reads a scan's cameras sees it.
    const Camera2& camera = (*frames)[1].camera;
    // project counts from the corner of the first pixel and unproject from its centre, so the same
    // direction is 641 here and 640.5 in the next check.
    EXPECT_LT((camera.project(moved * Eigen::Vector3f(0, 0, 2)) - Eigen::Vector2f(641, 481)).norm(), 0.01f);
    EXPECT_LT((camera.unproject({640.5f, 480.5f}, 2) - moved * Eigen::Vector3f(0, 0, 2)).norm(), 1e-4f);
}

TEST(RecordedSequence, LeavesOutFramesThatWouldLie) {
    // The last 1 of the identity is its sixteenth number; cutting it off leaves fifteen.
    std::string fifteen = still.substr(0, still.rfind('1'));
    struct Case {
        const char* what;
        std::string pose;
    };
    // Each pose replaces that of the middle frame of three. 1e39 is a valid double but exceeds the
    // largest float, about 3.4e38, and the singular matrix has a first row of zeros. Each must
    // cost its own frame and no other.
    const Case cases[] = {{"too few numbers", fifteen},
                          {"not a number", fifteen + "nan"},
                          {"more than a float holds", "1 0 0 1e39 0 1 0 0 0 0 1 0 0 0 0 1"},
                          {"words", "pose: " + still},
                          {"singular", "0 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1"},
                          {"lost tracking", "0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0"},
                          {"nothing", ""}};
    for (const Case& one : cases) {
        SCOPED_TRACE(one.what);
        TemporaryFolder folder;
        writeWall(folder.path(), 3);
        ASSERT_TRUE(writeFile(sequenceFile(folder.path(), 1, "pose.txt"), one.pose));
        const auto frames = loadSequence(folder.path());
        ASSERT_TRUE(frames) << frames.reason();
        EXPECT_EQ(frames->size(), 2u);
        EXPECT_EQ(frames->leftOut, 1u);
    }

    TemporaryFolder folder;
    writeWall(folder.path(), 4);
    // Of the four frames, 0 has no depth and 1 no pose, so both are left out. Frame 2 has a depth
    // file of the wrong kind, which shows only when the picture is loaded, so it is listed first
    // and frame 3 second.
    std::filesystem::remove(sequenceFile(folder.path(), 0, "depth.png"));
    std::filesystem::remove(sequenceFile(folder.path(), 1, "pose.txt"));
    ASSERT_TRUE(writePng(sequenceFile(folder.path(), 2, "depth.png"), Pixels8(64, 48, 1, 200)));
    const auto frames = loadSequence(folder.path());
    ASSERT_TRUE(frames) << frames.reason();
    EXPECT_EQ(frames->leftOut, 2u);
    EXPECT_FALSE(load_depth_image((*frames)[0], 0, false));   // 8 bits a pixel are no depth
    EXPECT_TRUE(load_depth_image((*frames)[1], 0, false));
}

TEST(RecordedSequence, MixedSizesMakeOneWall) {
    TemporaryFolder folder;
    writeWall(folder.path(), 8);
    for (size_t i = 1; i < 8; ++i) ASSERT_TRUE(writePng(sequenceFile(folder.path(), i, "depth.png"), Pixels16(320, 240, 1, 2000)));
    const LoadedFrames frames = loadSequence(folder.path()).value();
    OVFusion engine;
    for (const FrameData& data : frames) {
        DepthFrame frame = load_depth_image(data, 0, false).value();
        // The first frame, 64 x 48, fixes the size for the whole run; fitToSetup then brings the
        // later ones of 320 x 240 to it. The addresses can be compared because `data` is a
        // reference into `frames`.
        if (&data == &frames[0]) engine.setup(fusionSetup(frame, {frame.depth.width, frame.depth.height}, 0.01f, false));
        fitToSetup(frame, engine.fusionParams());
        ASSERT_TRUE(engine.integrate(frame));
        engine.finish();
    }
    ASSERT_TRUE(engine.saveMesh(folder.path() / "wall.obj").success);
    const SimpleObjMesh wall = readObj(folder.path() / "wall.obj")->mesh;
    Eigen::AlignedBox3f box;
    for (size_t i = 0; i < wall.positions.size(); i += 3) box.extend(Eigen::Vector3f::Map(&wall.positions[i]));
    // At 2 m the picture spans 640 / 585 * 2 = 2.19 m by 480 / 585 * 2 = 1.64 m and has no
    // thickness. A lens scaled wrongly for either size would make the wall too large, and a
    // shifted one would widen it.
    EXPECT_LT((box.sizes() - Eigen::Vector3f(640, 480, 0) / 585 * 2).cwiseAbs().maxCoeff(), 0.03f) << box.sizes().transpose();
}
