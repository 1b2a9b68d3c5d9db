#include "core/exporters/UsdzPacker.h"

#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/exporters/ByteText.h"
#include "core/exporters/Checksum.h"

#include <algorithm>
#include <limits>

namespace fs = std::filesystem;

namespace {
constexpr uint64_t limit = std::numeric_limits<uint32_t>::max();
constexpr uint16_t time = 0x648B, date = 0x4CFE;  // fixed, so that packages compare

struct Entry {
    std::string name;
    uint32_t crc32, size, localHeader;
};

void sortFilesUSDFirst(std::vector<fs::path>& files) {
    std::stable_partition(files.begin(), files.end(), [](const fs::path& file) {
        return file.filename().string().find(".usd") != std::string::npos;
    });
}

/// The length of the extra field that begins at `position` and moves the data behind it to a multiple of 64.
uint16_t paddingAt(uint64_t position) {
    const uint64_t rest = position % 64;
    return uint16_t(rest > 40 ? 128 - rest : 64 - rest);
}

Result<Entry> writeLocalEntry(OutputFile& out, const fs::path& path) {
    auto data = readFile(path);
    if (!data) return data.failure();
    Entry entry{path.filename(), CRC32::checksum(0, data->data(), data->size()), uint32_t(data->size()), uint32_t(out.size())};
    const uint16_t padding = paddingAt(out.size() + 30 + entry.name.size());
    if (data->size() > limit || out.size() + 30 + entry.name.size() + padding + data->size() > limit)
        return Failure{"The model is too large for a USDZ package, which holds 4 GiB"};

    std::string header;
    appendBytes(header, 0x04034B50u, uint16_t(20), uint16_t(0), uint16_t(0), time, date, entry.crc32, entry.size, entry.size,
                uint16_t(entry.name.size()), padding);
    header += entry.name;
    appendBytes(header, uint16_t(1), uint16_t(padding - 4));
    header.append(padding - 4u, 'M');
    out.write(header);
    out.write(*data);
    return entry;
}

void writeCentralDirectory(OutputFile& out, const std::vector<Entry>& entries) {
    std::string directory;
    for (const Entry& entry : entries) {
        appendBytes(directory, 0x02014B50u, uint16_t(62), uint16_t(20), uint16_t(0), uint16_t(0), time, date, entry.crc32, entry.size,
                    entry.size, uint16_t(entry.name.size()), uint16_t(0), uint16_t(0), uint16_t(0), uint16_t(0), 0u, entry.localHeader);
        directory += entry.name;
    }
    const auto size = uint32_t(directory.size());
    appendBytes(directory, 0x06054B50u, uint16_t(0), uint16_t(0), uint16_t(entries.size()), uint16_t(entries.size()), size,
                uint32_t(out.size()), uint16_t(0));
    out.write(directory);
}
}

Result<void> PackUSDZ(std::vector<fs::path> files, const fs::path& usdz) {
    sortFilesUSDFirst(files);
    OutputFile out(usdz);
    std::vector<Entry> entries;
    for (const fs::path& file : files) {
        auto entry = writeLocalEntry(out, file);
        if (!entry) return entry.failure();
        entries.push_back(std::move(*entry));
    }
    writeCentralDirectory(out, entries);
    if (out.size() > limit) return Failure{"The model is too large for a USDZ package, which holds 4 GiB"};
    logFormat("[usdz] %llu bytes to %s", static_cast<unsigned long long>(out.size()), usdz.c_str());
    return out.commit();
}
