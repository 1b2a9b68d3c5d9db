/*
 * Reads PLY files into points, normals, colours and triangles, and writes clouds back. The header
 * becomes a list of elements with their properties, and `arrange` gives each property that matters
 * a place in a small array of numbers. A Body then walks through the data in the order of the
 * header, so even unused elements must be read to reach the next one. Vertices whose entries all
 * have the same byte size are read in parallel, everything else one after the other. The end of
 * the data shows in `ok`, a bad list in the result of `take`, and readPly turns either into a
 * failure.
 */
#include "core/geometry/PlyFile.h"

#include "core/base/Parallel.h"
#include "core/base/TextLines.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstring>
#include <optional>
#include <sstream>
#include <utility>

namespace {

// Only big-endian files have their bytes swapped on reading, and writePly copies numbers straight
// from memory; both rely on this.
static_assert(std::endian::native == std::endian::little);

enum class Type { Int8, Uint8, Int16, Uint16, Int32, Uint32, Float, Double };
// Indexed by Type, so the order has to match the enum.
constexpr size_t sizes[] = {1, 1, 2, 2, 4, 4, 4, 8};

std::optional<Type> typeNamed(const std::string& name) {
    if (name == "char" || name == "int8") return Type::Int8;
    if (name == "uchar" || name == "uint8") return Type::Uint8;
    if (name == "short" || name == "int16") return Type::Int16;
    if (name == "ushort" || name == "uint16") return Type::Uint16;
    if (name == "int" || name == "int32") return Type::Int32;
    if (name == "uint" || name == "uint32") return Type::Uint32;
    if (name == "float" || name == "float32") return Type::Float;
    if (name == "double" || name == "float64") return Type::Double;
    return {};
}

/// Where a property of a vertex goes: 0 to 2 position, 3 to 5 normal, 6 to 8 colour.
constexpr const char* places[] = {"x", "y", "z", "nx", "ny", "nz", "red", "green", "blue"};
// Both are negative, so that `place >= 0` picks out just the numbers to store.
constexpr int nowhere = -1, outline = -2;

struct Property {
    std::string name;
    Type type;
    // The type of the length in front of the entries; empty for a single value.
    std::optional<Type> count;  ///< of a list
    int place = nowhere;
    double scale = 1;
};

struct Element {
    std::string name;
    size_t count = 0;
    std::vector<Property> properties;

    /// Whether it has this place and the two after it.
    bool has(int first) const {
        // Normals or colours count only when all three parts are there.
        for (int place = first; place < first + 3; ++place)
            if (std::none_of(properties.begin(), properties.end(), [&](const Property& property) { return property.place == place; })) return false;
        return true;
    }
    /// Finds the places of the properties that count.
    void arrange() {
        for (Property& property : properties) {
            if (name == "face" && property.count && (property.name == "vertex_indices" || property.name == "vertex_index")) property.place = outline;
            // Other elements may also have a property called x. It must stay `nowhere`, because
            // readPly reads those elements without an array to store into.
            if (name != "vertex" || property.count) continue;
            const auto place = std::find(std::begin(places), std::end(places), property.name);
            if (place == std::end(places)) continue;
            property.place = int(place - places);
            const bool isReal = property.type == Type::Float || property.type == Type::Double;
            // Brings real colours from 0 to 1, and 16-bit ones from 0 to 65535, to the range of a
            // byte: 65535 / 257 is 255.
            if (property.place >= 6) property.scale = isReal ? 255 : property.type == Type::Uint16 ? 1 / 257. : 1;   // to bytes
        }
    }
};

/// Takes numbers from the file's body; `ok` turns false at its end.
class Body {
public:
    // Keeps pointers into the text without owning it, so the mapped file has to outlive the reader
    // and its copies.
    Body(std::string_view text, bool ascii, bool bigEndian) : at_(text.data()), end_(at_ + text.size()), ascii_(ascii), swap_(bigEndian) {}
    bool ok = true;

