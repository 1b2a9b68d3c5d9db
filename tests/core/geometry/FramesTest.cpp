/*
 * Writes small scan folders into a temporary folder and checks what the loaders make of them. The
 * fixture writes frame records, blank photographs and a bundle file, and collects log lines; the
 * tests then load the folder, often in several ways, and compare poses, sizes, paths and messages.
 * Much of it is about damage: a spoilt record, photograph or bundle file may cost its own content
 * but not that of the others. Saving is checked by loading again, and the last tests cover point
 * alignment and the correction of depth.
 */
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"
#include "core/geometry/Bundle.h"
#include "core/geometry/DepthFiles.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PoseFiles.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <filesystem>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace fs = std::filesystem;
using nlohmann::json;

namespace {
// Goes row by row through the indices, because Eigen stores a matrix column by column by default
// while the records hold rows.
std::vector<float> rows(const Eigen::Matrix4f& m) {
    std::vector<float> list;
    for (int i = 0; i < 16; ++i) list.push_back(m(i / 4, i % 4));
    return list;
}

Eigen::Matrix4f pose(float x, float y, float z, float turn = 0) {
    return (Eigen::Translation3f(x, y, z) * Eigen::AngleAxisf(turn, Eigen::Vector3f(1, 2, 3).normalized())).matrix();
}

Eigen::Matrix4f perspective() {
    Eigen::Matrix4f p = Eigen::Matrix4f::Zero();
    // The same lens as the intrinsics in record(): a focal length of 500 at 640 by 480 gives 2 *
    // 500 / 640 = 1.5625 across and 2.083 down.
    p(0, 0) = 2 * 500 / 640.f, p(1, 1) = 2 * 500 / 480.f, p(2, 2) = -1, p(2, 3) = -0.002f, p(3, 2) = -1;
    return p;
}

/// A scan folder of a few frames without content.
struct Frames : testing::Test {
    TemporaryFolder folder;
    std::vector<std::string> logged;
    // The sink writes into `logged`, which is declared first and so exists before it. The
    // destructor puts the former sink back, or later lines would go to a fixture that is gone.
    LogSink sink = setLogSink([this](std::string_view line) { logged.emplace_back(line); });
    ~Frames() override { setLogSink(sink); }

    std::string path(const std::string& name) const { return folder.path() / name; }
    void record(int number, const Eigen::Matrix4f& pose, const json& more = json::object()) const {
        char name[32];
        std::snprintf(name, sizeof name, "frame_%05d.json", number);
        // The 5 in the last place has to come back as 1, which CameraLooksAlongItsAxis checks.
        json record{{"frame_index", number}, {"cameraPoseARFrame", rows(pose)}, {"projectionMatrix", rows(perspective())},
                    {"intrinsics", {500, 0, 320, 0, 500, 240, 0, 0, 5}}};
        // Keys in `more` replace those above, so a test can spoil one entry and leave the rest of
        // the record valid.
        record.update(more);
        ASSERT_TRUE(writeFile(path(name), record.dump()));
    }
    void image(const std::string& name, int width = 640, int height = 480) const {
        ASSERT_TRUE(writeJpeg(path(name), Pixels8(width, height, 3)));
    }
    /// Bundle poses: `count` cameras of `arFromCamera`, seen from a world that is moved, turned and half as large.
    void bundle(const std::vector<Eigen::Matrix4f>& worldFromCamera, const std::vector<bool>& placed) const {
        std::string text = "# Bundle file v0.3\n" + std::to_string(worldFromCamera.size()) + " 0\n";
        Eigen::Matrix4f bundleFromWorld = pose(3, -1, 2, 0.8f);
        // Halving the rotation part halves lengths from the world to the bundle, so a loader has
        // to find the size as well as turn and place.
        bundleFromWorld.topLeftCorner<3, 3>() *= 0.5f;
        for (size_t i = 0; i < worldFromCamera.size(); ++i) {
            Eigen::Matrix4f m = bundleFromWorld * worldFromCamera[i];
            // The product has axes of length 0.5. Doubling them gives a pure rotation again, while
            // the position stays in the halved unit of the bundle.
            m.topLeftCorner<3, 3>() *= 2;
            // The bundle holds the way from the world to the camera, hence the inverse. A camera
            // that was not placed is written as zeros.
            m = placed[i] ? Eigen::Matrix4f(m.inverse()) : Eigen::Matrix4f::Zero();
            text += "500 0 0\n";
            // Nine numbers of rotation row by row, then three of translation. With the line above
            // that makes 15 numbers for each camera.
            for (int k = 0; k < 9; ++k) text += std::to_string(m(k / 3, k % 3)) + " ";
            for (int k = 0; k < 3; ++k) text += std::to_string(m(k, 3)) + " ";
        }
        // Does no harm when the folder exists, so a test may write a second bundle over the first.
        fs::create_directory(path("zol"));
        ASSERT_TRUE(writeFile(path("zol/synth_0.out"), text + "\n"));
    }
};
}

