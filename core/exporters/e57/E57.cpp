/*
 * Writes a point cloud as an E57 file with a header, a section of bit-packed points, a one-entry
 * index and an XML description. saveE57File works out the whole layout first, because the header
 * stores the positions and sizes of what follows it. Axis turns coordinates into integers, packet
 * and BitStream pack them, and PagedFile cuts all output into checksummed pages. Offsets are
 * computed without the checksums and go through physical where the file stores a position.
 * streamSizes, packet and prototype must agree on the fields and their order.
 */
#include "core/exporters/e57/E57.h"

#include "core/base/NumberText.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/exporters/ByteText.h"
#include "core/exporters/Checksum.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <ctime>

namespace {
constexpr uint64_t pageData = 1020, pageSize = 1024;

// Counts the four checksum bytes of each full page before the offset: logical 1100 lies 80 bytes
// into the second page, so it becomes 1024 + 80 = 1104.
uint64_t physical(uint64_t logical) { return logical / pageData * pageSize + logical % pageData; }

/// Cuts what is written into pages, each with its checksum behind it.
class PagedFile {
public:
    explicit PagedFile(OutputFile& file) : file_(file) {}
    // page_ holds fewer than 1020 bytes between calls, so each round takes at least one byte and
    // the loop ends.
    void write(std::string_view bytes) {
        while (!bytes.empty()) {
            const size_t count = std::min<size_t>(bytes.size(), pageData - page_.size());
            page_ += bytes.substr(0, count);
            bytes.remove_prefix(count);
            if (page_.size() == pageData) endPage();
        }
    }
    void finish() {
        if (page_.empty()) return;
        // Zeros fill the last page, so that the file's length is a multiple of 1024, as the
        // header's page count assumes.
        page_.resize(pageData);
        endPage();
    }

private:
    void endPage() {
        const uint32_t crc = CRC32C::checksum(0, page_.data(), page_.size());
        for (int shift = 24; shift >= 0; shift -= 8) page_ += char(crc >> shift);
        file_.write(page_);
        page_.clear();
    }
    OutputFile& file_;
    std::string page_;
};

/// The multiples of `scale` that a coordinate takes in the file.
struct Axis {
    float low, high;
    double scale;
    // Members initialise in the order of declaration, so these must stay behind low, high and
    // scale. With low -1, high 2 and scale 0.5 the multiples run from -2 to 4, and the range of 6
    // takes 3 bits. A flat axis takes 0 bits.
    int64_t minimum = multiple(low), maximum = multiple(high);
    int bits = int(std::bit_width(uint64_t(maximum - minimum)));

    int64_t multiple(float value) const { return int64_t(std::floor(value / scale + 0.5)); }
};

/// Integers of equal width, the first in the lowest bits.
class BitStream {
public:
    explicit BitStream(char* to) : to_(to) {}
    // The value must fit into `bits`: higher bits are not masked and would spill into the next
    // value. With 60 bits used, a 10-bit value puts its low 4 bits into this word and the other 6
    // into the next.
    void write(uint64_t value, int bits) {
        for (; bits; ) {
            const int count = std::min(bits, 64 - used_);
            word_ |= value << used_;
            used_ += count, bits -= count;
            // A shift of a 64-bit value by 64 is undefined, so that case gets its 0 directly.
            value = count < 64 ? value >> count : 0;
            if (used_ == 64) flush();
        }
    }
    void flush() {
        // Copies only the bytes begun, so a partial last word does not run past the length that
        // streamSizes gave the stream.
        std::memcpy(to_, &word_, size_t(used_ + 7) / 8);
        to_ += (used_ + 7) / 8;
        word_ = 0, used_ = 0;
    }

private:
    char* to_;
    uint64_t word_ = 0;
    int used_ = 0;
};

// A multiple of 8 points a packet, so that no field ends within a byte.
constexpr size_t pointsPerPacket = 1024;
constexpr size_t fields = 11;  // x, y, z; invalid state, row, column, return index, return count; red, green, blue

std::array<uint16_t, fields> streamSizes(const Axis (&axes)[3], size_t points) {
    // Entries 3, 6 and 7 stay 0, as prototype gives those fields equal limits and they need no
    // bits. For 1024 points and 20-bit axes, an axis takes 2560 bytes, row and column 128 each,
    // and a colour channel 4096.
    std::array<uint16_t, fields> sizes{};
    for (size_t i = 0; i < 3; ++i) sizes[i] = uint16_t((points * size_t(axes[i].bits) + 7) / 8);
    sizes[4] = sizes[5] = uint16_t((points + 7) / 8);
    for (size_t i = 8; i < fields; ++i) sizes[i] = uint16_t(4 * points);
    return sizes;
}

size_t packetSize(const Axis (&axes)[3], size_t points) {
    // The packet header and 11 lengths of two bytes make 28 bytes; the total is rounded up to a
    // multiple of 4.
    size_t size = 6 + 2 * fields;
    for (size_t stream : streamSizes(axes, points)) size += stream;
    return (size + 3) / 4 * 4;
}

std::string packet(const ColorPoint* points, size_t count, const Axis (&axes)[3]) {
    std::string bytes;
    bytes.reserve(packetSize(axes, count));
    appendBytes(bytes, uint8_t(1), uint8_t(0), uint16_t(packetSize(axes, count) - 1), uint16_t(fields));
    const auto sizes = streamSizes(axes, count);
    for (uint16_t size : sizes) appendBytes(bytes, size);
    size_t at = bytes.size();
    // The zeros from resize serve as the row and column bits and as padding; only coordinates and
    // colours are written over them.
    bytes.resize(packetSize(axes, count));
    for (size_t axis = 0; axis < 3; at += sizes[axis++]) {
        BitStream stream(&bytes[at]);
        for (size_t i = 0; i < count; ++i)
            stream.write(uint64_t(axes[axis].multiple(points[i].position[axis]) - axes[axis].minimum), axes[axis].bits);
        stream.flush();
    }
    at += sizes[4] + sizes[5];
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t i = 0; i < count; ++i, at += 4) putBytes(bytes, at, float(points[i].color[channel] / 255.0));
    return bytes;
}

