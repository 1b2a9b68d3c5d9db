#include "app/capture/CaptureScreen.h"

#include "app/recording/SampleScan.h"
#include "app/shell/DebugConsole.h"
#include "app/shell/Form.h"
#include "app/storage/AppSettings.h"
#include "app/viewer/MeshViewController.h"
#include "app/viewer/ProcessScanActionSheet.h"
#include "core/geometry/SimpleObjMesh.h"
#include "platform/ar/OrientationDetector.h"
#include "platform/preferences/Folders.h"
#include "tests/app/ScanFolders.h"
#include "tests/app/Screens.h"
#include "tests/support/TrueDistance.h"

#include <QtTest>

namespace fs = std::filesystem;

namespace {
class CaptureScreenTest : public Screens {
protected:
    QPointer<CaptureScreen> screen;

    void SetUp() override {
        Screens::SetUp();
        clearDocuments();
        for (const char* seen : {"hasOpenedAppKey", "hasSeenHighResBetaWarning"}) Preferences::standard().set(seen, true);
    }
    void TearDown() override {
        Shell::get().reset();
        Shell::get().replace(new FormScreen("Nothing"));   // the capture goes, wherever it lay
        Screens::TearDown();
    }
    void open(const capture::Sensor& sensor) {
        screen = new CaptureScreen(sensor);
        screen->live().setKeepsPace(false);
        Shell::get().push(screen);
        settle();
    }
    void frames(int count) {
        auto& session = screen->controller().session;
        const double until = session->currentFrame()->time + count / 30.0;
        waitFor([&] { return session->currentFrame()->time >= until; });
    }
    /// Records so many frames by the button, with a step to the side, and returns the viewer that opens.
    MeshViewController* record(int count) {
        waitFor([&] { return screen->recordEnabled() && !screen->recordBusy(); });
        click("record");
        EXPECT_TRUE(screen->recording());
        EXPECT_FALSE(has("scans"));
        frames(count);
        QTest::keyPress(window().quick(), Qt::Key_D);
        frames(20);
        QTest::keyRelease(window().quick(), Qt::Key_D);
        waitFor([&] { return screen->recordEnabled(); });   // after its first second
        press(Qt::Key_Space);
        waitFor([&] { return dynamic_cast<ProcessScanActionSheet*>(Shell::get().top()); });
        EXPECT_EQ(Shell::get().layers().size(), 3);
        Shell::get().back();
        settle();
        return dynamic_cast<MeshViewController*>(Shell::get().top());
    }
    /// The median distance of a scan's surface to the true one, by the place that its world map tells.
    static float error(const Scan& scan, const std::string& scene) {
        SimpleObjMesh mesh;
        const auto map = ar::readWorldMap(scan.url / "world_map.arkit");
        if (!map || !scan.scanInfo || !simple_obj_load((scan.url / "export.obj").c_str(), mesh)) return INFINITY;
        return medianDistance(mesh.positions, map->placeFromWorld * scan.scanInfo->transformToWorldMap.inverse(), *ar::SimulatedScene::named(scene));
    }
};
}

TEST_F(CaptureScreenTest, ATableIsScannedAndLaterExtended) {
    open({.scene = "table"});
    click("mode-HIGH RES");
    MeshViewController* viewer = record(90);
    ASSERT_TRUE(viewer);
    const auto first = viewer->currentScan();
    EXPECT_LT(error(*first, "table"), 0.005f);
    const int64_t images = first->scanInfo->numImages;

    // The list is one step back, and the capture below it.
    press(Qt::Key_Escape);
    EXPECT_TRUE(has("summary"));
    click("close");
    EXPECT_EQ(Shell::get().top(), screen);
    click("scans");
    click("scan-" + QString::fromStdString(first->shownName()));
    viewer = dynamic_cast<MeshViewController*>(Shell::get().top());
    ASSERT_TRUE(viewer);
    screen->useSensor({.scene = "room"});
    viewer->performMeshAction("Extend Scan");
    EXPECT_EQ(Shell::get().top(), screen);
    waitFor([&] { return !screen->controller().renderer.mergeMesh()->isHidden; });   // the place is recognised
    EXPECT_EQ(screen->sensorName(), "Table");
    EXPECT_TRUE(has("cancelExtend"));
    viewer = record(60);
    ASSERT_TRUE(viewer);
    EXPECT_GT(viewer->currentScan()->scanInfo->numImages, images);
    EXPECT_LT(error(*viewer->currentScan(), "table"), 0.005f);
    EXPECT_FALSE(screen->extending());
}

