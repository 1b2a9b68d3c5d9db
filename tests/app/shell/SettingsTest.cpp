#include "tests/app/Screens.h"

#include "app/refine/ScanProcess.h"
#include "app/shell/SettingsViewController.h"
#include "app/storage/AppSettings.h"
#include "app/storage/UnitsUtils.h"

using SettingsTest = Screens;

TEST_F(SettingsTest, UnitsChangeEveryLengthAtOnceAndLast) {
    Shell::get().present(new SettingsViewController);
    settle();
    EXPECT_EQ(UnitsUtils::formatLength(1), "1.0 m");
    click("segment-Standard");
    EXPECT_EQ(UnitsUtils::formatLength(1), "3 ft");
    click("close");
    Shell::get().present(new SettingsViewController);
    settle();
    click("segment-Metric");
    EXPECT_TRUE(AppSettings::isMetric.get());
}

TEST_F(SettingsTest, PasscodeOffersTheConsole) {
    Shell::get().present(new SettingsViewController);
    Shell::get().push(new SettingsAdvancedViewController);
    settle();
    window().click("input-Console Passcode");
    type("916");
    EXPECT_FALSE(has("alert"));
    type("4");
    EXPECT_EQ(text("alert-title"), "Enable Debug Console");
    click("alert-Show Console");
    EXPECT_TRUE(has("console"));
    type("5");
    press(Qt::Key_Backspace);
    click("alert-Hide Console");
    EXPECT_FALSE(has("console"));
}

TEST_F(SettingsTest, OnlySoundAddressesAreKept) {
    SettingsAdvancedViewController screen;
    FormRow* row = screen.form()->row("Map Pictures");
    const std::string sound = "https://tiles.example/{z}/{x}/{y}.png";
    row->setValue(QString::fromStdString(sound));
    for (const char* typed : {"https://tiles.example/{z}/{x}.png", "http://tiles.example/{z}/{x}/{y}.png", "tiles"}) {
        row->setValue(typed);
        EXPECT_EQ(AppSettings::mapTileAddress.get(), sound) << typed;
    }
    row->setValue("http://localhost:8080/{z}/{x}/{y}.png");
    EXPECT_NE(AppSettings::mapTileAddress.get(), sound);
    row->setValue("");
    EXPECT_TRUE(AppSettings::mapTileAddress.get().empty());
}

TEST_F(SettingsTest, TheConfidenceIsTheProgramsUntilItIsChosen) {
    const auto used = [] { return RefineScanProcess::withSettings().minConfidence; };
    SettingsAdvancedViewController screen;
    FormRow* row = screen.form()->row("Min Confidence");
    const int byItself = used();
    for (int level : {2, 0, 1}) {
        row->setValue(row->options.indexOf(QString::number(level)));
        EXPECT_EQ(used(), level);
        EXPECT_EQ(SettingsAdvancedViewController().form()->row("Min Confidence")->value, row->value);
    }
    row->setValue(row->options.indexOf("Auto"));
    EXPECT_EQ(used(), byItself);
    EXPECT_FALSE(AppSettings::minConfidenceForTSDFRecon.chosen());
}
