#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <nlohmann/json.hpp>

#include <cstdio>

namespace {
const char* name(ScanMode mode) {
    constexpr const char* names[] = {"unknown", "low resolution", "high resolution", "points", "basic fusion", "true depth"};
    return names[int(mode)];
}

void line(const char* label, const std::string& value) { std::printf("%-12s %s\n", label, value.c_str()); }

void show(const Arguments& arguments) {
    auto scan = openRecord(arguments.words[0]);
    if (wantsJson()) return printJson(describe(*scan));
    ScanInfo info = scan->scanInfo.value_or(ScanInfo());
    if (info.title) line("Title", oneLine(*info.title));
    line("Folder", scan->url);
    if (const std::string state = recordingState(*scan); !state.empty()) line("State", state);
    line("Created", dateText(scan->creationDate));
    line("Captured as", name(info.captureMode));
    auto mesh = scan->meshURL();
    line("Model", mesh ? mesh->filename().string() + (scan->hasTexturedModel() ? ", textured" : "") : "none");
    line("Vertices", std::to_string(info.numVertices));
    line("Faces", std::to_string(info.numFaces));
    line("Images", std::to_string(scan->numFrameImages()) + " color, " + std::to_string(scan->numDepthImages()) + " depth");
    if (auto place = scan->gpsCoordinateString()) line("Position", *place);
    if (info.meta_code) line("Code", oneLine(*info.meta_code));
    if (info.meta_notes) line("Notes", oneLine(*info.meta_notes));
    if (auto size = allocatedSizeOfDirectory(scan->url)) {
        char text[32];
        std::snprintf(text, sizeof text, "%.1f MB", double(*size) / 1e6);
        line("On disk", text);
    }
}
}

extern const Command infoCommand{"info", "SCAN", "tells what a scan holds", {}, show};
