/*
 * Tests the screen that looks for a barcode in a live or replayed picture and hands the code to a
 * callback. The callback here records the codes and answers with a text to show or, if trouble is
 * set, with a failure. The tests follow the screen from there: it closes by itself after a code,
 * tells of a failure in a dialog, and stays open when a replay ends without one.
 */
#include "app/viewer/BarcodeScreen.h"

#include "app/recording/SampleScan.h"
#include "app/shell/Form.h"
#include "app/storage/AppSettings.h"
#include "core/base/OutputFile.h"
#include "tests/app/viewer/OpenedScan.h"

#include <QtTest>

namespace {
/// The screen over a viewer, with a sensor of the test's own.
class Barcode : public OpenedScan {
protected:
    // A QPointer turns null once the screen is deleted, so it never dangles after the shell has
    // closed it.
    QPointer<BarcodeScreen> screen;
    std::vector<std::string> found;
    QString trouble;

    void open(const capture::Sensor& sensor) {
        // The callback holds this fixture, so the screen must be gone before the fixture is;
        // TearDown() sees to that.
        screen = new BarcodeScreen(sensor, [this](const std::string& code) -> Result<QString> {
            found.push_back(code);
            if (!trouble.isEmpty()) return Failure{trouble.toStdString()};
            return QString("In place of \"A7\"");
        });
        screen->live().setKeepsPace(false);
        Shell::get().present(screen, Layer::FullScreen);
    }
    void TearDown() override {
        AppSettings::showBarCodeScannerButton.set(false);
        Shell::get().reset();
        Shell::get().replace(new FormScreen("Nothing"));   // the live picture goes
        OpenedScan::TearDown();
    }
};
}

TEST_F(Barcode, ButtonComesWithItsSetting) {
    EXPECT_FALSE(has("action-Barcode"));
    AppSettings::showBarCodeScannerButton.set(true);
    // The viewer is told to look at its actions again, since here the setting was changed behind
    // its back.
    Q_EMIT viewer->changed();
    click("action-Barcode");
    EXPECT_TRUE(has("close"));
    press(Qt::Key_Escape);
    EXPECT_EQ(Shell::get().top(), viewer);
}

TEST_F(Barcode, IsFoundOnTheWalkToldAndHandedOnOnce) {
    open({.scene = "foot"});
    waitFor([&] { return !found.empty(); });
    EXPECT_EQ(text("message"), "Code Found");
    EXPECT_EQ(text("code"), "CARD 0042");
    EXPECT_EQ(text("detail"), "In place of \"A7\"");
    waitFor([&] { return Shell::get().top() == viewer; });
    // One entry, though the code may stay in view for many pictures: it is handed on once.
    EXPECT_EQ(found, std::vector<std::string>{"CARD 0042"});
}

TEST_F(Barcode, ThatCantBeKeptIsTold) {
    // Has to be set before the code is found, as the callback reads it at that moment.
    trouble = "The disk is full";
    open({.scene = "foot"});
    waitFor([&] { return Shell::get().dialog() != nullptr; });
    EXPECT_EQ(Shell::get().dialog()->message, "The code \"CARD 0042\" was read but can't be kept: The disk is full");
    EXPECT_EQ(Shell::get().top(), viewer);
}

TEST_F(Barcode, AReplayWithoutOneEndsAndCanBeginAgain) {
    TemporaryFolder folder;
    // A recorded scene with no code in it, so the replay runs out.
    ASSERT_TRUE(SampleScan::small("table").write(folder.path()));
    open({.scene = {}, .replay = folder.path()});
    waitFor([&] { return screen->ended(); });
    EXPECT_EQ(text("message"), "The replay has ended without a code");
    click("startOver");
    waitFor([&] { return !screen->ended(); });
    press(Qt::Key_Escape);
    EXPECT_EQ(Shell::get().top(), viewer);
    EXPECT_TRUE(found.empty());
}
