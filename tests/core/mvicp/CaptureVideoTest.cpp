/*
 * Makes short videos of single-coloured pictures and checks what the capture code does with them.
 * In the first test the amount of red identifies a picture, so reading one pixel of a converted
 * frame tells which video picture it received. The second test goes the other way and renders a
 * video of tracks, then looks for drawn marks at chosen points and times. Colours are compared
 * with a margin because JPEG and video lose a little.
 */
#include "core/mvicp/CaptureVideo.h"

#include "core/base/OutputFile.h"
#include "core/video/VideoFile.h"

#include <gtest/gtest.h>

using namespace mvicp;
namespace fs = std::filesystem;

namespace {
Pixels8 plain(uint8_t red, uint8_t green, uint8_t blue) {
    Pixels8 picture(160, 120, 3);
    for (size_t i = 0; i < picture.data.size(); i += 3) picture.data[i] = red, picture.data[i + 1] = green, picture.data[i + 2] = blue;
    return picture;
}
// Returns nothing because ASSERT can only leave a void function. A failure in here is recorded but
// does not stop the calling test.
void write(const fs::path& file, const std::vector<Pixels8>& pictures) {
    auto video = video::VideoWriter::create(file, 160, 120, 15);
    ASSERT_TRUE(video);
    for (const Pixels8& picture : pictures) ASSERT_TRUE(video->add(picture));
    ASSERT_TRUE(video->finish());
}
// A missing or unreadable picture gives -1, which lies outside the margin of the values compared
// here.
int redOf(const fs::path& file) {
    const auto picture = readImage(file);
    return picture ? picture->at(80, 60, 0) : -1;
}
}

TEST(CaptureVideo, PicturesTakeTheNumbersOfTheCalibrationsAndReplaceNone) {
    TemporaryFolder home;
    const fs::path scan = home.path() / "scan", work = home.path() / "work";
    fs::create_directories(scan / "images_resized");
    // The camera began in the dark, and kept one photograph itself.
    write(scan / "frames.mp4", {plain(0, 0, 0), plain(60, 0, 0), plain(120, 0, 0), plain(180, 0, 0), plain(240, 0, 0)});
    std::vector<std::string> calibrations;
    // The numbers have gaps, so pictures must be matched by the order of the frames and not by the
    // number itself. Five pictures for four frames leave one over, the dark first.
    for (const char* number : {"00002", "00005", "00007", "00009"}) {
        calibrations.push_back(scan / ("calib_" + std::string(number) + ".json"));
        ASSERT_TRUE(writeFile(calibrations.back(), "{}"));
        ASSERT_TRUE(writePng(scan / ("depth_" + std::string(number) + ".png"), Pixels16(80, 60)));
    }
    ASSERT_TRUE(writeJpeg(scan / "frame_00005.jpg", plain(250, 250, 250)));

    calibrations.erase(calibrations.begin());   // one got lost; the others keep their pictures
    const auto all = convert_video(scan, calibrations, work, {});
    ASSERT_TRUE(all) << all.reason();
    // The pictures 60, 120, 180 and 240 belong to 2, 5, 7 and 9. Frame 5 shows 250 because its own
    // photograph takes precedence over the 120. Frame 2 still gets its picture although its
    // calibration is not in the list, as its file remains in the folder.
    EXPECT_NEAR(redOf(*all / "frame_00002.jpg"), 60, 6);
    EXPECT_NEAR(redOf(*all / "frame_00005.jpg"), 250, 6);
    EXPECT_NEAR(redOf(*all / "frame_00007.jpg"), 180, 6);
    EXPECT_NEAR(redOf(*all / "frame_00009.jpg"), 240, 6);
    EXPECT_FALSE(fs::exists(work / "frame_00005.jpg"));
    EXPECT_TRUE(fs::exists(*all / "depth_00009.png") && fs::exists(*all / "calib_00009.json"));
    const auto small = readImage(*all / "images_resized" / "frame_00005.jpg");
    ASSERT_TRUE(small);
    EXPECT_EQ(small->width, 80);
    EXPECT_NEAR(small->at(40, 30, 0), 250, 6);
    // The scan folder is read but gets no extracted frames.
    EXPECT_FALSE(fs::exists(scan / "frame_00002.jpg"));

    // With one picture for each frame the dark one is a frame's.
    write(scan / "frames.mp4", {plain(0, 0, 0), plain(60, 0, 0), plain(120, 0, 0), plain(180, 0, 0)});
    const auto dark = convert_video(scan, calibrations, home.path() / "dark", {});
    ASSERT_TRUE(dark) << dark.reason();
    // Four pictures now match four frames one to one, so the last has 180 and nothing is dropped
    // at the start.
    EXPECT_NEAR(redOf(*dark / "frame_00009.jpg"), 180, 6);
    write(scan / "frames.mp4", {plain(60, 0, 0), plain(120, 0, 0), plain(180, 0, 0)});
    // Each conversion has a work folder of its own, so output from an earlier one cannot hide a
    // refusal.
    EXPECT_EQ(convert_video(scan, calibrations, home.path() / "short", {}).reason(), "The video \"frames.mp4\" has 3 pictures for 4 frames");

    ASSERT_TRUE(writeFile(scan / "frames.mp4", "no video"));
    EXPECT_EQ(convert_video(scan, calibrations, home.path() / "again", {}).reason(), "The video \"frames.mp4\" is damaged");
}