    // A double holds each of these types exactly, 32-bit integers included. Past the end it gives
    // 0 and clears `ok`, so callers check `ok` before using what they got.
    double next(Type type) {
        if (ascii_) return word();
        switch (type) {
            case Type::Int8: return raw<int8_t>();
            case Type::Uint8: return raw<uint8_t>();
            case Type::Int16: return raw<int16_t>();
            case Type::Uint16: return raw<uint16_t>();
            case Type::Int32: return raw<int32_t>();
            case Type::Uint32: return raw<uint32_t>();
            case Type::Float: return raw<float>();
            case Type::Double: return raw<double>();
        }
        return 0;
    }
    size_t left() const { return size_t(end_ - at_); }

    /// Takes one entry of an element: its numbers by place, and the corners of a face. False for a senseless list.
    bool take(const Element& element, double* values, std::vector<uint32_t>& corners, size_t vertices) {
        corners.clear();
        for (const Property& property : element.properties) {
            if (!property.count) {
                const double value = next(property.type);
                // `values` may be null as long as no property of the element has a place.
                if (property.place >= 0) values[property.place] = value * property.scale;
                continue;
            }
            const double count = next(*property.count);
            // An entry takes at least one byte, so a longer count cannot be true; without this
            // bound a damaged one could keep the loop running for ages. The negated test also
            // refuses NaN.
            if (!(count >= 0) || count > double(left())) return false;
            for (size_t k = 0; k < size_t(count); ++k) {
                const double value = next(property.type);
                // Entries of other lists are dropped, but only after reading them, as the position
                // has to move past them.
                if (property.place != outline) continue;
                // Corners must name vertices already read. With `vertices` at 0, as when faces
                // come first in the file, any corner is refused.
                if (!(value >= 0 && value < double(vertices))) return false;
                corners.push_back(uint32_t(value));
            }
        }
        return true;
    }

    /// How many bytes every entry of an element has; 0 if they differ.
    size_t stride(const Element& element) const {
        // Three floats and three bytes of colour give 15. Text and lists have no fixed size, so
        // they give 0.
        size_t sum = 0;
        for (const Property& property : element.properties) {
            if (ascii_ || property.count) return 0;
            sum += sizes[size_t(property.type)];
        }
        return sum;
    }
    // The copy has its own position and its own `ok`, so several threads can read at once.
    Body from(size_t byte) const {
        Body later = *this;
        later.at_ += byte;
        return later;
    }

private:
    template <class T>
    double raw() {
        if (left() < sizeof(T)) return ok = false, 0;
        // The number may start at any address, so it is copied out before being interpreted.
        char bytes[sizeof(T)];
        std::memcpy(bytes, at_, sizeof(T));
        at_ += sizeof(T);
        if (swap_) std::reverse(bytes, bytes + sizeof(T));
        return double(std::bit_cast<T>(bytes));
    }
    double word() {
        while (at_ < end_ && static_cast<unsigned char>(*at_) <= ' ') ++at_;
        double value = 0;
        auto [after, error] = std::from_chars(at_, end_, value);
        // A number too large or too small for a double is skipped and counts as 0, as from_chars
        // leaves `value` untouched then. Only something that isn't a number ends the reading.
        if (error != std::errc() && error != std::errc::result_out_of_range) return ok = false, 0;
        at_ = after;
        return value;
    }

