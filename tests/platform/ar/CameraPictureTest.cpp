#include "platform/ar/CameraPicture.h"

#include "platform/ar/simulated/SceneryPainter.h"
#include "platform/ar/simulated/SimulatedSensor.h"

#include <cstdlib>
#include <gtest/gtest.h>

namespace {
/// A frame whose scenery is ready.
struct Content final : ar::FrameContent {
    ar::SceneryPtr painted;
    bool hasColour() const override { return true; }
    Pixels8 colour(int) const override { return {}; }
    std::optional<ar::Depth> depth(const ar::DepthReading&) const override { return {}; }
    std::shared_ptr<const ar::Scenery> scenery() const override { return painted; }
};
}

// Whoever aims by the live picture gets the photograph that it promised.
TEST(CameraPicture, ShowsWhatThePhotographShows) {
    for (const std::string& name : ar::SimulatedScene::names()) {
        const auto scene = ar::SimulatedScene::named(name, ar::SimulatedScene::Light::Plain);
        const ar::SimulatedSensor sensor(scene, {.width = 640, .height = 480});
        auto content = std::make_shared<Content>();
        content->painted = ar::paintedScenery(*scene);
        for (double second : {0., 11., 23., 41.}) {
            ar::Frame frame;
            frame.worldFromCamera = scene->handheldPose(second);
            frame.intrinsics = sensor.intrinsics(), frame.imageWidth = 640, frame.imageHeight = 480;
            frame.content = content;
            auto drawn = view3d::Renderer::shared().draw(ar::cameraPicture(frame, 640, 480));
            ASSERT_TRUE(drawn) << drawn.reason();
            const Pixels8 live = drawn->rgb(), photograph = sensor.colour(frame.worldFromCamera);
            if (const char* folder = std::getenv("PICTURES")) {
                const std::string file = std::string(folder) + "/" + name + std::to_string(int(second));
                (void)writePng(file + "live.png", live), (void)writePng(file + "true.png", photograph);
            }
            // Patterns are filtered differently, so compare what a blurred eye sees.
            const Pixels8 a = resized(live, 160, 120), b = resized(photograph, 160, 120);
            size_t far = 0;
            double sum = 0;
            for (size_t i = 0; i < a.data.size(); ++i) {
                const int difference = std::abs(int(a.data[i]) - int(b.data[i]));
                sum += difference, far += difference > 24;
            }
            EXPECT_LT(sum / double(a.data.size()), 4) << name << " " << second;
            EXPECT_LT(double(far) / double(a.data.size()), 0.025) << name << " " << second;
        }
    }
}
