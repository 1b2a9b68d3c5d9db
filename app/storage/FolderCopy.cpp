#include "app/storage/FolderCopy.h"

#include "app/storage/FileExchange.h"
#include "app/storage/Scan.h"
#include "core/base/Fence.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>

namespace fs = std::filesystem;

/// One within the folder leads to the same file of the copy. Others are copied as they are: nobody follows them.
static void copyLink(const fs::path& from, const fs::path& name, const fs::path& to) {
    const fs::path link = from / name;
    const bool within = bool(inside(from, name));
    fs::create_symlink(within ? fs::canonical(link).lexically_relative(fs::canonical(link.parent_path())) : fs::read_symlink(link), to / name);
}

void copyFolder(const fs::path& from, const fs::path& to, bool byLinks, const Job& job) {
    std::vector<fs::path> files;
    for (fs::recursive_directory_iterator entry(from), end; entry != end; ++entry) {
        if (isWorkingFile(entry->path())) {
            entry.disable_recursion_pending();
            continue;
        }
        const fs::path name = entry->path().lexically_relative(from);
        if (entry->is_symlink()) copyLink(from, name, to);
        else if (entry->is_directory()) fs::create_directory(to / name);
        else if (entry->is_regular_file()) files.push_back(name);   // pipes and devices hold nothing
    }
    std::atomic<size_t> done = 0;
    parallelFor(files.size(), [&](size_t i) {
        if (!job.report(float(done++) / float(files.size()))) return;
        copyFile(from / files[i], to / files[i], byLinks);
    }, 8);
}

int renameToFree(const fs::path& from, const fs::path& to) {
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return 0;
    if (errno != EINVAL) return errno;
    if (std::error_code error; fs::exists(to, error)) return EEXIST;  // a file system without that flag
    return std::rename(from.c_str(), to.c_str()) == 0 ? 0 : errno;
}

Result<fs::path> duplicateFolder(const fs::path& from, const std::function<void(const fs::path&)>& snapshot,
                                 const std::function<Result<void>(const fs::path&, int)>& retitle, const Job& job) {
    auto candidate = [&](int i) { return fs::path(from.string() + "_" + std::to_string(i)); };
    auto nextFree = [&](int i) {
        std::error_code error;
        while (i <= 1000 && fs::exists(fs::symlink_status(candidate(i), error))) ++i;
        return i;
    };
    int number = nextFree(2);
    try {
        if (number > 1000) return Failure{"\"" + from.filename().string() + "\" has too many copies"};
        // The copy gets its name, and so becomes visible, when it is complete and titled.
        TemporaryFolder parent(from.parent_path());
        const fs::path copy = parent.path() / "copy", now = parent.path() / "now";
        fs::create_directory(copy);
        fs::create_directory(now);
        snapshot(now);
        copyFolder(now, copy, false, job);
        for (; number <= 1000; number = nextFree(number + 1)) {
            if (job.cancelled()) return Failure::cancelled();
            if (auto titled = retitle(copy, number); !titled) return titled.failure();
            int error = renameToFree(copy, candidate(number));
            if (!error) return candidate(number);
            if (error != EEXIST && error != ENOTEMPTY)
                throw fs::filesystem_error("rename", copy, {error, std::generic_category()});
        }
        return Failure{"\"" + from.filename().string() + "\" has too many copies"};
    } catch (const fs::filesystem_error& error) {
        logLine("\nError\n");
        return Failure{"Can't copy \"" + from.filename().string() + "\": " + error.code().message()};
    } catch (const std::runtime_error& error) {
        return Failure{"Can't copy \"" + from.filename().string() + "\": " + error.what()};
    }
}

Result<void> forgetUpload(const fs::path& copy) {
    const auto scan = Scan::init(copy);
    if (!scan || !scan->scanInfo || !scan->scanInfo->uuid) return {};
    scan->scanInfo->uuid.reset();
    return scan->saveScanInfo();
}

Result<void> removeFolder(const fs::path& folder) {
    std::error_code error;
    try {
        // First out of sight in one step, so that no half of it is ever listed.
        TemporaryFolder bin(folder.parent_path());
        fs::rename(folder, bin.path() / "removed");
        fs::remove_all(bin.path() / "removed", error);
        std::error_code ignored;
        if (error) fs::rename(bin.path() / "removed", folder, ignored);
    } catch (const fs::filesystem_error& failed) {
        error = failed.code();
    }
    if (error) return Failure{"Can't delete \"" + folder.string() + "\": " + error.message()};
    return {};
}