    const char* at_;
    const char* end_;
    bool ascii_, swap_;
};

/// The origin that suits the points: near most of the first thousand, as some may lie at absurd places.
Eigen::Vector3d originOf(Body numbers, const Element& element) {
    std::vector<double> coordinates[3];
    std::vector<uint32_t> corners;
    for (size_t i = 0; i < std::min<size_t>(element.count, 1000); ++i) {
        double values[9]{};
        if (!numbers.take(element, values, corners, 0) || !numbers.ok) break;
        // NaN would break the ordering that nth_element needs.
        for (int k = 0; k < 3; ++k) if (std::isfinite(values[k])) coordinates[k].push_back(values[k]);
    }
    Eigen::Vector3d middle = Eigen::Vector3d::Zero();
    for (int k = 0; k < 3; ++k) {
        if (coordinates[k].empty()) continue;
        const auto half = coordinates[k].begin() + long(coordinates[k].size() / 2);
        // The median of each axis: up to half of the sample can lie far off without dragging it
        // along, as it would a mean.
        std::nth_element(coordinates[k].begin(), half, coordinates[k].end());
        middle[k] = *half;
    }
    return originNear(middle);
}

/// False for a senseless or truncated file.
bool takeVertices(Body& numbers, const Element& element, PlyContent& data) {
    const bool normals = element.has(3), colors = element.has(6);
    const size_t stride = numbers.stride(element);
    // Dividing instead of multiplying keeps an absurd count from overflowing. Once this holds,
    // every entry of fixed size is known to be there in full.
    if (stride && numbers.left() / stride < element.count) return false;
    // Coordinates stored as floats gain nothing from another origin. Doubles and text may carry
    // more digits than a float keeps: near 500000 its steps are 1/32. Text and entries with lists
    // have no stride and so get an origin as well.
    const bool onlyFloats = stride && std::all_of(element.properties.begin(), element.properties.end(), [](const Property& p) { return p.place < 0 || p.place > 2 || p.type == Type::Float; });
    if (!onlyFloats) data.origin = originOf(numbers, element);
    data.points.resize(element.count);
    if (normals) data.normals.resize(element.count);
    if (colors) data.colors.resize(element.count);
    // Fills only the entries from `begin` to `end` of arrays already at full size, so threads with
    // separate ranges don't meet.
    auto takeSome = [&](Body& from, size_t begin, size_t end) {
        std::vector<uint32_t> corners;
        for (size_t i = begin; i < end; ++i) {
            double values[9]{};
            if (!from.take(element, values, corners, 0) || !from.ok) return false;
            // The origin is subtracted in double precision; casting first would lose the digits it
            // is there to save.
            data.points[i] = (Eigen::Vector3d::Map(values) - data.origin).cast<float>();
            if (normals) data.normals[i] = Eigen::Vector3d::Map(values + 3).cast<float>();
            // Rounds and clamps to a byte: 127.5 becomes 128, 300 becomes 255, and negative
            // numbers or NaN become 0.
            if (colors) for (size_t k = 0; k < 3; ++k) data.colors[i][k] = uint8_t(values[6 + k] > 0 ? std::min(values[6 + k], 255.) + 0.5 : 0);
        }
        return true;
    };
    // Where sizes vary, the start of an entry is known only after reading the one before.
    if (!stride) return takeSome(numbers, 0, element.count);
    parallelRanges(element.count, 1 << 14, [&](size_t begin, size_t end) {
        Body part = numbers.from(begin * stride);
        // The result can be dropped: the size was checked above, and entries with a stride hold no
        // lists that could be senseless.
        takeSome(part, begin, end);
    });
    // The threads moved only their copies, so the caller's reader is set behind the vertices for
    // the next element.
    numbers = numbers.from(element.count * stride);
    return true;
}

}

