#include "core/exporters/SimpleObj.h"

#include "core/base/Log.h"
#include "core/exporters/StreamReader.h"

#include <algorithm>
#include <charconv>

Result<StreamReader> StreamReader::open(const std::filesystem::path& path, std::string delimiter, size_t chunkSize) {
    auto file = InputFile::open(path);
    if (!file) return file.failure();
    return StreamReader(std::move(*file), std::move(delimiter), chunkSize);
}

std::optional<std::string_view> StreamReader::nextLine() {
    size_t searched = begin_;
    for (;;) {
        const size_t found = buffer_.find(delimiter_, searched);
        if (found != std::string::npos) {
            const std::string_view line(buffer_.data() + begin_, found - begin_);
            begin_ = found + delimiter_.size();
            return line;
        }
        buffer_.erase(0, std::exchange(begin_, 0));
        const size_t held = buffer_.size();
        searched = held - std::min(held, delimiter_.size() - 1);
        buffer_.resize(held + chunkSize_);
        buffer_.resize(held + file_.readAt(position_, buffer_.data() + held, chunkSize_));
        position_ += buffer_.size() - held;
        if (buffer_.size() > held) continue;
        if (buffer_.empty()) return {};
        begin_ = held;
        return std::string_view(buffer_);
    }
}

namespace {
/// Reads numbers that blanks keep apart.
class LineReader {
public:
    explicit LineReader(std::string_view line) : next_(line.data()), end_(next_ + line.size()) {}
    bool number(float& value) {
        skipBlanks();
        return read(value);
    }
    /// "5", "5/6" or "5/6/7"; numbers begin with 1 in the file.
    bool corner(int& vertex, int& texcoord) {
        skipBlanks();
        int normal;
        texcoord = 0;
        if (!read(vertex) || vertex < 1) return false;
        if (next_ != end_ && *next_ == '/' && (++next_, !read(texcoord) || texcoord < 1)) return false;
        if (next_ != end_ && *next_ == '/' && (++next_, !read(normal))) return false;
        --vertex, --texcoord;
        return next_ == end_ || isBlank(*next_);
    }

private:
    static bool isBlank(char c) { return c == ' ' || c == '\t' || c == '\r'; }
    void skipBlanks() { while (next_ != end_ && isBlank(*next_)) ++next_; }
    bool read(auto& value) {
        auto [rest, error] = std::from_chars(next_, end_, value);
        next_ = rest;
        return error == std::errc();
    }
    const char* next_;
    const char* end_;
};
}

const char* SimpleObj::parseLine(std::string_view line) {
    if (line.starts_with("v ")) {
        LineReader numbers(line.substr(2));
        auto& vertex = vertices.emplace_back();
        if (!numbers.number(vertex[0]) || !numbers.number(vertex[1]) || !numbers.number(vertex[2])) return "A vertex needs three numbers";
    } else if (line.starts_with("vt ")) {
        LineReader numbers(line.substr(3));
        auto& uv = uvs.emplace_back();
        if (!numbers.number(uv[0]) || !numbers.number(uv[1])) return "A texture coordinate needs two numbers";
    } else if (line.starts_with("f ")) {
        LineReader corners(line.substr(2));
        Face& face = faces.emplace_back();
        if (!corners.corner(face.v1, face.vt1) || !corners.corner(face.v2, face.vt2) || !corners.corner(face.v3, face.vt3))
            return "A face needs three corners";
    }
    return nullptr;
}

bool SimpleObj::expandVerticesPerFace() {
    SimpleObj expanded;
    for (const Face& face : faces) {
        if (std::min({face.vt1, face.vt2, face.vt3}) < 0) return false;
        const int first = int(expanded.vertices.size());
        for (int v : {face.v1, face.v2, face.v3}) expanded.vertices.push_back(vertices[size_t(v)]);
        for (int vt : {face.vt1, face.vt2, face.vt3}) expanded.uvs.push_back(uvs[size_t(vt)]);
        expanded.faces.push_back({first, first + 1, first + 2, first, first + 1, first + 2});
    }
    *this = std::move(expanded);
    return true;
}

Result<SimpleObj> SimpleObj::read(const std::filesystem::path& path, bool verticesPerFace) {
    auto lines = StreamReader::open(path);
    if (!lines) return lines.failure();
    SimpleObj model;
    size_t number = 0;
    while (auto line = lines->nextLine()) {
        ++number;
        if (const char* reason = model.parseLine(*line))
            return Failure{"Can't read \"" + path.string() + "\": " + reason + " (line " + std::to_string(number) + ")"};
    }
    const int vertexCount = int(model.vertices.size()), uvCount = int(model.uvs.size());
    const bool valid = std::all_of(model.faces.begin(), model.faces.end(), [&](const Face& face) {
        return std::max({face.v1, face.v2, face.v3}) < vertexCount && std::max({face.vt1, face.vt2, face.vt3}) < uvCount;
    });
    if (!valid) return Failure{"\"" + path.string() + "\" is damaged: a face names a corner that isn't there"};
    if (verticesPerFace && !model.expandVerticesPerFace()) return Failure{"\"" + path.string() + "\" isn't textured everywhere"};
    logFormat(" Parsed OBJ with %zu faces, %zu verts, %zu uvs", model.faces.size(), model.vertices.size(), model.uvs.size());
    return model;
}

usd::Prim SimpleObj::makeGeometry() const {
    usd::Floats points, extent(6, 0.0f);
    usd::Integers corners;
    points.reserve(3 * vertices.size());
    corners.reserve(3 * faces.size());
    for (const auto& vertex : vertices)
        for (size_t axis = 0; axis < 3; ++axis) {
            const bool first = points.size() < 3;
            extent[axis] = first ? vertex[axis] : std::min(extent[axis], vertex[axis]);
            extent[axis + 3] = first ? vertex[axis] : std::max(extent[axis + 3], vertex[axis]);
            points.push_back(vertex[axis]);
        }
    for (const Face& face : faces) corners.insert(corners.end(), {face.v1, face.v2, face.v3});

    usd::Prim mesh{"Mesh", "default"};
    mesh.properties = {
        usd::Attribute{"bool", "doubleSided", true, true},
        usd::Attribute{"float3[]", "extent", false, std::move(extent)},
        usd::Attribute{"int[]", "faceVertexCounts", false, usd::Integers(faces.size(), 3)},
        usd::Attribute{"int[]", "faceVertexIndices", false, std::move(corners)},
        usd::Attribute{"point3f[]", "points", false, std::move(points)},
        usd::Attribute{"token", "subdivisionScheme", true, usd::Token{"none"}},
    };
    return mesh;
}
