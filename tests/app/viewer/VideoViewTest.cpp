#include "app/viewer/VideoView.h"
#include "core/base/OutputFile.h"
#include "tests/app/viewer/OpenedScan.h"

#include <QtTest>

namespace {
class VideoViewTest : public OpenedScan {
protected:
    void open(int count) {
        auto video = video::VideoWriter::create(scan->url / "tracks.mp4", 64, 48, 15);
        ASSERT_TRUE(video);
        for (int i = 0; i < count; ++i) ASSERT_TRUE(video->add(Pixels8(64, 48, 3, uint8_t(i * 12))));   // its grey tells its number
        ASSERT_TRUE(video->finish());
        viewer->performMeshAction("Keypoint Tracks");
        settle();
        player = qobject_cast<VideoView*>(Shell::get().top());
        ASSERT_TRUE(player);
    }
    int shown() const { return int(std::lround(qGray(player->picture().pixel(32, 24)) / 12.0)); }
    VideoView* player = nullptr;
};
}

TEST_F(VideoViewTest, PlaysAtOnceAndStepsBothWays) {
    open(20);
    waitFor([&] { return player->position() >= 4; });
    click("backward");
    EXPECT_FALSE(player->isPlaying());
    player->step(10 - player->position());
    click("backward");
    const int there = player->position();
    EXPECT_EQ(there, 9);
    EXPECT_EQ(shown(), there);
    click("forward");
    click("forward");
    EXPECT_EQ(player->position(), there + 2);
    EXPECT_EQ(shown(), there + 2);
    for (int i = 0; i < 25; ++i) player->step(-1);
    settle();
    EXPECT_EQ(shown(), 0);
    for (int i = 0; i < 25; ++i) player->step(1);
    settle();
    EXPECT_EQ(shown(), 19);
    QTest::mouseClick(window().quick(), Qt::LeftButton, {}, at("play"));   // from the beginning; it doesn't wait for anybody
    EXPECT_TRUE(player->isPlaying());
    EXPECT_LT(player->position(), 15);
    waitFor([&] { return !player->isPlaying(); });
    EXPECT_EQ(player->position(), 19);
    click("close");
    EXPECT_EQ(Shell::get().top(), viewer);
}

TEST_F(VideoViewTest, MissingAndDamagedOnesAreTold) {
    viewer->performMeshAction("Keypoint Tracks");
    settle();
    EXPECT_EQ(text("alert-message"), "No Video");
    click("alert-OK");
    ASSERT_TRUE(writeFile(scan->url / "tracks.mp4", "no video"));
    viewer->performMeshAction("Keypoint Tracks");
    settle();
    EXPECT_EQ(text("alert-message"), "The video \"tracks.mp4\" is damaged");
    EXPECT_EQ(Shell::get().top(), viewer);
}
