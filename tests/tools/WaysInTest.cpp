// The ways into work that has its own tests: the program runs as people run it.
#include "app/recording/SampleScan.h"
#include "core/base/OutputFile.h"
#include "tests/support/StandIn.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;
using nlohmann::json;

namespace {
SampleScan drifted() {
    SampleScan sample = SampleScan::small();
    sample.frames = 40, sample.photographEvery = 2;
    sample.sensor.width = 960, sample.sensor.height = 720;
    sample.drift = 0.03f, sample.driftAngle = 3;
    return sample;
}

SampleScan frontCamera() {
    SampleScan sample = SampleScan::frontCamera();
    sample.frames = 60;
    sample.sensor.width = 640, sample.sensor.height = 480, sample.sensor.depthWidth = 320, sample.sensor.depthHeight = 240;
    return sample;
}

SampleScan photographed(const std::string& scene, int frames = 24) {
    SampleScan sample = SampleScan::small(scene);
    sample.frames = frames, sample.photographEvery = 1;
    return sample;
}

bool near(const json& number, double expected, double within) { return std::abs(number.get<double>() - expected) <= within; }

/// The share of a picture that has colour. Backgrounds and controls are grey; the textured table fills a sixth.
double colorful(const Pixels8& picture) {
    size_t count = 0;
    for (size_t i = 0; i < picture.data.size(); i += 3) {
        const auto [least, most] = std::minmax({picture.data[i], picture.data[i + 1], picture.data[i + 2]});
        count += most - least > 40;
    }
    return 3 * double(count) / double(picture.data.size());
}

bool isTheRoom(const json& plan) {
    const auto atAWall = [](double place) { return near(std::abs(place), 2.05, 0.15); };
    const auto isCorner = [&](const json& corner) { return atAWall(corner.at(0)) && atAWall(corner.at(2)); };
    return plan.at("walls").size() == 4 && std::ranges::all_of(plan.at("corners"), isCorner);
}

struct WayIn {
    const char* name;
    SampleScan scan;
    std::vector<std::string> commands;   ///< run one after the other beside the scan, which is called "scan"
    bool (*holds)(const json& lastAnswer);
    double leastColorful = 0;            ///< of the picture that the answer names
};
void PrintTo(const WayIn& way, std::ostream* out) { *out << way.commands.back(); }

const WayIn waysIn[] = {
    {"Poses", drifted(), {"poses scan"}, [](const json& told) { return told.at("gapAfter") < told.at("gapBefore"); }},
    {"PosesByDepth", drifted(), {"poses scan --icp"}, [](const json& told) { return told.at("gapAfter") < told.at("gapBefore"); }},
    {"Sfm", drifted(), {"sfm scan"}, [](const json& told) { return told.at("used") == true; }},
    {"Mvicp", frontCamera(), {"mvicp scan --preset fast"}, [](const json& told) { return told.at("faces") > 1000; }},
    {"Level", SampleScan::small("room"), {"level scan --tilt 3,0", "level scan"}, [](const json& told) { return near(told.at("floorTilt"), 3, 0.2); }},
    {"Lines", photographed("room"), {"lines scan --merge"}, [](const json& told) { return told.at("longest") > 1; }},
    {"Foot", photographed("foot"), {"foot scan"}, [](const json& told) { return near(told.at("length"), 0.265, 0.01); }},
    {"FloorPlan", photographed("room", 60), {"floor-plan scan"}, isTheRoom},
    {"Upload", SampleScan::small(), {"texture scan --preview", "upload scan --to scan-server"},
     [](const json& told) { return told.at("address").get<std::string>().find("/scans/") != std::string::npos; }},
    {"Screen", SampleScan::small(), {"screen viewer scan --click segment-Normals --size 400x600 --png a.png"},
     [](const json& told) { return told.at("height") == 600; }, 0.35},
    {"View", SampleScan::small(), {"view scan --mode normals --png a.png"}, [](const json& told) { return told.at("faces") > 1000; }, 0.35},
    {"ViewOfAProject", SampleScan::small(),
     {"texture scan --preview", "new-project House", "add House scan", "view House --size 400x300 --png a.png"},
     [](const json& told) { return told.at("height") == 300; }, 0.05},
    {"Diagnosis", SampleScan::small(), {"texture scan --diagnose", "view scan --mode charts --png a.png"},
     [](const json& told) { return told.at("faces") > 1000; }, 0.35},
};

class WaysIn : public testing::TestWithParam<WayIn> {};
}

TEST_P(WaysIn, AnswerInJson) {
    const TemporaryFolder folder;
    ASSERT_TRUE(GetParam().scan.write(folder.path() / "scan"));
    const StandIn services;
    std::string options = " --json --documents .";
    for (const std::string& setting : services.settings) options += " --set '" + setting + "'";

    json told;
    for (const std::string& command : GetParam().commands) {
        const std::string line = "cd '" + folder.path().string() + "' && '" PROGRAM "' " + command + options + " > .answer";
        ASSERT_EQ(std::system(line.c_str()), 0) << command;
        told = json::parse(readFile(folder.path() / ".answer").value());
    }
    EXPECT_TRUE(GetParam().holds(told)) << told.dump().substr(0, 1000);
    if (GetParam().leastColorful > 0) {
        EXPECT_GT(colorful(readImage(folder.path() / told.at("picture").get<std::string>()).value()), GetParam().leastColorful);
    }
}

INSTANTIATE_TEST_SUITE_P(Commands, WaysIn, testing::ValuesIn(waysIn), [](const auto& info) { return info.param.name; });