Result<PlyContent> readPly(const std::filesystem::path& path) {
    auto file = MappedFile::open(path);
    if (!file) return file.failure();
    const std::string_view text = file->text();
    auto damaged = [&] { return Failure{"\"" + path.filename().string() + "\" is not a complete PLY file"}; };

    const size_t headerEnd = text.find("end_header");
    // The data starts after the line break, which also covers headers whose lines end in a
    // carriage return and a line feed.
    const size_t body = headerEnd == text.npos ? text.npos : text.find('\n', headerEnd);
    if (!text.starts_with("ply") || body == text.npos) return damaged();
    std::istringstream header{std::string(text.substr(0, headerEnd))};
    std::vector<Element> elements;
    std::string line, format;
    while (std::getline(header, line)) {
        std::istringstream words(line);
        std::string first, second, third, fourth, fifth;
        words >> first >> second >> third >> fourth >> fifth;
        if (first == "format") format = second;
        else if (first == "element") {
            size_t count = 0;
            if (std::from_chars(third.data(), third.data() + third.size(), count).ec != std::errc()) return damaged();
            elements.push_back({second, count, {}});
        } else if (first == "property") {
            const bool list = second == "list";
            // In "property list uchar int vertex_indices" the third word is the type of the
            // length, the fourth that of the entries and the fifth the name; in "property float x"
            // the second is the type and the third the name.
            auto type = typeNamed(list ? fourth : second), counted = typeNamed(third);
            if (elements.empty() || !type || (list && !counted)) return damaged();
            elements.back().properties.push_back({list ? fifth : third, *type, list ? counted : std::nullopt});
        }
    }
    if (format != "ascii" && format != "binary_little_endian" && format != "binary_big_endian") return damaged();

    PlyContent data;
    Body numbers(text.substr(body + 1), format == "ascii", format == "binary_big_endian");
    bool hasVertices = false;
    for (Element& element : elements) {
        element.arrange();
        const bool vertex = element.name == "vertex";
        // Refuses vertices without a full position, and a second vertex element, which would
        // overwrite the first.
        if (vertex && (!element.has(0) || std::exchange(hasVertices, true))) return damaged();
        // Such an element takes up no bytes, so its count must not reach the check below.
        if (element.properties.empty()) continue;
        // Also bounds the memory that takeVertices reserves by the size of the file, whatever the
        // header claims.
        if (element.count > numbers.left()) return damaged();   // at least one byte each
        if (vertex) {
            if (!takeVertices(numbers, element, data)) return damaged();
            continue;
        }
        std::vector<uint32_t> corners;
        for (size_t i = 0; i < element.count && numbers.ok; ++i) {
            if (!numbers.take(element, nullptr, corners, data.points.size())) return damaged();
            // Corners 0, 1, 2, 3 give the triangles 0 1 2 and 0 2 3; fewer than three corners give
            // none.
            for (size_t k = 2; k < corners.size(); ++k)
                data.indices.insert(data.indices.end(), {corners[0], corners[k - 1], corners[k]});
        }
    }
    if (!numbers.ok) return damaged();
    return data;
}

Result<void> writePly(const std::filesystem::path& path, const CloudPoints& cloud) {
    // With an origin of exactly zero the floats are already the full coordinates; otherwise
    // positions are written as doubles with the origin added. Normals and colours, unless empty,
    // must be as many as the points.
    const bool hasNormals = !cloud.normals.empty(), hasColors = !cloud.colors.empty(), isNear = cloud.origin.isZero(0);
    std::string head = "ply\nformat binary_little_endian 1.0\nelement vertex " + std::to_string(cloud.points.size()) + "\n";
    for (const char* axis : {"x", "y", "z"}) head += std::string(isNear ? "property float " : "property double ") + axis + "\n";
    if (hasNormals) head += "property float nx\nproperty float ny\nproperty float nz\n";
    if (hasColors) head += "property uchar red\nproperty uchar green\nproperty uchar blue\n";
    OutputFile file(path);
    file.write(head + "end_header\n");
    writeLines(file, cloud.points.size(), [&](std::string& bytes, size_t begin, size_t end) {
        // Appends three numbers as they lie in memory. Types and order have to match the header
        // above: position, normal, colour, or 27 bytes for a near point with all three.
        auto add = [&](const auto* values) { bytes.append(reinterpret_cast<const char*>(values), 3 * sizeof *values); };
        for (size_t i = begin; i < end; ++i) {
            if (isNear) add(cloud.points[i].data());
            else add(cloud.point(i).eval().data());
            if (hasNormals) add(cloud.normals[i].data());
            if (hasColors) add(cloud.colors[i].data());
        }
    });
    return file.commit();
}