TEST_F(CaptureScreenTest, HintsStayUntilTheyHaveHelped) {
    Preferences::standard().remove("hasOpenedAppKey");
    open({.scene = "table"});
    EXPECT_TRUE(has("coaching-walk"));
    drag(at("live", 0.5, 0.3), at("live", 0.6, 0.3));
    EXPECT_FALSE(has("coaching-look around"));
    press(Qt::Key_W);
    EXPECT_FALSE(has("coaching-walk"));
    EXPECT_TRUE(has("coaching-down and up"));
    EXPECT_FALSE(Preferences::standard().value("hasOpenedAppKey"));
    click("record");
    EXPECT_FALSE(has("coaching"));
    EXPECT_TRUE(Preferences::standard().value("hasOpenedAppKey"));
}

TEST_F(CaptureScreenTest, ARecordingWaitsForTheSensorAndForWhoPausesIt) {
    Shell::get().push(screen = new CaptureScreen({.scene = "table"}));
    screen->live().setKeepsPace(false);
    screen->scanModeSelected(int(ScanMode::HighRes));
    screen->recordTapped();   // in the first moment
    EXPECT_TRUE(screen->recordWaits());
    EXPECT_FALSE(screen->recording());
    waitFor([&] { return screen->recording(); });
    EXPECT_FALSE(screen->recordWaits());
    frames(60);
    click("pause");
    EXPECT_EQ(text("status"), "Paused");
    const int64_t kept = screen->controller().frameSaver.currentFrameIndex;
    EXPECT_GT(kept, 0);
    frames(60);
    EXPECT_EQ(screen->controller().frameSaver.currentFrameIndex, kept);
    click("pause");
    EXPECT_FALSE(has("status"));
    frames(60);
    EXPECT_GT(screen->controller().frameSaver.currentFrameIndex, kept);
}

TEST_F(CaptureScreenTest, AReplayThatHasEndedBeginsAgainForExtending) {
    const auto sample = documentsFolder() / "sample";
    ASSERT_TRUE(SampleScan::small().write(sample));
    ASSERT_TRUE(ar::writeWorldMap(sample / "world_map.arkit", {.place = ar::placeOfScan(sample)}));
    screen = new CaptureScreen({.scene = {}, .replay = sample});
    screen->live().setKeepsPace(false);
    Shell::get().push(screen);
    waitFor([&] { return screen->live().hasEnded(); });
    ASSERT_TRUE(screen->controller().setMergeWithScan(Scan::init(sample)));
    screen->appear();
    waitFor([&] { return !screen->live().hasEnded(); });   // it can look for its place
}

TEST_F(CaptureScreenTest, SettingsCountAtOnceAndWarnOnce) {
    for (bool phone : {false, true}) {
        AppUI::setPhone(phone);
        AppSettings::hasSeenDepthMaskModeWarning.set(false);
        AppSettings::hasSeenVoxelSizeWarning.set(false);
        Preferences::standard().remove("hasSeenHighResBetaWarning");
        resize(phone ? QSize(390, 844) : QSize(1180, 820));
        open({.scene = "table"});
        click("mode-HIGH RES");
        EXPECT_EQ(text("message-title"), "High Res Mode");
        press(Qt::Key_Return);
        EXPECT_FALSE(has("message-title"));

        if (phone) {
            click("tab-MASKING");
            EXPECT_EQ(window().quick()->activeFocusItem()->objectName(), "live");   // which steers and records by the keys
        }
        click("segment-Object");
        EXPECT_EQ(text("message-title"), "Object Masking");
        press(Qt::Key_Escape);
        EXPECT_EQ(screen->controller().engines.depthMaskMode(), DepthMaskModeSaliency);
        click("segment-None");
        click("segment-Object");
        EXPECT_FALSE(has("message-title"));

        screen->setWindowShown(false);   // the session rests: frames would turn the device back, and fill the clock's seconds
        OrientationDetector::shared().handleDeviceMotion({-1, 0, 0});
        OrientationDetector::shared().handleDeviceMotion({0, -1, 0});   // held upright, while the picture lies
        waitFor([&] { return screen->turn() == (phone ? -90 : 0); });
        {
            ManualClock clock;
            screen->maxDepthSliderChanged(2.6);
            screen->voxelSizeSliderChanged(0.006);   // moved last, so it speaks
            clock.advance(1);
            EXPECT_FALSE(Shell::get().dialog());
            clock.advance(0.2);
            ASSERT_TRUE(Shell::get().dialog());
            EXPECT_TRUE(Shell::get().dialog()->message.contains("reduce max depth"));
            Shell::get().choose(0);
            screen->maxDepthSliderChanged(3);
            clock.advance(2);
            EXPECT_FALSE(Shell::get().dialog());
            EXPECT_FLOAT_EQ(AppSettings::maxDepthRange.get(), 3);
            if (phone) {   // the open control closes when it is left alone
                EXPECT_EQ(screen->openTab(), 2);
                clock.advance(1.1);
                EXPECT_EQ(screen->openTab(), -1);
            }
        }
        Shell::get().reset();
        Shell::get().replace(new FormScreen("Nothing"));
        settle();
    }
    AppUI::setPhone(false);
    for (const AnySetting* setting : AppSettings::all()) Preferences::standard().remove(setting->key);
}

