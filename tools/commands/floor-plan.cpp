#include "app/refine/FloorPlan.h"
#include "app/share/Service.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <nlohmann/json.hpp>

#include <cstdio>

namespace fs = std::filesystem;

namespace {
void drawImages(const Scan& scan, const fs::path& folder) {
    std::error_code error;
    fs::create_directories(folder, error);
    if (!fs::is_directory(folder)) throw CommandError("\"" + folder.string() + "\" is not a folder and can't be made one");
    const FloorPlanFrame frame = orThrow(drawFloorPlan(scan, folder, terminalJob("Drawing the floor plan's images")));
    const std::string density = folder / "density.png", normal = folder / "normal.png";
    if (wantsJson())
        return printJson({{"density", density}, {"normal", normal}, {"x", frame.x}, {"z", frame.z}, {"side", frame.side}, {"floorHeight", frame.floorHeight}});
    std::printf("%s\n%s\n", density.c_str(), normal.c_str());
}

void floorPlan(const Arguments& arguments) {
    const auto scan = openModel(arguments.words[0]);
    if (arguments.has("images")) return drawImages(*scan, arguments.text("images"));
    const std::string address = orThrow(needed(floorPlanAddress));
    const FloorPlan plan = orThrow(findFloorPlan(*scan, {.address = address}, terminalJob("Finding the walls")));
    if (wantsJson()) {
        nlohmann::json corners = nlohmann::json::array();
        for (const Eigen::Vector3f& corner : plan.corners) corners.push_back({corner.x(), corner.y(), corner.z()});
        return printJson({{"corners", corners}, {"walls", plan.walls}});
    }
    if (plan.walls.empty()) return void(std::puts("No walls found"));
    for (size_t i = 0; i < plan.corners.size(); ++i)
        std::printf("Corner %-3zu x %7.2f m, y %5.2f m, z %7.2f m\n", i, double(plan.corners[i].x()), double(plan.corners[i].y()), double(plan.corners[i].z()));
    for (const auto& [start, end] : plan.walls)
        std::printf("Wall from corner %zu to %zu, %.2f m\n", start, end, double((plan.corners[end] - plan.corners[start]).norm()));
}
}

extern const Command floorPlanCommand{
    "floor-plan", "SCAN", "has a service find the walls of a scanned room",
    {{"images", "DIR", "only writes the pictures that the service would get: density.png and normal.png"}},
    floorPlan};
