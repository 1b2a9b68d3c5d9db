#include "app/storage/FolderListing.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <sys/stat.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

namespace fs = std::filesystem;

namespace {
std::mutex readerMutex;
FileDateReader dateReader;

std::optional<Date> dateOnDisk(const fs::path& path, FileDateKey key) {
    struct statx info {};
    if (statx(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW, STATX_BTIME | STATX_MTIME | STATX_ATIME, &info) != 0) return {};
    auto time = info.stx_mtime;
    if (key == FileDateKey::creationDate && info.stx_mask & STATX_BTIME && info.stx_btime.tv_sec) time = info.stx_btime;
    if (key == FileDateKey::accessDate) time = info.stx_atime;
    return Date(std::chrono::duration_cast<Date::duration>(std::chrono::seconds(time.tv_sec) +
                                                           std::chrono::nanoseconds(time.tv_nsec)));
}

/// Calls `use(code, bytes)` for every character; `code` is negative for bytes that are no UTF-8.
template <class Use>
void eachCharacter(std::string_view text, Use use) {
    auto size = int32_t(text.size());
    for (int32_t next = 0; next < size;) {
        int32_t start = next;
        UChar32 code;
        U8_NEXT(text.data(), next, size, code);
        use(code, text.substr(size_t(start), size_t(next - start)));
    }
}
}

std::optional<Date> fileDate(const fs::path& path, FileDateKey key) {
    std::unique_lock lock(readerMutex);
    FileDateReader reader = dateReader;
    lock.unlock();
    return reader ? reader(path, key) : dateOnDisk(path, key);
}

FileDateReader setFileDateReader(FileDateReader reader) {
    std::lock_guard lock(readerMutex);
    return std::exchange(dateReader, std::move(reader));
}

Result<std::vector<std::string>> sortedFileNames(const fs::path& folder, FileDateKey by, bool ascending) {
    std::vector<std::pair<std::optional<Date>, std::string>> entries;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        std::string name = entry->path().filename();
        if (name[0] == '.') continue;
        auto date = fileDate(entry->path(), by);
        if (date || fs::exists(fs::symlink_status(entry->path(), error))) entries.emplace_back(date, std::move(name));
        error.clear();  // it vanished meanwhile
    }
    if (error) return Failure{"Can't list \"" + folder.string() + "\": " + error.message()};
    std::sort(entries.begin(), entries.end(), [&](const auto& a, const auto& b) {
        if (a.first == b.first) return a.second < b.second;
        if (!a.first || !b.first) return !a.first;
        return ascending ? a.first < b.first : a.first > b.first;
    });
    std::vector<std::string> names;
    for (auto& entry : entries) names.push_back(std::move(entry.second));
    return names;
}

Result<std::vector<fs::path>> sortedContents(const fs::path& folder, FileDateKey by, bool ascending) {
    auto names = sortedFileNames(folder, by, ascending);
    if (!names) return names.failure();
    std::vector<fs::path> paths;
    for (const std::string& name : *names) paths.push_back(folder / name);
    return paths;
}

Result<uint64_t> allocatedSizeOfDirectory(const fs::path& folder) {
    uint64_t total = 0;
    std::error_code error;
    for (fs::recursive_directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        struct stat info {};
        if (lstat(entry->path().c_str(), &info) == 0) {
            if (S_ISREG(info.st_mode)) total += uint64_t(info.st_blocks) * 512;
        } else if (errno != ENOENT) {
            error.assign(errno, std::generic_category());
            break;
        }
    }
    if (error) return Failure{"Can't read \"" + folder.string() + "\": " + error.message()};
    return total;
}

std::string sanitizedFileName(std::string_view text) {
    std::string kept;
    eachCharacter(text, [&](UChar32 code, std::string_view bytes) {
        if (code < 0 || std::string_view("\\/:*?\"<>|").find(char(code < 128 ? code : 1)) != std::string_view::npos) return;
        constexpr uint32_t unfit = U_GC_CC_MASK | U_GC_CF_MASK | U_GC_CN_MASK | U_GC_ZL_MASK | U_GC_ZP_MASK;
        if (!(U_MASK(u_charType(code)) & unfit)) kept += bytes;
    });
    return kept;
}

std::string collapsingWhitespace(std::string_view text, std::string_view separator) {
    std::string joined;
    bool gap = false;
    eachCharacter(text, [&](UChar32 code, std::string_view bytes) {
        if (code >= 0 && (u_isUWhiteSpace(code) || U_MASK(u_charType(code)) & U_GC_Z_MASK)) {
            gap = !joined.empty();
            return;
        }
        if (std::exchange(gap, false)) joined += separator;
        joined += bytes;
    });
    return joined;
}

std::string collapsedWhitespace(std::string_view text) { return collapsingWhitespace(text, " "); }
std::string sanitizedDashed(std::string_view text) { return collapsingWhitespace(sanitizedFileName(text), "-"); }
std::string whitespaceToUnderscores(std::string_view text) { return collapsingWhitespace(text, "_"); }

bool containsIgnoringCase(std::string_view text, std::string_view part) {
    auto folded = [](std::string_view original) {
        std::u32string codes;
        eachCharacter(original, [&](UChar32 code, std::string_view) { codes += char32_t(u_foldCase(code, U_FOLD_CASE_DEFAULT)); });
        return codes;
    };
    return folded(text).find(folded(part)) != std::u32string::npos;
}
