#include "core/geometry/PlyFile.h"

#include "core/base/OutputFile.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstring>
#include <optional>
#include <sstream>

namespace {

static_assert(std::endian::native == std::endian::little);

enum class Type { Int8, Uint8, Int16, Uint16, Int32, Uint32, Float, Double };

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

struct Property {
    std::string name;
    Type type;
    std::optional<Type> count;  ///< of a list
};

struct Element {
    std::string name;
    size_t count = 0;
    std::vector<Property> properties;
};

/// Takes numbers from the file's body; `ok` turns false at its end.
class Body {
public:
    Body(std::string_view text, bool ascii, bool bigEndian) : at_(text.data()), end_(at_ + text.size()), ascii_(ascii), swap_(bigEndian) {}
    bool ok = true;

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

private:
    template <class T>
    double raw() {
        if (left() < sizeof(T)) return ok = false, 0;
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
        if (error != std::errc() && error != std::errc::result_out_of_range) return ok = false, 0;
        at_ = after;
        return value;
    }

    const char* at_;
    const char* end_;
    bool ascii_, swap_;
};

}

Result<PlyContent> readPly(const std::filesystem::path& path) {
    auto file = MappedFile::open(path);
    if (!file) return file.failure();
    const std::string_view text = file->text();
    auto damaged = [&] { return Failure{"\"" + path.filename().string() + "\" is not a complete PLY file"}; };

    const size_t headerEnd = text.find("end_header");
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
            auto type = typeNamed(list ? fourth : second), counted = typeNamed(third);
            if (elements.empty() || !type || (list && !counted)) return damaged();
            elements.back().properties.push_back({list ? fifth : third, *type, list ? counted : std::nullopt});
        }
    }
    if (format != "ascii" && format != "binary_little_endian" && format != "binary_big_endian") return damaged();

    PlyContent data;
    Body numbers(text.substr(body + 1), format == "ascii", format == "binary_big_endian");
    size_t vertices = 0;
    for (const Element& element : elements) {
        const bool vertex = element.name == "vertex", face = element.name == "face";
        // Where each property goes: 0 to 2 position, 3 to 5 normal, 6 to 8 colour.
        static const char* const names[] = {"x", "y", "z", "nx", "ny", "nz", "red", "green", "blue"};
        std::vector<int> places;
        bool has[9]{};
        for (const Property& property : element.properties) {
            int place = -1;
            for (int i = 0; vertex && i < 9; ++i) if (property.name == names[i]) place = i, has[i] = true;
            places.push_back(place);
        }
        const bool normals = has[3] && has[4] && has[5], colors = has[6] && has[7] && has[8];
        if (vertex && !(has[0] && has[1] && has[2])) return damaged();
        if (element.properties.empty()) continue;
        if (element.count > numbers.left()) return damaged();   // at least one byte each
        if (vertex) {
            vertices = element.count;
            data.points.reserve(vertices);
            if (normals) data.normals.reserve(vertices);
            if (colors) data.colors.reserve(vertices);
        }
        std::vector<uint32_t> corners;
        for (size_t i = 0; i < element.count && numbers.ok; ++i) {
            double values[9]{};
            for (size_t p = 0; p < element.properties.size(); ++p) {
                const Property& property = element.properties[p];
                if (property.count) {
                    const double count = numbers.next(*property.count);
                    if (!(count >= 0) || count > double(numbers.left())) return damaged();
                    const bool outline = face && (property.name == "vertex_indices" || property.name == "vertex_index");
                    corners.clear();
                    for (size_t k = 0; k < size_t(count); ++k) {
                        const double value = numbers.next(property.type);
                        if (!outline) continue;
                        if (!(value >= 0 && value < double(vertices))) return damaged();
                        corners.push_back(uint32_t(value));
                    }
                    for (size_t k = 2; k < corners.size(); ++k)
                        data.indices.insert(data.indices.end(), {corners[0], corners[k - 1], corners[k]});
                    continue;
                }
                double value = numbers.next(property.type);
                if (places[p] < 0) continue;
                if (places[p] >= 6)
                    value /= property.type == Type::Uint8 ? 255 : property.type == Type::Uint16 ? 65535 : 1;
                values[places[p]] = value;
            }
            if (!vertex) continue;
            data.points.emplace_back(values[0], values[1], values[2]);
            if (normals) data.normals.emplace_back(values[3], values[4], values[5]);
            if (colors) data.colors.emplace_back(values[6], values[7], values[8]);
        }
    }
    if (!numbers.ok) return damaged();
    return data;
}

Result<void> writePly(const std::filesystem::path& path, const std::vector<Eigen::Vector3d>& points, const std::vector<Eigen::Vector3d>& normals,
                      const std::vector<Eigen::Vector3d>& colors) {
    const bool hasNormals = !normals.empty(), hasColors = !colors.empty();
    std::string head = "ply\nformat binary_little_endian 1.0\nelement vertex " + std::to_string(points.size()) + "\nproperty double x\nproperty double y\nproperty double z\n";
    if (hasNormals) head += "property float nx\nproperty float ny\nproperty float nz\n";
    if (hasColors) head += "property uchar red\nproperty uchar green\nproperty uchar blue\n";
    OutputFile file(path);
    file.write(head + "end_header\n");
    const size_t size = 24 + (hasNormals ? 12 : 0) + (hasColors ? 3 : 0);
    std::string lines;
    for (size_t i = 0; i < points.size() && file.ok(); ++i) {
        const size_t at = lines.size();
        lines.resize(at + size);
        char* to = lines.data() + at;
        std::memcpy(to, points[i].data(), 24), to += 24;
        if (hasNormals) {
            const Eigen::Vector3f normal = normals[i].cast<float>();
            std::memcpy(to, normal.data(), 12), to += 12;
        }
        if (hasColors) for (double channel : colors[i]) *to++ = char(uint8_t(std::clamp(std::lround(channel * 255), 0L, 255L)));
        if (lines.size() > 1'000'000 || i + 1 == points.size()) file.write(lines), lines.clear();
    }
    return file.commit();
}