TEST_F(CaptureScreenTest, TheNextStartShowsTheWholePictureToo) {
    open({.scene = "table"});
    click("fullscreen");
    Shell::get().replace(new FormScreen("Nothing"));
    settle();
    open({.scene = "table"});
    EXPECT_FALSE(screen->fills());
    Preferences::standard().remove(AppSettings::viewStretchMode.key);
}

TEST_F(CaptureScreenTest, ClosingTheWindowSavesTheRecordingFirst) {
    open({.scene = "table"});
    click("record");
    frames(60);
    EXPECT_FALSE(Shell::get().mayQuit());
    EXPECT_EQ(text("hud-title"), "Saving");
    waitFor([&] { return !window().quick()->isVisible(); });   // it closes by itself
    window().quick()->show();
    const auto scans = Scan::loadAllScans();
    ASSERT_EQ(scans.size(), 1u);
    EXPECT_TRUE(fs::exists(scans[0]->url / "export.obj"));
    EXPECT_EQ(Shell::get().layers().size(), 1);
}

TEST_F(CaptureScreenTest, DebugOptionsChangeWhatRuns) {
    open({.scene = "table"});
    DebugConsole::get().setVisible(true);
    settle();
    click("console-options");
    EXPECT_TRUE(has("option-Fill"));
    drag(at("slider-Next volume's width", 0.5), at("slider-Next volume's width", 1));
    EXPECT_EQ(screen->controller().engines.volumeWidth, 768);
    click("segment-Grid");
    EXPECT_TRUE(screen->grid());
    click("segment-Wireframe");
    DebugConsole::get().setVisible(false);
}

TEST_F(CaptureScreenTest, ASensorThatCantOpenLeavesTheRoom) {
    Shell::get().push(screen = new CaptureScreen({.scene = {}, .replay = "/nowhere"}));
    press(Qt::Key_Space);   // in the first moment there is nothing to record
    EXPECT_FALSE(screen->recording());
    ASSERT_TRUE(Shell::get().dialog());
    EXPECT_EQ(screen->sensorName(), "Room");
}

TEST_F(CaptureScreenTest, CoveredHintsLetTheWindowRest) {
    saveSmallScan("a");   // an empty library would make its sample, and show how far that is
    Preferences::standard().remove("hasOpenedAppKey");
    open({.scene = "table"});
    ASSERT_TRUE(has("coaching"));
    click("scans");
    animate();
    QSignalSpy drawn(window().quick(), &QQuickWindow::afterAnimating);
    bool rests = false;
    for (int i = 0; i < 20 && !rests; ++i) rests = !drawn.wait(500);
    EXPECT_TRUE(rests);
}

TEST_F(CaptureScreenTest, TheSessionRestsBelowTheLibrary) {
    open({.scene = "table"});
    click("scans");
    QTest::qWait(100);
    const double time = screen->controller().session->currentFrame()->time;
    QTest::qWait(300);
    EXPECT_EQ(screen->controller().session->currentFrame()->time, time);
    click("close");
    frames(3);
}
