#include "app/storage/FloorLevel.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <cmath>
#include <cstdio>
#include <nlohmann/json.hpp>

namespace {
Eigen::Quaternionf tilt(const std::string& text) {
    double x = 0, z = 0;
    int read = 0;
    if (std::sscanf(text.c_str(), "%lf,%lf%n", &x, &z, &read) != 2 || size_t(read) != text.size() || !(std::abs(x) <= 90) || !(std::abs(z) <= 90))
        throw UsageError("--tilt takes two angles between -90 and 90 degrees, such as 0.5,-1");
    const float degree = float(M_PI) / 180;
    return Eigen::AngleAxisf(float(x) * degree, Eigen::Vector3f::UnitX()) * Eigen::AngleAxisf(float(z) * degree, Eigen::Vector3f::UnitZ());
}

void level(const Arguments& arguments) {
    const Eigen::Quaternionf tilted = arguments.has("tilt") ? tilt(arguments.text("tilt")) : Eigen::Quaternionf::Identity();
    const auto scan = openScan(arguments.words[0]);
    const FloorLevel floor = orThrow(FloorLevel::find(*scan));
    const double degrees = 2 * std::acos(std::min(1.f, std::abs(floor.turn.w()))) * 180 / M_PI, height = double(floor.middle.y());
    const bool moved = orThrow(levelScan(*scan, floor.move(tilted, scan->hasTexturedModel())));
    if (wantsJson()) return printJson({{"moved", moved}, {"floorTilt", degrees}, {"floorHeight", height}});
    if (moved) std::printf("The floor leaned by %.2f degrees at a height of %.3f m; now the scan %s.\n", degrees, height,
                           arguments.has("tilt") ? "is tilted from there as you said" : "stands on it");
    else std::puts("The scan is level already.");
}
}

extern const Command levelCommand{
    "level", "SCAN", "turns a scan level and puts its floor at height 0",
    {{"tilt", "X,Z", "then turns it by these degrees about the x and z axes"}},
    level};
