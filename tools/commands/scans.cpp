/*
 * Prints the scans as a table or as a JSON array. They are loaded first, then thinned out by the
 * search, and the table measures the longest folder name before its first row is printed. The text
 * form can also point out folders that hold photographs but make no scan.
 */
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include "platform/preferences/Folders.h"

#include <nlohmann/json.hpp>

#include <cstdio>

namespace {
// A title "Hall" with the state "open" becomes "Hall (open)", an empty title leaves "(open)", and
// an empty state returns the title unchanged.
std::string noted(const std::string& title, const std::string& state) {
    return state.empty() ? title : title + (title.empty() ? "(" : " (") + state + ")";
}

/// Recordings that earlier versions lost half of: no scan can be made of them.
void listPhotographsWithoutPoses() {
    const auto folders = sortedContents(documentsFolder(), FileDateKey::creationDate, false);
    if (!folders) return;
    for (const auto& folder : *folders) {
        std::error_code error;
        // The first frame stands for the whole folder: its photograph exists and its JSON file
        // doesn't. A failed lookup lands in the error code and counts as absent instead of
        // throwing.
        const bool lost = std::filesystem::exists(folder / "frame_00000.jpg", error) && !std::filesystem::exists(folder / "frame_00000.json", error);
        if (lost && !Scan::init(folder)) std::printf("%s is not a scan: photographs without poses\n", oneLine(folder.filename()).c_str());
    }
}

void list(const Arguments& arguments) {
    std::error_code error;
    if (arguments.has("documents") && !std::filesystem::is_directory(documentsFolder(), error))
        throw CommandError("There is no folder \"" + documentsFolder().string() + "\"");
    auto scans = Scan::loadAllScans();
    std::string search = arguments.text("search");
    if (!search.empty())
        std::erase_if(scans, [&](const auto& scan) {
            // A scan without info or title can't match, so a search drops it.
            return !scan->scanInfo || !scan->scanInfo->title || !containsIgnoringCase(*scan->scanInfo->title, search);
        });
    if (wantsJson()) {
        nlohmann::json all = nlohmann::json::array();
        for (const auto& scan : scans) all.push_back(describe(*scan));
        return printJson(all);
    }
    if (scans.empty()) {
        std::printf("No scans%s in %s\n", search.empty() ? "" : " of that title", documentsFolder().c_str());
        return listPhotographsWithoutPoses();
    }
    // Starts at the length of the heading SCAN, so the column isn't narrower than its heading.
    size_t width = 4;
    for (const auto& scan : scans) width = std::max(width, scan->url.filename().string().size());
    std::printf("%-*s  %-16s  %10s  %6s  %s\n", int(width), "SCAN", "CREATED", "FACES", "IMAGES", "TITLE");
    for (const auto& scan : scans) {
        ScanInfo info = scan->scanInfo.value_or(ScanInfo());
        std::printf("%-*s  %-16s  %10lld  %6zu  %s%s\n", int(width), oneLine(scan->url.filename()).c_str(),
                    dateText(scan->creationDate).c_str(), static_cast<long long>(info.numFaces), scan->numFrameImages(),
                    info.isFavorite == 1 ? "★ " : "", noted(oneLine(info.title.value_or("")), recordingState(*scan)).c_str());
    }
    if (search.empty()) listPhotographsWithoutPoses();
}
}

extern const Command scansCommand{
    "scans", "", "lists the scans, newest first",
    {{"search", "TEXT", "only those with TEXT in their title"}}, list};