TEST_F(Frames, CameraLooksAlongItsAxis) {
    record(0, pose(0, 0, 0));
    Camera2 camera;
    ReadFrameJson(camera, path("frame_00000.json"));
    camera.setImageSize(640, 480);
    EXPECT_EQ(camera.intrinsics(2, 2), 1);
    EXPECT_TRUE(camera.unproject({320, 240}, 2).isApprox(Eigen::Vector3f(0, 0, -2)));
    // 100 pixels right of the centre at depth 2 is 100 / 500 * 2 = 0.4. Depth runs along -z, and
    // as pixel rows count downwards, row 340 gives y = -0.4.
    EXPECT_TRUE(camera.unproject({420, 240}, 2).isApprox(Eigen::Vector3f(0.4f, 0, -2)));
    EXPECT_TRUE(camera.unproject({320, 340}, 2).isApprox(Eigen::Vector3f(0, -0.4f, -2)));

    record(1, pose(1, 2, 3, 0.7f));
    ReadFrameJson(camera, path("frame_00001.json"));
    for (Eigen::Vector2f pixel : {Eigen::Vector2f(10, 20), Eigen::Vector2f(600, 333)})
        EXPECT_TRUE(camera.project(camera.unproject(pixel, 1.7f)).isApprox(pixel, 1e-4f));
    // Just after reading, the recorded pose and the image pose are the same; poses from a bundle
    // later change the image pose only.
    EXPECT_EQ(camera.poseVector(), rows(camera.imagePose));
}

TEST_F(Frames, LoadsInOrderWithWhatExists) {
    // Written out of order, so the x positions below show that the loader sorts by number.
    for (int number : {2, 0, 1}) record(number, pose(float(number), 0, 0));
    image("thumb_00000.jpg", 8, 8);
    // Frame 0 has a file of the right name that cannot be decoded, and frame 2 has none. Both have
    // to count as frames without a photograph.
    ASSERT_TRUE(writeFile(path("frame_00000.jpg"), "not an image"));
    image("frame_00001.jpg");
    // An empty file is enough here: loading the frames notes the paths of depth and confidence
    // without decoding them.
    ASSERT_TRUE(writeFile(path("depth_00001.png"), ""));
    ASSERT_TRUE(writeFile(path("conf_00002.png"), ""));

    auto frames = LoadAll(folder.path());
    ASSERT_EQ(frames.size(), 3u);
    for (size_t i = 0; i < 3; ++i) {
        EXPECT_EQ(frames[i].camera.position.x(), float(i));
        // Only frame 1 has a readable photograph, and its size holds for the frames without one.
        // The 8 by 8 thumbnail must not set it.
        EXPECT_EQ(frames[i].camera.imageWidth, 640u);
    }
    EXPECT_EQ(frames[1].depthPath, path("depth_00001.png"));
    EXPECT_EQ(frames[1].confidencePath, "");
    EXPECT_EQ(frames[2].imagePath, "");
    EXPECT_EQ(frames[2].confidencePath, path("conf_00002.png"));
    // With the fourth argument set, frames without a usable photograph are dropped, which leaves
    // frame 1.
    EXPECT_EQ(LoadAll(folder.path(), "", "", true).size(), 1u);
    EXPECT_EQ(LoadFramesAndImages(folder.path()).cameras.size(), 1u);
}

