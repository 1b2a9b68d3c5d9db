// What a recording takes over from the scan that it extends.
#include "app/recording/Journal.h"
#include "app/storage/FileExchange.h"
#include "app/storage/JournalState.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"

#include <algorithm>
#include <set>

namespace fs = std::filesystem;

namespace capture {
namespace {
/// "Table 2" for "Table", "Table 3" for that; years and codes are no such numbers.
std::string nextTitle(const std::string& title) {
    std::set<std::string> taken;
    for (const auto& scan : Scan::loadAllScans()) if (scan->scanInfo && scan->scanInfo->title) taken.insert(*scan->scanInfo->title);
    std::string name = title;
    int number = 2;
    const size_t blank = title.find_last_of(' '), digits = blank == title.npos ? 0 : title.size() - blank - 1;
    const bool continues = digits && taken.contains(title.substr(0, blank));   // "Room 12" is a name of its own without a "Room"
    if (continues && digits <= 3 && std::all_of(title.end() - long(digits), title.end(), [](char c) { return c >= '0' && c <= '9'; }))
        name = title.substr(0, blank), number = std::stoi(title.substr(blank + 1)) + 1;
    while (taken.contains(name + " " + std::to_string(number))) ++number;
    return name + " " + std::to_string(number);
}
}

void Recording::takeOverEarlier() {
    if (!earlier) return;
    if (purpose == AppCaptureMode::normal && earlier->scanInfo && scan->scanInfo) {
        const ScanInfo& from = *earlier->scanInfo;
        if (from.title) scan->scanInfo->title = nextTitle(*from.title);
        scan->scanInfo->meta_notes = from.meta_notes, scan->scanInfo->meta_code = from.meta_code;
    }
    try {
        const fs::path held = scan->url / journalFolder / earlierFolder;
        const TemporaryFolder half(held.parent_path());   // a kill leaves all or nothing
        const fs::path files = half.path() / earlierFolder;
        fs::create_directory(files);
        takeSnapshot(earlier->url, files);
        fs::rename(files, held);
        if (auto same = Scan::init(held)) earlier = same;
    } catch (const std::exception& error) {   // then it is read at the save
        logFormat("[capture] the earlier scan isn't held: %s", error.what());
    }
}

}
