#include "app/storage/AppSettings.h"

#include "app/storage/UnitsUtils.h"
#include "core/base/OutputFile.h"
#include "platform/preferences/Folders.h"

#include <gtest/gtest.h>

#include <set>

namespace fs = std::filesystem;

namespace {
/// Takes every change of a test back.
struct AppSettingsTest : testing::Test {
    void TearDown() override {
        for (const AnySetting* setting : AppSettings::all()) Preferences::standard().remove(setting->key);
        AppUI::setPhone(false);
    }
};
}

TEST_F(AppSettingsTest, DefaultsFollowTheDevice) {
    EXPECT_EQ(AppSettings::highResModeVoxelSize.get(), 0.009f);
    EXPECT_EQ(AppSettings::maxRefineImages(), 6000);
    AppUI::setPhone(true);
    EXPECT_EQ(AppSettings::highResModeVoxelSize.get(), 0.011f);
    EXPECT_EQ(AppSettings::maxRefineImages(), 3000);
    std::set<std::string> keys;
    for (const AnySetting* setting : AppSettings::all()) keys.insert(setting->key);
    EXPECT_EQ(keys.size(), AppSettings::all().size());
}

TEST_F(AppSettingsTest, ValuesOutlastTheRun) {
    AppSettings::isMetric.set(false);
    AppSettings::customPresetVoxelSize.set(0.0123f);
    Date now = std::chrono::system_clock::now();
    AppSettings::surveyRemindLastDate.set(now);
    EXPECT_FALSE(AppSettings::isMetric.get());
    EXPECT_LT(std::chrono::abs(AppSettings::surveyRemindLastDate.get() - now), std::chrono::milliseconds(1));
    Preferences nextRun(settingsFolder() / "settings.json");
    EXPECT_EQ(nextRun.value("IS_METRIC"), Preferences::Value(false));
    EXPECT_EQ(float(std::get<double>(*nextRun.value("customPreset_voxelSize"))), 0.0123f);
}

TEST_F(AppSettingsTest, AValueOfAnotherTypeReadsAsTheDefault) {
    auto& store = Preferences::standard();
    store.set("MeasurementDisplayDecimal", std::string("2"));
    EXPECT_EQ(AppSettings::measurementDisplayDecimal.get(), 0);
    store.set("MeasurementDisplayDecimal", 1.5);
    EXPECT_EQ(AppSettings::measurementDisplayDecimal.get(), 0);
    store.set("MeasurementDisplayDecimal", 2.0);
    EXPECT_EQ(AppSettings::measurementDisplayDecimal.get(), 2);
    store.set("depthMaskMode", int64_t(-1));
    EXPECT_EQ(AppSettings::depthMaskMode.get(), 0u);
    store.set("maxDepthRange", int64_t(3));
    EXPECT_EQ(AppSettings::maxDepthRange.get(), 3);
}

TEST_F(AppSettingsTest, SurveyCountdownIsFixedByItsFirstUse) {
    AppSettings::surveyViewCountUntilShowDefault.set(5);
    EXPECT_EQ(AppSettings::surveyViewCountUntilShow.get(), 5);
    AppSettings::surveyViewCountUntilShowDefault.set(8);
    EXPECT_EQ(AppSettings::surveyViewCountUntilShow.get(), 5);
    AppSettings::resetSurveyViewCount();
    EXPECT_EQ(AppSettings::surveyViewCountUntilShow.get(), 8);
}

TEST(Preferences, RunningProgramsKeepEachOthersChanges) {
    TemporaryFolder folder;
    fs::path file = folder.path() / "new" / "settings.json";
    Preferences first(file), second(file);
    first.set("a", true);
    second.set("b", int64_t(7));
    first.overrideForThisRun("b", std::string("mine"));
    first.set("c", 0.5);
    Preferences third(file);
    EXPECT_EQ(third.value("a"), Preferences::Value(true));
    EXPECT_EQ(third.value("b"), Preferences::Value(int64_t(7)));
    EXPECT_EQ(third.value("c"), Preferences::Value(0.5));
    EXPECT_EQ(first.value("b"), Preferences::Value(std::string("mine")));

    ASSERT_TRUE(writeFile(file, "{\"a\": tr"));
    Preferences fourth(file);
    EXPECT_FALSE(fourth.value("a"));
    fourth.set("a", false);
    EXPECT_EQ(readFile(file.string() + ".damaged").value(), "{\"a\": tr");
    ASSERT_TRUE(writeFile(file, "[]"));
    fourth.set("a", true);
    EXPECT_EQ(readFile(file.string() + ".damaged").value(), "{\"a\": tr");
    EXPECT_EQ(readFile(file.string() + ".damaged2").value(), "[]");
}

TEST(Preferences, WhatCantBeReadJustNowIsLeftAlone) {
    TemporaryFolder folder;
    const fs::path file = folder.path() / "settings.json";
    Preferences running(file);
    running.set("a", int64_t(1));
    fs::remove(file);
    fs::create_symlink("settings.json", file);   // leads nowhere, like a disk that is away
    running.set("b", int64_t(2));
    EXPECT_EQ(running.value("a"), Preferences::Value(int64_t(1)));
    EXPECT_EQ(running.value("b"), Preferences::Value(int64_t(2)));
    EXPECT_TRUE(fs::is_symlink(file));
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);
}

TEST_F(AppSettingsTest, UnitsOfLengthVolumeCountAndTime) {
    struct Case { bool metric; int decimals; float metres; const char* text; };
    for (auto [metric, decimals, metres, text] : {Case{true, 0, 0.5f, "50 cm"}, {true, 0, 0.999f, "100 cm"}, {true, 0, 1, "1.0 m"},
             {true, 2, 2.345f, "2.35 m"}, {true, 5, 2.345f, "2.3 m"}, {false, 0, 0.5f, "20 in"}, {false, 0, 1, "3 ft"},
             {false, 1, 1, "3.3 ft"}, {false, 2, 1, "3.28 ft"}}) {
        AppSettings::isMetric.set(metric);
        AppSettings::measurementDisplayDecimal.set(decimals);
        EXPECT_EQ(UnitsUtils::formatLength(metres), text);
    }
    AppSettings::measurementDisplayDecimal.set(0);
    EXPECT_EQ(UnitsUtils::formatVolume(1), "35 ft³");
    AppSettings::isMetric.set(true);
    EXPECT_EQ(UnitsUtils::formatVolume(0.25f), "0.2 m³");
    for (auto [count, text] : {std::pair{999, "999"}, {1000, "1.0k"}, {9999, "10.0k"}, {10000, "10k"}, {999999, "1000k"}, {2500000, "2.5m"}})
        EXPECT_EQ(UnitsUtils::formatCount(count), text);
    for (auto [seconds, text] : {std::pair{1, "1 seconds"}, {60, "60 seconds"}, {61, "1 minute"}, {90, "2 minutes"}})
        EXPECT_EQ(UnitsUtils::formatDuration(seconds), text);
}
