#include "app/recording/SampleScan.h"
#include "tools/Command.h"

#include <algorithm>
#include <cstdio>
#include <nlohmann/json.hpp>

namespace {
void capture(const Arguments& arguments) {
    SampleScan sample;
    sample.scene = arguments.text("scene", "room");
    const auto& names = ar::SimulatedScene::names();
    if (std::find(names.begin(), names.end(), sample.scene) == names.end()) {
        std::string known;
        for (const std::string& name : names) known += (known.empty() ? "" : ", ") + name;
        throw UsageError("There is no scene \"" + sample.scene + "\", only " + known);
    }
    sample.frames = arguments.integer("frames", 300, 1, 100000);
    sample.sensor.depthNoise = sample.sensor.imageNoise = 1;
    auto scan = Scan::create();
    if (!scan) throw CommandError("Can't make the folder of a new scan");
    if (auto written = sample.write(scan->url, terminalJob("Capturing")); !written) throw CommandError(written.reason());
    if (wantsJson()) std::puts(nlohmann::json{{"scan", scan->url.string()}}.dump(2).c_str());
    else std::puts(scan->url.c_str());
}
}

extern const Command captureCommand;
const Command captureCommand{
    "capture", "", "Scans a simulated scene",
    {{"scene", "NAME", "room, table, corridor or foot; room if not given"}, {"frames", "N", "how many frames to keep, 300 if not given"}},
    capture};