// The elements of the text part.
std::string text(const char* name, const char* value) {
    return std::string("<") + name + " type=\"String\"><![CDATA[" + value + "]]></" + name + ">\n";
}
std::string number(const char* name, double value) {
    std::string element = std::string("<") + name + " type=\"Float\">";
    appendNumber(element, value);
    return element + "</" + name + ">\n";
}
std::string structure(const char* name, const std::string& children) {
    return std::string("<") + name + " type=\"Structure\">\n" + children + "</" + name + ">\n";
}
std::string integerField(const char* name, int low, int high) {
    // A low of 0 becomes an empty element, since an E57 number without text counts as 0.
    const std::string value = low ? ">" + std::to_string(low) + "</" + name + ">\n" : "/>\n";
    return std::string("<") + name + " type=\"Integer\" minimum=\"" + std::to_string(low) + "\" maximum=\"" + std::to_string(high) + "\"" + value;
}

// The fields must come in the order of the streams in packet. Each coordinate's own value is its
// minimum, because 0 may lie outside the range.
std::string prototype(const Axis (&axes)[3]) {
    std::string fields;
    for (int i = 0; i < 3; ++i) {
        const std::string name = std::string("cartesian") + "XYZ"[i], low = std::to_string(axes[i].minimum);
        fields += "<" + name + " type=\"ScaledInteger\" minimum=\"" + low + "\" maximum=\"" + std::to_string(axes[i].maximum) + "\" scale=\"";
        appendNumber(fields, axes[i].scale);
        fields += "\">" + low + "</" + name + ">\n";
    }
    fields += integerField("cartesianInvalidState", 0, 0) + integerField("rowIndex", 0, 1) + integerField("columnIndex", 0, 1) +
              integerField("returnIndex", 0, 0) + integerField("returnCount", 1, 1);
    for (const char* name : {"colorRed", "colorGreen", "colorBlue"})
        fields += std::string("<") + name + " type=\"Float\" precision=\"single\" minimum=\"0\" maximum=\"1\"/>\n";
    return structure("prototype", fields);
}