TEST(CaptureVideo, TracksGrowAndEnd) {
    TemporaryFolder home;
    std::vector<FrameData> frames(5);
    Tracks tracks;
    for (size_t i = 0; i < frames.size(); ++i) {
        frames[i].sparePath = home.path() / ("frame_" + std::to_string(i) + ".jpg");
        ASSERT_TRUE(writeJpeg(frames[i].sparePath, plain(200, 100, 20)));
        // The points lie 30 apart at height 90: x is 20, 50, 80, 110 and 140.
        tracks.image_keypoints.push_back({{20 + 30 * float(i), 90}});
    }
    // One track joins point 0 of frames 1, 2 and 3, leaving out the points of frames 0 and 4.
    tracks.tracks = {{{1, 0}, {2, 0}, {3, 0}}};
    const fs::path file = home.path() / "tracks.mp4";
    ASSERT_TRUE(render_tracks_video(frames, tracks, file, 15, {}));
    auto video = video::VideoReader::open(file);
    ASSERT_TRUE(video);
    ASSERT_EQ(video->count(), 5);
    for (int i = 0; i < 5; ++i) {
        const auto picture = video->picture(i);
        ASSERT_TRUE(picture);
        // This pixel is far from the track and shows the bare background; exchanged red and blue
        // would give 20 and 200.
        EXPECT_NEAR(picture->at(150, 20, 0), 200, 12);   // red stays red
        EXPECT_NEAR(picture->at(150, 20, 2), 20, 12);
        // The three channels' differences are added, and 60 is well above what compression
        // changes.
        auto drawn = [&](int x) { return std::abs(picture->at(x, 90, 0) - 200) + std::abs(picture->at(x, 90, 1) - 100) + std::abs(picture->at(x, 90, 2) - 20) > 60; };
        // The trail stays while its track lasts: x = 50 is marked in frames 1 to 3, and 65,
        // halfway to 80, from frame 2. In frame 4 it is gone.
        EXPECT_EQ(drawn(50), i >= 1 && i <= 3) << i;   // where the track began
        EXPECT_EQ(drawn(65), i >= 2 && i <= 3) << i;   // the way to its second place
        EXPECT_EQ(drawn(110), i == 3) << i;
        EXPECT_FALSE(drawn(140));
    }
    // Without frames there is nothing to render, and the video already at that path must survive
    // the refusal.
    EXPECT_FALSE(render_tracks_video({}, {}, file, 15, {}));
    EXPECT_TRUE(fs::exists(file));
}
