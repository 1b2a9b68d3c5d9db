#include "app/refine/ScanPoints.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include "app/export/ExportTo.h"
#include "core/exporters/ProjectCloud.h"

#include <nlohmann/json.hpp>

#include <cstdio>

namespace fs = std::filesystem;

namespace {
void listFormats() {
    nlohmann::json list = nlohmann::json::array();
    for (const ExportFormat& format : exportFormats()) {
        if (wantsJson()) list.push_back({{"name", format.name()}, {"title", format.title}, {"extension", format.extension}});
        else std::printf("%-14s %-26s %s\n", format.name().c_str(), format.title, format.subtitle);
    }
    if (wantsJson()) printJson(list);
}

const ExportFormat& formatNamed(const std::string& name) {
    std::string names;
    for (const ExportFormat& format : exportFormats()) {
        if (format.name() == name) return format;
        names += " " + format.name();
    }
    throw UsageError("\"" + name + "\" is not a format. There are:" + names);
}

Density densityOf(const Arguments& arguments) {
    const std::string name = arguments.text("density", "medium");
    if (name == "low") return Density::Low;
    if (name == "medium") return Density::Medium;
    if (name == "high") return Density::High;
    throw UsageError("--density is low, medium or high");
}

void exportScan(const Arguments& arguments) {
    if (!arguments.has("to")) return listFormats();
    const ExportFormat& format = formatNamed(arguments.text("to"));
    const Density density = densityOf(arguments);
    if (arguments.words.empty()) throw UsageError("Which scan?");
    const auto scan = openScan(arguments.words[0]);
    const ExportOptions options{.textureEnabled = !arguments.has("untextured"), .zipFilesEnabled = arguments.has("zip"),
                                .appendDateToName = false, .density = density};
    const ExportedFiles files = orThrow(exportTo(*scan, format, options, arguments.text("out", "."), terminalJob("Exporting")));
    if (wantsJson()) {
        nlohmann::json paths = nlohmann::json::array();
        for (const fs::path& file : files) paths.push_back(file.string());
        return printJson({{"format", format.name()}, {"files", paths}});
    }
    for (const fs::path& file : files) std::puts(file.lexically_normal().c_str());
}

void makeCloud(const Arguments& arguments) {
    const auto scan = openScan(arguments.words[0]);
    const auto count = orThrow(makePointsOfDepth(*scan, terminalJob("Points")));
    const std::string output = scan->url / "points.ply";
    if (wantsJson()) return printJson(count ? nlohmann::json{{"cloud", output}, {"points", *count}} : nlohmann::json{{"cloud", output}});
    if (count) std::printf("%zu points: %s\n", *count, output.c_str());
    else std::printf("The scan keeps the points that were captured: %s\n", output.c_str());
}
}

extern const Command exportCommand{
    "export", "[SCAN]", "writes a scan in another format; lists the formats when none is given",
    {{"to", "FORMAT", "for instance usdz, glb, obj, fbx, las or folder"},
     {"out", "DIR", "where to write; the current folder unless given"},
     {"untextured", "", "only the shape"},
     {"zip", "", "one ZIP archive instead of the files"},
     {"density", "low|medium|high", "of point clouds: a point every 20, 10 or 6 mm"}},
    exportScan};

extern const Command cloudCommand{"cloud", "SCAN", "makes points.ply from the depth images of a scan, without a mesh", {}, makeCloud};
