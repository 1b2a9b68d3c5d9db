#include "app/storage/FileExchange.h"

#include "app/storage/FolderCopy.h"
#include "app/storage/OwnNames.h"
#include "core/base/Fence.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"

#include <algorithm>
#include <sstream>

namespace fs = std::filesystem;

namespace {
// ".replaced" holds "files", the earlier files under their names, and "names": a line for each exchanged name,
// begun by '-' when an earlier one has to come back and by '+' when there was none.
constexpr const char* journalName = ".replaced";
fs::path keptName(const std::string& name) { return fs::path(journalName) / "files" / name; }

bool present(const fs::path& path) { return fs::exists(fs::symlink_status(path)); }
bool isFolder(const fs::path& path) { return fs::is_directory(fs::symlink_status(path)); }

/// Where a name stands that is to be renamed or deleted.
fs::path placeOf(const fs::path& folder, const fs::path& name) {
    auto place = inside(folder, name, LastPart::Itself);
    if (!place) throw std::runtime_error(place.reason());
    return *place;
}

/// May be killed and repeated at any point: what is back already is recognised by its place in "files" being empty.
void takeBack(const fs::path& scan) {
    const fs::path journal = scan / journalName;
    if (auto fenced = fence(scan); !fenced) throw std::runtime_error(fenced.reason());
    const TemporaryFolder bin(scan);
    const auto names = readFile(journal / "names", limits::recordBytes);
    if (!names && present(journal / "names"))   // the earlier files wait until it can be read
        throw fs::filesystem_error("read", journal / "names", std::make_error_code(std::errc::io_error));
    std::istringstream lines(names ? *names : "");
    int number = 0, foreign = 0;
    for (std::string line; std::getline(lines, line); ++number) {
        const std::string name = line.substr(std::min<size_t>(1, line.size()));
        if (!isOwnName(scan, name) || passesLink(scan, keptName(name))) {   // the journal comes from elsewhere
            ++foreign;
            continue;
        }
        const fs::path place = scan / name, earlier = scan / keptName(name);
        const bool returns = line[0] == '-';
        if (returns && !present(earlier)) continue;
        // A folder can't be renamed over, and what had no earlier file goes in one step.
        if (present(place) && (!returns || isFolder(place))) fs::rename(place, bin.path() / std::to_string(number));
        if (returns) fs::rename(earlier, place);
    }
    if (foreign) logFormat("An interrupted exchange in \"%s\" names %d files of others, which stay", scan.c_str(), foreign);
    fs::rename(journal, bin.path() / "done");
}

void takeBackIfLeft(const fs::path& scan) {
    try {
        if (present(scan / journalName)) takeBack(scan);
    } catch (const std::runtime_error& error) {   // perhaps a disk that can't be written
        logLine("An interrupted exchange can't be taken back: " + std::string(error.what()));
    }
}
}

ScanLock::ScanLock(const fs::path& scan, FolderLock::Use use) {
    if (use == FolderLock::Shared) {
        settleExchange(scan);
        lock_.emplace(scan, use);
        std::error_code error;
        if (!fs::exists(scan / journalName, error)) return;
        lock_.reset();   // a program died since
    }
    lock_.emplace(scan);
    takeBackIfLeft(scan);
}

void settleExchange(const fs::path& scan) {
    std::error_code error;
    if (fs::exists(scan / journalName, error)) ScanLock waitsForARunningOne(scan);
}

bool isThereOrReplaced(const fs::path& folder, const char* name) {
    std::error_code error;
    return fs::exists(folder / name, error) || fs::exists(folder / keptName(name), error);
}

void takeSnapshot(const fs::path& scan, const fs::path& to, const std::vector<std::string>& wanted) {
    const ScanLock lock(scan, FolderLock::Shared);
    const bool isLinked = fs::is_symlink(scan);
    if (wanted.empty() && !isLinked) return copyFolder(scan, to, true);
    std::vector<std::string> names = wanted;
    if (wanted.empty())
        for (const fs::directory_entry& entry : fs::directory_iterator(scan))
            if (const std::string name = entry.path().filename(); isOwnName(scan, name)) names.push_back(name);
    for (const std::string& name : names) {
        const fs::path place = placeOf(scan, name);
        if (isLinked && fs::is_symlink(place)) throw std::runtime_error("\"" + name + "\" is a link, and so is its scan");
        if (isFolder(place)) {
            fs::create_directories(to / name);
            copyFolder(place, to / name, true);
        } else if (fs::exists(place)) {
            fs::create_directories((to / name).parent_path());
            copyFile(place, to / name, true);
        }
    }
}

void exchangeFiles(const fs::path& scan, const fs::path& work, const std::vector<std::string>& made, const std::vector<std::string>& outdated) {
    // What couldn't be taken back after a kill isn't begun.
    for (const auto* given : {&made, &outdated})
        for (const std::string& name : *given)
            if (!isOwnName(scan, name)) throw std::runtime_error("\"" + name + "\" is no file that belongs to a scan");
    std::vector<std::string> names = made;
    for (const std::string& name : outdated)
        if (present(scan / name) && std::find(made.begin(), made.end(), name) == made.end()) names.push_back(name);

    const fs::path prepared = work / "replaced", journal = scan / journalName;
    fs::create_directories(prepared / "files");
    std::string list;
    for (size_t i = 0; i < names.size(); ++i) {
        const fs::path place = placeOf(scan, names[i]), earlier = prepared / "files" / names[i];
        const bool there = present(place);
        if (there && i < made.size() && isFolder(place) != isFolder(work / names[i]))
            throw fs::filesystem_error("rename", place, std::make_error_code(isFolder(place) ? std::errc::is_a_directory : std::errc::not_a_directory));
        list += (there ? '-' : '+') + names[i] + '\n';
        fs::create_directories(earlier.parent_path());
        // A second name keeps the earlier file, so that readers always find one or the other. Folders can't have two.
        std::error_code hasNoLinks;
        if (there && !isFolder(place)) fs::create_hard_link(place, earlier, hasNoLinks);
    }
    if (!writeFile(prepared / "names", list) || !syncFile(prepared / "names"))
        throw fs::filesystem_error("write", prepared, std::make_error_code(std::errc::io_error));

    fs::rename(prepared, journal);
    try {
        for (size_t i = 0; i < names.size(); ++i) {
            const fs::path place = placeOf(scan, names[i]), earlier = journal / "files" / names[i];
            if (present(place) && !present(earlier)) fs::rename(place, earlier);
            if (i < made.size()) fs::rename(work / names[i], place);
            else fs::remove(place);
        }
        fs::rename(journal, prepared);   // from here on the new files hold
    } catch (const std::runtime_error&) {
        takeBackIfLeft(scan);
        throw;
    }
}
