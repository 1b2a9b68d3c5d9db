#include "app/refine/FindLines.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <nlohmann/json.hpp>

namespace {
void lines(const Arguments& arguments) {
    const auto scan = openModel(arguments.words[0]);
    const auto start = std::chrono::steady_clock::now();
    auto lines = orThrow(findLines(*scan, arguments.has("merge"), terminalJob("Finding lines")));
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    for (ml::Line3d& line : lines)
        for (Eigen::Vector3f* end : {&line.start, &line.end}) *end = (scan->shownFromCaptured() * end->homogeneous()).head<3>().eval();
    const auto longest = std::max_element(lines.begin(), lines.end(), [](const auto& a, const auto& b) { return a.length() < b.length(); });
    if (wantsJson()) {
        auto point = [](const Eigen::Vector3f& p) { return std::vector{p.x(), p.y(), p.z()}; };
        nlohmann::json all = nlohmann::json::array();
        for (const ml::Line3d& line : lines) all.push_back({{"start", point(line.start)}, {"end", point(line.end)}, {"score", line.score}});
        return printJson({{"lines", all}, {"longest", lines.empty() ? 0 : longest->length()}, {"seconds", seconds}});
    }
    if (lines.empty()) return void(std::printf("Found no lines in %.1f s\n", seconds));
    std::printf("Found %zu lines in %.1f s, the longest of %.2f m\n", lines.size(), seconds, double(longest->length()));
}
}

extern const Command linesCommand{
    "lines", "SCAN", "finds straight edges, nearly upright or nearly level, in the photographs of a scan",
    {{"merge", "", "makes one line of those that show the same edge"}},
    lines};
