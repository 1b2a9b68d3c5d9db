/*
 * Drives a live session from simulated scenes and from a saved scan, with no camera. The fixture
 * puts a controller over a session without a source and the live session over that controller; a
 * test then picks a sensor, taps record and runs the main queue until a condition holds. Frames,
 * answers and the saved scan are awaited through that queue, so the order of waits and checks
 * matters.
 */
#include "app/recording/LiveSession.h"

#include "app/recording/SampleScan.h"
#include "app/storage/AppSettings.h"
#include "core/base/OutputFile.h"
#include "platform/preferences/Folders.h"

#include <gtest/gtest.h>

using namespace capture;

namespace {
struct Quiet final : CaptureView {
    // Null until a recording has been saved, so the tests can wait on it.
    std::shared_ptr<Scan> saved;
    void showAlert(const std::string&, const std::string&, const std::vector<AlertAction>&) override {}
    void scanSaved(const std::shared_ptr<Scan>& scan) override { saved = scan; }
};

class Live : public testing::Test {
protected:
    TemporaryFolder documents;
    Quiet view;
    std::unique_ptr<CaptureController> controller;
    std::unique_ptr<LiveSession> live;

    void SetUp() override {
        setDocumentsFolder(documents.path());
        AppSettings::autoFastTextureModels.set(false);
        controller = std::make_unique<CaptureController>(std::make_unique<ar::Session>(ar::noSource()), view);
        live = std::make_unique<LiveSession>(*controller);
        live->setKeepsPace(false);
    }
    void TearDown() override {
        // The live session was built on a reference to the controller, so it has to go first.
        live.reset(), controller.reset();
        setDocumentsFolder({});
    }
    // Turns the callback's answer into a plain return value. Empty means no answer yet and false
    // means refused. The callback writes to a local by reference, so the wait must come before the
    // return.
    bool use(const Sensor& sensor) {
        std::optional<bool> opened;
        live->use(sensor, [&](const Result<void>& result) { opened = bool(result); });
        MainQueue::shared().runUntil([&] { return opened.has_value(); });
        return *opened;
    }
    // Zero before the first frame, so runTo can be called before one has arrived.
    double time() const { return controller->session->currentFrame() ? controller->session->currentFrame()->time : 0; }
    // Stops at the first frame at or past the given time, which may lie a little beyond it.
    void runTo(double seconds) { MainQueue::shared().runUntil([&] { return time() >= seconds; }); }
};
}

TEST_F(Live, PausesUnderOtherScreensAndGoesOnThere) {
    ASSERT_TRUE(use({.scene = "table"}));
    runTo(0.5);
    controller->recordTapped();
    ASSERT_TRUE(controller->isRecording());
    // The refusal must leave the running sensor alone: the map read at the end still names the
    // table.
    EXPECT_FALSE(use({.scene = "room"}));   // not now
    runTo(3);   // by then the world map has what makes the place known
    live->setShown(false);
    const double paused = time();
    bool later = false;
    // Keeps the queue running for a while with the session hidden, so that a frame that still came
    // through would change the time checked next.
    MainQueue::shared().after(0.2, [&] { later = true; });
    MainQueue::shared().runUntil([&] { return later; });
    EXPECT_EQ(time(), paused);
    live->setShown(true);
    runTo(paused + 2.5);   // until the place is mapped
    EXPECT_TRUE(controller->isRecording());
    // The second tap ends the recording, and it has to wait until the button accepts it.
    MainQueue::shared().runUntil([&] { return controller->controls().recordButtonEnabled; });
    controller->recordTapped();
    MainQueue::shared().runUntil([&] { return view.saved != nullptr; });
    const auto map = ar::readWorldMap(view.saved->url / "world_map.arkit");
    ASSERT_TRUE(map);
    EXPECT_EQ(Sensor::at(*map).value(), Sensor{.scene = "table"});
}

TEST_F(Live, AReplayEndsOnItsLastFrameAndIsSaved) {
    const auto folder = documents.path() / "first";
    ASSERT_TRUE(SampleScan::small().write(folder));
    EXPECT_FALSE(use({.replay = documents.path() / "nothing"}));
    ASSERT_TRUE(use({.replay = folder}));
    MainQueue::shared().runUntil([&] { return live->hasEnded(); });
    const auto last = controller->session->currentFrame();
    ASSERT_TRUE(last);
    live->recordTapped();   // begins again, records, and stops by itself
    MainQueue::shared().runUntil([&] { return view.saved != nullptr; });
    EXPECT_TRUE(live->hasEnded());
    // The recording has to span the whole replay, with one depth image for each in the source
    // scan.
    EXPECT_EQ(view.saved->numDepthImages(), Scan::init(folder)->numDepthImages());
    // A place made from a scan's folder leads back to a replay of that folder, with no scene.
    EXPECT_EQ(Sensor::at({.place = ar::placeOfScan(folder)}).value(), (Sensor{.scene = {}, .replay = folder}));
    EXPECT_FALSE(Sensor::at({.place = "scan gone"}));
}