std::string document(const Axis (&axes)[3], uint64_t section, size_t count) {
    std::string bounds;
    for (int i = 0; i < 3; ++i) {
        const std::string axis(1, "xyz"[i]);
        bounds += number((axis + "Minimum").c_str(), axes[i].low) + number((axis + "Maximum").c_str(), axes[i].high);
    }
    const std::string origin = number("x", 0) + number("y", 0) + number("z", 0);
    const std::string scan =
        text("guid", "3F2504E0-4F89-11D3-9A0C-0305E82C3301") + "<points type=\"CompressedVector\" fileOffset=\"" + std::to_string(physical(section)) +
        "\" recordCount=\"" + std::to_string(count) + "\">\n" + prototype(axes) +
        "<codecs type=\"Vector\" allowHeterogeneousChildren=\"1\">\n</codecs>\n</points>\n" +
        structure("pose", structure("rotation", number("w", 1) + origin) + structure("translation", origin)) + text("name", "Orvalis") +
        text("description", "Result") + structure("cartesianBounds", bounds) + text("sensorVendor", "Unknown") + text("sensorModel", "Unknown") +
        text("sensorSerialNumber", "0001") + text("sensorHardwareVersion", "1.0") + text("sensorSoftwareVersion", "1.0") +
        text("sensorFirmwareVersion", "1.0");
    return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
           "<e57Root type=\"Structure\" xmlns=\"http://www.astm.org/COMMIT/E57/2010-e57-v1.0\">\n" +
           text("formatName", "ASTM E57 3D Imaging Data File") + text("guid", "3F2504E0-4F89-11D3-9A0C-0305E82C3300") +
           "<versionMajor type=\"Integer\">1</versionMajor>\n<versionMinor type=\"Integer\">0</versionMinor>\n" +
           text("coordinateMetadata", "Cartesian Coordinate System") +
           structure("creationDateTime", number("dateTimeValue", double(std::time(nullptr)))) +
           "<data3D type=\"Vector\" allowHeterogeneousChildren=\"1\">\n<vectorChild type=\"Structure\">\n" + scan +
           "</vectorChild>\n</data3D>\n<images2D type=\"Vector\" allowHeterogeneousChildren=\"1\">\n</images2D>\n</e57Root>\n";
}

Axis axisOf(const ColorCloud& cloud, int axis, double scale) {
    // The results are dereferenced, so the cloud must not be empty; saveE57File refuses that case
    // first.
    const auto [low, high] = std::minmax_element(cloud.begin(), cloud.end(), [=](const ColorPoint& a, const ColorPoint& b) {
        return a.position[axis] < b.position[axis];
    });
    return {low->position[axis], high->position[axis], scale};
}
}

Result<void> saveE57File(const std::filesystem::path& path, const ColorCloud& cloud, const float& scale) {
    if (cloud.empty()) return Failure{"There are no points to write"};
    const Axis axes[] = {axisOf(cloud, 0, scale), axisOf(cloud, 1, scale), axisOf(cloud, 2, scale)};
    // Below 1e15 multiples an axis needs at most 50 bits, so its stream in a full packet is at
    // most 6400 bytes and fits the 16-bit lengths. The negated comparison also refuses a NaN
    // difference.
    for (const Axis& axis : axes)
        if (!(double(axis.high) / scale - double(axis.low) / scale < 1e15)) return Failure{"The cloud is too large for E57"};

    const size_t fullPackets = cloud.size() / pointsPerPacket, rest = cloud.size() % pointsPerPacket, packets = fullPackets + (rest > 0);
    constexpr uint64_t section = 48, firstPacket = section + 32;
    const uint64_t index = firstPacket + fullPackets * packetSize(axes, pointsPerPacket) + (rest ? packetSize(axes, rest) : 0);
    const uint64_t xmlStart = index + 32;
    const std::string xml = document(axes, section, cloud.size());
    const uint64_t pages = (xmlStart + xml.size() + pageData - 1) / pageData;

    OutputFile file(path);
    PagedFile paged(file);
    std::string head = "ASTM-E57";
    // The signature and these values make 48 bytes and the next line adds 32, which section and
    // firstPacket count on. Lengths of the text and the section are logical, while positions and
    // the file's length are physical.
    appendBytes(head, 1u, 0u, pages * pageSize, physical(xmlStart), uint64_t(xml.size()), pageSize);
    appendBytes(head, uint64_t(1), xmlStart - section, physical(firstPacket), physical(index));
    paged.write(head);

    constexpr size_t batch = 256;
    std::vector<std::string> ready(batch);
    // At most 256 packets are held at a time. Each is built in its own slot, so their order of
    // completion does not matter, but they are written in sequence.
    for (size_t begin = 0; begin < packets && file.ok(); begin += batch) {
        const size_t count = std::min(batch, packets - begin);
        parallelFor(count, [&](size_t i) {
            const size_t first = (begin + i) * pointsPerPacket;
            ready[i] = packet(&cloud[first], std::min(pointsPerPacket, cloud.size() - first), axes);
        }, 4);
        for (size_t i = 0; i < count; ++i) paged.write(ready[i]);
    }
    std::string indexPacket;
    // These values make 32 bytes, with the length stored less one. The only entry says that record
    // 0 starts in the first packet.
    appendBytes(indexPacket, uint16_t(0), uint16_t(31), uint16_t(1), uint16_t(0), uint64_t(0), uint64_t(0), physical(firstPacket));
    paged.write(indexPacket);
    paged.write(xml);
    paged.finish();
    return file.commit();
}
