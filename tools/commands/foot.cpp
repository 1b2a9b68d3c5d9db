#include "app/refine/RightFoot.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <nlohmann/json.hpp>

#include <cstdio>

namespace {
void foot(const Arguments& arguments) {
    const auto scan = openModel(arguments.words[0]);
    auto found = findRightFoot(*scan, terminalJob("Finding the right foot"));
    if (!found) throw CommandError(found.reason());
    found->applyTransform(scan->shownFromCaptured());
    auto list = [](const Eigen::Vector3d& point) { return nlohmann::json{point.x(), point.y(), point.z()}; };
    if (wantsJson()) return printJson({{"length", found->length()}, {"toes", list(found->toes())}, {"heel", list(found->heel())}});
    std::printf("Found a right foot, %.1f cm from heel to toes.\n", found->length() * 100);
}
}

extern const Command footCommand{"foot", "SCAN", "finds a right foot in a scan and measures it", {}, foot};