TEST_F(Frames, DamagedRecordsAreLeftOutAndNamed) {
    // Starts from a valid pose and changes one entry, so that entry alone can be the reason for
    // leaving the record out.
    auto moved = [](int row, int column, float value) {
        Eigen::Matrix4f m = pose(1, 2, 3);
        m(row, column) = value;
        return json{{"cameraPoseARFrame", rows(m)}};
    };
    auto lens = [](float focal, float x) { return json{{"intrinsics", {focal, 0, x, 0, focal, 240, 0, 0, 1}}}; };
    const std::pair<json, const char*> damages[] = {
        {{{"cameraPoseARFrame", {1, 2, 3}}}, "no \"cameraPoseARFrame\""},
        {{{"intrinsics", "500"}}, "no \"intrinsics\""},
        {{{"projectionMatrix", nullptr}}, "no \"projectionMatrix\""},
        {moved(0, 0, 2), "pose"},               // stretched
        {moved(1, 1, -1), "pose"},              // a mirror image
        {moved(0, 3, 1e30f), "pose"},
        {moved(3, 3, 0), "pose"},
        {lens(0.001f, 320), "focal length"},
        {lens(1e-20f, 320), "focal length"},
        {lens(500, 3200), "principal point"},
    };
    record(0, pose(0, 0, 0), {{"time", 12.5}});
    image("frame_00000.jpg");
    int number = 1;
    for (const auto& [damage, reason] : damages) record(number++, pose(0, 0, 0), damage);
    // Nothing, a record cut short, an array instead of an object, nesting that would use up the
    // stack of a recursive reader, and a number too large for a double.
    const std::string texts[] = {"", "{\"frame_index\": 1", "[]", std::string(200'000, '['), "{\"time\": 1e999}"};
    // `number` is 11 by now, so these become frames 21 to 25. They sort after the damaged records,
    // which keeps the log lines below in step with `damages`.
    for (const std::string& text : texts) ASSERT_TRUE(writeFile(path("frame_000" + std::to_string(10 + number++) + ".json"), text));

    const auto frames = LoadAll(folder.path());
    ASSERT_EQ(frames.size(), 1u);
    EXPECT_EQ(frames[0].time, 12.5);
    EXPECT_EQ(frames.leftOut, std::size(damages) + std::size(texts));
    std::vector<std::string> told;
    const Job job({}, [&](const std::string& sentence) { told.push_back(sentence); });
    frames.tell(job);
    // Told a second time through a part of the same job, the sentence must still come through only
    // once. Ten damages and five texts are the 15, and the good frame 0 makes 16.
    frames.tell(job.part(0.5f, 1));
    EXPECT_EQ(told, std::vector<std::string>{"15 of 16 frames left out"});
    // Other log lines may come in between, so only those that name a left out record are counted.
    std::erase_if(logged, [](auto& line) { return !line.starts_with("[frames] Left out: \"" ); });
    ASSERT_EQ(logged.size(), frames.leftOut);
    for (size_t i = 0; i < std::size(damages); ++i) {
        EXPECT_NE(logged[i].find("frame_000"), std::string::npos);
        EXPECT_NE(logged[i].find(damages[i].second), std::string::npos) << logged[i];
    }
}

TEST_F(Frames, MostPhotographsSetTheSize) {
    for (int i = 0; i < 4; ++i) record(i, pose(float(i), 0, 0));
    // One photograph of 320 by 240 stands against two of 640 by 480. The odd one loses its path,
    // since the intrinsics would not fit it, but its frame stays.
    image("frame_00000.jpg", 320, 240);
    image("frame_00001.jpg");
    image("frame_00002.jpg");
    ASSERT_TRUE(writeFile(path("frame_00003.jpg"), "no picture"));
    const auto all = LoadAll(folder.path()), seen = LoadAll(folder.path(), "", "", true);
    ASSERT_EQ(all.size(), 4u);
    EXPECT_EQ(all[0].camera.imageWidth, 640u);
    EXPECT_TRUE(all[0].imagePath.empty() && all[3].imagePath.empty());
    EXPECT_EQ(all.leftOut, 0u);
    ASSERT_EQ(seen.size(), 2u);
    EXPECT_EQ(seen[0].imagePath, path("frame_00001.jpg"));
    // Frames 0 and 3 count as left out only when photographs are asked for; above, the same folder
    // leaves out none.
    EXPECT_EQ(seen.leftOut, 2u);
}

TEST_F(Frames, TellsWhyNothingLoads) {
    auto reason = [](auto&& load) -> std::string {
        try { load(); } catch (const std::exception& error) { return error.what(); }
        return "";
    };
    EXPECT_EQ(reason([&] { LoadAll(folder.path()); }), "The scan has no photographs");
    EXPECT_EQ(reason([&] { LoadFramesAndImages(folder.path()); }), "Could not load an image for frames");
    image("frame_00000.jpg");
    record(0, pose(0, 0, 0));
    fs::create_directory(path("zol"));
    // In turn: the file ends after its counts, has too many cameras, has a negative count, and
    // ends after 5 of the 15 numbers of its camera.
    for (auto [text, message] : {std::pair{"# Bundle\n1 2", "Unexpected EOF in bundle file"},
                                 {"# Bundle\n10001 0\n", "Spurious amount of cameras or features"},
                                 {"# Bundle\n-1 0\n", "Spurious amount of cameras or features"},
                                 {"# Bundle\n1 0\n1 2 3 4 5", "Unexpected EOF in bundle file"}}) {
        ASSERT_TRUE(writeFile(path("zol/synth_0.out"), text));
        EXPECT_EQ(reason([&] { bundle::load_cameras(path("zol/synth_0.out")); }), message);
        // The last argument asks for the poses of the bundle. When that file is damaged, loading
        // goes on without it and only sets a flag.
        const LoadedFrames frames = LoadAll(folder.path(), "", "", false, true);   // the recorded poses remain
        EXPECT_EQ(frames.size(), 1u);
        EXPECT_TRUE(frames.posesDamaged);
        EXPECT_FALSE(LoadAll(folder.path()).posesDamaged);  // not opened unless asked for
    }
}

TEST_F(Frames, GpsNeedsAllThreeNumbers) {
    Camera2 camera;
    // The recorded flag says the opposite of the numbers in both cases, and the numbers decide.
    record(0, pose(0, 0, 0), {{"hasGPS", false}, {"longitude", 1}, {"latitude", 2}, {"altitude", 3}});
    ReadFrameJson(camera, path("frame_00000.json"));
    EXPECT_TRUE(camera.hasGPS);
    // The altitude is missing now. The same camera is read into again, so the altitude of the
    // first record must not make this one complete.
    record(0, pose(0, 0, 0), {{"hasGPS", true}, {"longitude", 4}, {"latitude", 5}});
    ReadFrameJson(camera, path("frame_00000.json"));
    EXPECT_FALSE(camera.hasGPS);
    EXPECT_EQ(camera.latitude, 5);
}

TEST_F(Frames, ResizedCopiesScaleTheIntrinsics) {
    record(0, pose(0, 0, 0));
    image("frame_00000.jpg");
    fs::create_directory(path("small"));
    EXPECT_THROW(LoadAllResized(folder.path(), path("small")), std::runtime_error);
    image("small/frame_00000.jpg", 320, 240);
    auto frames = LoadAllResized(folder.path(), path("small"));
    // Half the width and height halve focal lengths and centre: 500 becomes 250, 320 becomes 160
    // and 240 becomes 120. The last entry stays 1.
    EXPECT_EQ(frames[0].camera.intrinsicsVector(), (std::vector<float>{250, 0, 160, 0, 250, 120, 0, 0, 1}));
    // The new frame has no resized copy, and one missing copy is enough to refuse the whole
    // folder.
    record(1, pose(0, 0, 0));
    EXPECT_THROW(LoadAllResized(folder.path(), path("small")), std::runtime_error);
}

TEST_F(Frames, BundlePosesBelongToThePhotographs) {
    std::vector<Eigen::Matrix4f> truth, photographed;
    // The cameras lie on a curve that also swings in z, so that turn, place and size can be found
    // from their positions.
    for (int i = 0; i < 12; ++i) truth.push_back(pose(float(i) / 2, float(i * i) / 40, float(i % 3), float(i) / 5));
    // Every other frame has a photograph. One record tells a false place.
    Eigen::Matrix4f lost = truth[6];
    lost(0, 3) += 40;
    for (int i = 0; i < 12; ++i) {
        // Records hold the camera with other axes than the image pose, so the truth is flipped
        // before it is written and loads as `truth` again.
        record(i, flipCameraAxes(i == 6 ? lost : truth[size_t(i)]), {{"time", i}});
        // The bundle gets the true place of frame 6 even though its record is off by 40, so the
        // loader has to trust the other cameras over that record.
        if (i % 2 == 0) image("frame_000" + std::string(i < 10 ? "0" : "") + std::to_string(i) + ".jpg"), photographed.push_back(truth[size_t(i)]);
    }
    // Camera k belongs to the k-th photograph, which is frame 2k. The third was not placed, so
    // frame 4 needs its pose from elsewhere, as do the odd frames without a photograph.
    bundle(photographed, {true, true, false, true, true, true});
    const auto recorded = LoadAll(folder.path()), all = LoadAll(folder.path(), "", "", false, true), seen = LoadAll(folder.path(), "", "", true, true);
    ASSERT_EQ(all.size(), 12u);
    ASSERT_EQ(seen.size(), 6u);
    for (size_t i = 0; i < 12; ++i) {
        // The recorded pose stays as it was, even for frame 6; only the image pose is corrected.
        EXPECT_EQ(all[i].camera.poseVector(), recorded[i].camera.poseVector());
        if (i % 2 == 0) { EXPECT_TRUE(all[i].camera.imagePose.isApprox(seen[i / 2].camera.imagePose, 1e-5f)) << i; }
        EXPECT_LT((all[i].camera.imagePose - truth[i]).norm(), 0.01f) << i;
    }

    EXPECT_EQ(LoadWithPosesInUse(folder.path())[6].camera.imagePose, all[6].camera.imagePose);
    std::vector<FrameData> optimized = all;   // which go before them
    // Moves each camera up by 1, far more than the tolerance below, so poses from the bundle could
    // not pass for these.
    for (FrameData& frame : optimized) frame.camera.setImagePose(pose(0, 1, 0, 0) * frame.camera.imagePose);
    ASSERT_TRUE(SaveFramesWithPoses(optimized, path("optimized_poses")));
    // Frame 2 has no readable optimized pose left. It must neither vanish nor keep its old place,
    // but still follow the move of the others.
    ASSERT_TRUE(writeFile(path("optimized_poses/frame_00002.json"), "damaged"));
    const auto inUse = LoadWithPosesInUse(folder.path());
    for (size_t i = 0; i < 12; ++i) EXPECT_LT((inUse.at(i).camera.imagePose - optimized[i].camera.imagePose).norm(), 0.01f) << i;

    // Five cameras against six photographs: which belongs to which is unknown, so frame 6 falls
    // back to its record, false place included.
    photographed.pop_back();
    bundle(photographed, {true, true, true, true, true});   // of other photographs
    EXPECT_EQ(LoadAll(folder.path(), "", "", false, true)[6].camera.imagePose, recorded[6].camera.imagePose);
    // The count fits again, but just two cameras are placed, and both at the same spot, so no size
    // can be found from them.
    bundle(std::vector<Eigen::Matrix4f>(6, truth[0]), {true, false, false, true, false, false});   // too few for a size
    EXPECT_EQ(LoadAll(folder.path(), "", "", false, true)[6].camera.imagePose, recorded[6].camera.imagePose);
}

TEST_F(Frames, SavedPosesAppearTogetherOrNotAtAll) {
    // The time does not fit into 32 bits and belongs to no pose, so it shows whether saving keeps
    // other entries of a record whole.
    for (int i = 0; i < 3; ++i) record(i, pose(float(i), 1, 2, 0.5f), {{"gpsTime", 12345678901}});
    image("frame_00000.jpg");
    auto frames = LoadAll(folder.path());
    frames[1].camera.imagePose = pose(7, 8, 9);
    ASSERT_TRUE(SaveFramesWithPoses(frames, path("optimized_poses")));
    // The new folder holds records but no photographs, so the scan folder is passed along for
    // those.
    auto saved = LoadAll(path("optimized_poses"), "", folder.path());
    EXPECT_EQ(saved[0].camera.arkitPose, frames[0].camera.arkitPose);
    EXPECT_EQ(saved[1].camera.imagePose, frames[1].camera.imagePose);
    EXPECT_EQ(json::parse(*readFile(saved[2].jsonPath))["gpsTime"], 12345678901);

    std::string before = *readFile(frames[0].jsonPath);
    frames[0].camera.imagePose = pose(1, 1, 1);
    // The last frame fails after the first has a valid new pose. Writing frame by frame would
    // already have changed the first record.
    frames[2].camera.imagePose(0, 0) = NAN;
    EXPECT_FALSE(SaveFramesWithPoses(frames, folder.path()));
    frames[2].camera.imagePose(0, 0) = 1;
    // Now the record itself cannot be read, and as saving starts from the existing records, this
    // has to stop all of them too.
    ASSERT_TRUE(writeFile(frames[2].jsonPath, "{"));
    EXPECT_FALSE(SaveFramesWithPoses(frames, folder.path()));
    EXPECT_EQ(*readFile(frames[0].jsonPath), before);
    EXPECT_FALSE(SaveFramesWithPoses(frames, path("new")));
    // A failed save into a new place leaves no empty or half filled folder behind, which a loader
    // could take for finished poses.
    EXPECT_FALSE(fs::exists(path("new")));
}

TEST(AffineTransform, FindsWhatMovedThePoints) {
    Eigen::Matrix3Xd source = Eigen::Matrix3Xd::Random(3, 6);
    Eigen::Matrix4d moved = pose(1, 2, 3, 2).cast<double>();
    moved.topLeftCorner<3, 3>() *= 2.5;
    Eigen::Matrix3Xd target = (moved * source.colwise().homogeneous()).topRows<3>();
    // The pose was made in floats, so its axes are off by about 1e-7, and the tolerance has to
    // allow for that.
    EXPECT_TRUE(Find3DAffineTransform(source, target, true).isApprox(moved, 1e-5));

    // No rotation can mirror, so the best fit must not return determinant -1. Without scale the
    // determinant has to be 1.
    target.row(0) *= -1;  // a mirror image gives a rotation all the same
    Eigen::Matrix3d turn = Find3DAffineTransform(source, target, false).topLeftCorner(3, 3);
    EXPECT_NEAR(turn.determinant(), 1, 1e-9);
    // Points that all coincide tell neither turn nor size, and the answer is then the identity.
    // Unequal numbers of points throw.
    Eigen::Matrix3Xd same = Eigen::Matrix3Xd::Ones(3, 6);
    EXPECT_EQ(Find3DAffineTransform(same, target, true), Eigen::Matrix4d::Identity());
    EXPECT_ANY_THROW(Find3DAffineTransform(source, target.leftCols(5), true));
}

TEST(DepthOffset, FadesBetweenNearAndFar) {
    // The whole offset holds up to 0.6 and none from 2.0 on. At 1.3, halfway between them, half of
    // it is left: -0.0175.
    for (auto [depth, offset] : {std::pair{0.3f, -0.035f}, {0.6f, -0.035f}, {1.3f, -0.0175f}, {2.0f, 0.0f}, {9.0f, 0.0f}})
        EXPECT_NEAR(DepthOffsetCorrection(depth, -0.035f), offset, 1e-7);
}

TEST_F(Frames, SavedDepthIsReadWithoutOffsetAndUncertainty) {
    record(0, pose(1, 2, 3, 0.7f));
    image("frame_00000.jpg");
    Pixels16 stored(64, 48, 1, 1000);
    // Millimetres, set into the first seven pixels; the others stay 1000. Zero means no depth, and
    // 20 and 35 are no more than the offset, so nothing is left of them.
    std::copy_n(std::initializer_list<uint16_t>{0, 20, 35, 500, 1500, 2000, 9000}.begin(), 7, stored.data.begin());
    Pixels8 confidence(64, 48, 1, 1);
    confidence.data.back() = 0;
    ASSERT_TRUE(writePng(path("depth_00000.png"), stored) && writePng(path("conf_00000.png"), confidence));
    const FrameData frame = LoadAll(folder.path())[0];

    const DepthFrame read = readDepthFrame(frame, 1, true).value();
    // The fade is a smooth step. At 1.5 m the share is t = (2 - 1.5) / 1.4 = 0.357, and 3t² - 2t³
    // = 0.292 of 0.035 is 0.0102, which leaves 1.4898.
    const float metres[] = {0, 0, 0, 0.465f, 1.4898f, 2, 9, 0.9719f};
    for (size_t i = 0; i < std::size(metres); ++i) EXPECT_NEAR(read.depth.data[i], metres[i], 1e-4f) << i;
    // This pixel has confidence 0, below the 1 that was asked for. With 0 asked for and no
    // correction, its plain 1 m comes back below.
    EXPECT_EQ(read.depth.data.back(), 0);
    EXPECT_EQ(readDepth(frame, 1, true)->data[4], 1490);
    EXPECT_EQ(readDepthFrame(frame, 0, false)->depth.data.back(), 1);
    // The depth image is a tenth as wide and high as the photograph, so focal length and centre
    // shrink from 500, 320, 240 to 50, 32, 24.
    EXPECT_TRUE(read.intrinsics.isApprox((Eigen::Matrix3f() << 50, 0, 32, 0, 50, 24, 0, 0, 1).finished()));
    EXPECT_EQ(read.worldFromCamera, pose(1, 2, 3, 0.7f));
}
