#include "core/exporters/ZipArchive.h"

#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/exporters/Checksum.h"
#include "core/exporters/Deflate.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <minizip/zip.h>
#include <sys/stat.h>

namespace fs = std::filesystem;

namespace {
struct Item {
    fs::path path;
    std::string name;  ///< in the archive, with slashes
    uint64_t size;
};

std::vector<Item> filesOf(const std::vector<fs::path>& roots) {
    std::vector<Item> items;
    auto add = [&](const fs::path& path, const fs::path& name) {
        if (fs::is_regular_file(path)) items.push_back({path, name.generic_string(), fs::file_size(path)});
    };
    for (const fs::path& root : roots) {
        if (!fs::is_directory(root)) {
            if (!fs::exists(root)) throw fs::filesystem_error("open", root, std::make_error_code(std::errc::no_such_file_or_directory));
            add(root, root.filename());
            continue;
        }
        for (fs::recursive_directory_iterator entry(root), end; entry != end; ++entry) {
            if (isWorkingFile(entry->path())) entry.disable_recursion_pending();
            else add(entry->path(), root.filename() / entry->path().lexically_relative(root));
        }
    }
    std::sort(items.begin(), items.end(), [](const Item& a, const Item& b) { return a.name < b.name; });
    return items;
}

zip_fileinfo infoOf(const fs::path& path) {
    zip_fileinfo info{};
    struct stat status {};
    stat(path.c_str(), &status);
    std::tm time{};
    localtime_r(&status.st_mtime, &time);
    info.tmz_date = {uInt(time.tm_sec), uInt(time.tm_min), uInt(time.tm_hour), uInt(time.tm_mday), uInt(time.tm_mon), uInt(time.tm_year + 1900)};
    info.external_fa = uLong(0100644) << 16;
    return info;
}

/// Compresses a file piece by piece, as many at once as there are cores.
bool addFile(zipFile zip, const Item& item, const std::function<bool(uint64_t bytes)>& advance) {
    auto file = InputFile::open(item.path);
    if (!file) throw std::runtime_error(file.reason());
    const zip_fileinfo info = infoOf(item.path);
    constexpr uLong madeByUnix = 3 << 8, utf8Names = 1 << 11;
    if (zipOpenNewFileInZip4_64(zip, item.name.c_str(), &info, nullptr, 0, nullptr, 0, nullptr, Z_DEFLATED, Z_DEFAULT_COMPRESSION, 1, -MAX_WBITS,
                                DEF_MEM_LEVEL, Z_DEFAULT_STRATEGY, nullptr, 0, madeByUnix, utf8Names, 1) != ZIP_OK)
        return false;
    const uint64_t size = file->size(), step = deflatePiece * parallelThreads();
    std::string bytes;
    uint32_t crc = 0;
    uint64_t position = 0;
    do {
        const size_t kept = std::min<size_t>(bytes.size(), 32768);  // the stream refers back to it
        bytes.erase(0, bytes.size() - kept);
        const size_t count = size_t(std::min(step, size - position));
        bytes.resize(kept + count);
        if (file->readAt(position, bytes.data() + kept, count) != count) throw std::runtime_error("Can't read \"" + item.path.string() + "\" to its end");
        position += count;

        const std::string_view all = bytes;
        std::vector<std::string> pieces(std::max<size_t>(1, (count + deflatePiece - 1) / deflatePiece));
        parallelFor(pieces.size(), [&](size_t i) {
            const size_t begin = kept + i * deflatePiece;
            pieces[i] = deflatePieceOf(all.substr(begin, deflatePiece), all.substr(0, begin), position == size && i + 1 == pieces.size());
        });
        for (const std::string& piece : pieces)
            if (zipWriteInFileInZip(zip, piece.data(), unsigned(piece.size())) != ZIP_OK) return false;
        crc = CRC32::checksum(crc, bytes.data() + kept, count);
        if (!advance(count)) throw std::runtime_error(Failure::cancelled().reason);
    } while (position < size);
    return zipCloseFileInZipRaw64(zip, size, crc) == ZIP_OK;
}
}

Result<void> writeZipArchive(const std::vector<fs::path>& items, const fs::path& archive, const Job& job) try {
    const std::vector<Item> files = filesOf(items);
    uint64_t total = 1, done = 0;
    for (const Item& file : files) total += file.size;
    OutputFile out(archive);
    if (!out.ok()) return out.commit();
    auto unwritable = [&] { return Failure{"Can't write \"" + archive.string() + "\": " + std::strerror(errno ? errno : EIO)}; };
    errno = 0;
    zipFile zip = zipOpen64(out.temporaryPath().c_str(), APPEND_STATUS_CREATE);
    if (!zip) return unwritable();
    bool written = true;
    try {
        for (const Item& file : files)
            written = written && addFile(zip, file, [&](uint64_t bytes) { return job.report(float(double(done += bytes) / double(total))); });
    } catch (...) {
        zipClose(zip, nullptr);
        throw;
    }
    written = zipClose(zip, nullptr) == ZIP_OK && written;
    return written ? out.commit() : unwritable();
} catch (const fs::filesystem_error& error) {
    return Failure{"Can't read \"" + error.path1().string() + "\": " + error.code().message()};
} catch (const std::exception& error) {
    return Failure{error.what()};
}
