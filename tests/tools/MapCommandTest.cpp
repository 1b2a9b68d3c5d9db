#include "app/recording/SampleScan.h"
#include "core/base/OutputFile.h"
#include "platform/preferences/Folders.h"
#include "tools/Command.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

TEST(MapCommand, TellsWhereAScanWasMade) {
    TemporaryFolder folder;
    const std::string scan = folder.path() / "hall", page = folder.path() / "page.html";
    SampleScan sample = SampleScan::small("corridor");
    sample.frames = 60, sample.photographEvery = 60;
    ASSERT_TRUE(sample.write(scan));
    EXPECT_EQ(runCommandLine({"map", scan, "--out", page}), 1);   // had no receiver
    EXPECT_FALSE(std::filesystem::exists(page));

    sample.gps = true, sample.receiver.north = -50;
    ASSERT_TRUE(sample.write(scan));
    testing::internal::CaptureStdout();
    EXPECT_EQ(runCommandLine({"map", scan, "--out", page, "--json"}), 0);
    const auto told = nlohmann::json::parse(testing::internal::GetCapturedStdout());
    const ar::Location truth = sample.receiver.truth({0, 0, 0});
    EXPECT_NEAR(told["latitude"].get<double>(), truth.latitude, 4.7 / 111000);
    EXPECT_NEAR(told["longitude"].get<double>(), truth.longitude, 4.7 / 75000);
    EXPECT_NEAR(told["heading"].get<double>(), -50, 30);
    EXPECT_GT(std::filesystem::file_size(page), 1'700'000u);   // everything is in it
    const std::string text = readFile(page).value(), licences = readFile(resourcesFolder() / "mapbox-data/libraries.LICENSES.txt").value();
    const size_t at = text.find(licences);
    ASSERT_NE(at, std::string::npos);
    EXPECT_EQ(text.find("-->", text.rfind("<!--", at)), at + licences.size()) << "they are one comment";
}
