#include "app/storage/Crop.h"
#include "app/storage/OwnNames.h"
#include "core/geometry/SimpleObjMesh.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <nlohmann/json.hpp>

#include <cstdio>

namespace {
void duplicate(const Arguments& arguments) {
    const auto scan = openScan(arguments.words[0]);
    auto copy = scan->duplicate();
    if (!copy) throw CommandError(copy.reason());
    noteLeftOut(scan->url, terminalJob("Duplicating"));
    if (wantsJson()) return printJson(describe(*findScan(*copy)));
    std::printf("Copied to %s\n", copy->c_str());
}

void remove(const Arguments& arguments) {
    auto scan = findScan(arguments.words[0]);
    if (auto removed = scan->remove(); !removed) throw CommandError(removed.reason());
    if (wantsJson()) return printJson({{"deleted", scan->url.string()}});
    std::printf("Deleted %s\n", scan->url.c_str());
}

void revert(const Arguments& arguments) {
    auto scan = openScan(arguments.words[0]);
    const bool texture = arguments.has("texture");
    const LostEdits lost = lostEdits(*scan, texture ? ModelChange::DeleteTexture : ModelChange::Revert);
    const bool possible = texture ? scan->untexturedMeshURL().has_value() : ReadObjInfo((scan->url / "export.obj").c_str()) != 0;
    if (possible && (lost.crop || lost.move) && !arguments.has("anyway"))
        throw CommandError("The model was edited." + lost.sentences() + " --anyway continues");
    if (auto done = texture ? scan->deleteTexturedMesh() : scan->revertToOriginalMesh(); !done) throw CommandError(done.reason());
    if (wantsJson()) return printJson(describe(*scan));
    std::printf(texture ? "%s has no texture now\n" : "%s is back to the captured mesh\n", scan->url.filename().c_str());
}

void rename(const Arguments& arguments) {
    auto scan = openRecord(arguments.words[0]);
    const std::string& title = arguments.words[1];
    if (collapsedWhitespace(title).empty()) throw UsageError("The title must not be empty");
    if (!scan->scanInfo) scan->scanInfo = scanInfoFromJson({});  // a scan of another program
    scan->scanInfo->title = title;
    if (auto saved = scan->saveScanInfo(); !saved) throw CommandError(saved.reason());
    if (wantsJson()) return printJson(describe(*scan));
    std::printf("%s is now called \"%s\"\n", scan->url.filename().c_str(), oneLine(title).c_str());
}
}

extern const Command duplicateCommand{"duplicate", "SCAN", "copies a scan", {}, duplicate};
extern const Command deleteCommand{"delete", "SCAN", "deletes a scan for good", {}, remove};
extern const Command renameCommand{"rename", "SCAN TITLE", "gives a scan a title", {}, rename};
extern const Command revertCommand{"revert", "SCAN", "goes back to the mesh as captured",
                                   {{"texture", "", "only deletes the textured model"},
                                    {"anyway", "", "continues even if edits are lost"}}, revert};
