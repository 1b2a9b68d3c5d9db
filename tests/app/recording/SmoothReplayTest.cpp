#include "app/recording/SampleScan.h"
#include "core/base/OutputFile.h"
#include "platform/ar/CameraPicture.h"

#include <cstdlib>
#include <gtest/gtest.h>

// The pictures between two photographs look like the place from there, and all that was recorded comes as it was.
TEST(SmoothReplay, FillsTheTimeBetweenPhotographs) {
    TemporaryFolder folder;
    SampleScan sample = SampleScan::small("room");
    sample.frames = 450, sample.photographEvery = 3, sample.sensor.width = 320, sample.sensor.height = 240;
    ASSERT_TRUE(sample.write(folder.path() / "scan"));
    auto plain = ar::replayedSource(folder.path() / "scan"), smooth = ar::replayedSource(folder.path() / "scan", true);
    ASSERT_TRUE(plain && smooth);
    const auto scene = ar::SimulatedScene::named("room", sample.light);
    const ar::SimulatedSensor sensor(scene, sample.sensor);
    double last = -1, worst = 0;
    int between = 0;
    for (int frames = 0; frames < 60; ++frames) {
        auto moment = (*smooth)->next();
        ASSERT_TRUE(moment);
        if (frames) {
            EXPECT_NEAR(moment->time - last, 1 / 30., 0.018);
        }
        last = moment->time;
        if (moment->recorded) {
            auto recorded = (*plain)->next();
            EXPECT_EQ(moment->time, recorded->time);
            EXPECT_EQ(moment->placeFromCamera, recorded->placeFromCamera);
            EXPECT_TRUE(moment->content->hasDepth());
            continue;
        }
        EXPECT_FALSE(moment->content->hasColour() || moment->content->hasDepth());   // nothing to save
        if (++between % 7) continue;
        ar::Frame frame;
        frame.worldFromCamera = moment->placeFromCamera, frame.intrinsics = moment->intrinsics;
        frame.imageWidth = moment->imageWidth, frame.imageHeight = moment->imageHeight, frame.content = moment->content;
        auto drawn = view3d::Renderer::shared().draw(ar::cameraPicture(frame, 320, 240));
        ASSERT_TRUE(drawn) << drawn.reason();
        const Pixels8 live = drawn->rgb(), truth = sensor.colour(moment->placeFromCamera);
        if (const char* pictures = std::getenv("PICTURES")) {
            (void)writePng(std::string(pictures) + "/replay" + std::to_string(frames) + "live.png", live);
            (void)writePng(std::string(pictures) + "/replay" + std::to_string(frames) + "true.png", truth);
        }
        const Pixels8 a = resized(live, 80, 60), b = resized(truth, 80, 60);
        double sum = 0;
        for (size_t i = 0; i < a.data.size(); ++i) sum += std::abs(int(a.data[i]) - int(b.data[i]));
        worst = std::max(worst, sum / double(a.data.size()));
    }
    EXPECT_GT(between, 30);
    EXPECT_LT(worst, 6);
}
