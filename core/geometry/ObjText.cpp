#include "core/geometry/ObjText.h"

#include "core/base/NumberText.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/base/TextLines.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <unordered_map>

namespace {
// Every line that these functions see ends in a line feed, so they need no other bound.

constexpr double powers[] = {1e0, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9,
                             1e10, 1e11, 1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18, 1e19};

bool isBlank(char c) { return c == ' ' || c == '\t' || c == '\r'; }
bool isDigit(char c) { return unsigned(c - '0') < 10; }

const char* skipBlanks(const char* p) {
    while (isBlank(*p)) ++p;
    return p;
}

const char* nextLine(const char* p) {
    return *p == '\n' ? p + 1 : static_cast<const char*>(rawmemchr(p, '\n')) + 1;
}

/// A run of whole lines with the numbers of what stands before it.
struct Slice {
    std::string_view lines;
    size_t vertices = 0, texcoords = 0, triangles = 0, faceLines = 0;

    const char* error = nullptr;  ///< the first bad line
    std::string reason;
    std::vector<std::pair<size_t, std::string_view>> materials;  ///< by the triangle that they begin with
    std::string_view materialLibrary;
};

size_t countCorners(const char*& p) {
    size_t corners = 0;
    for (;;) {
        p = skipBlanks(p);
        if (*p == '\n' || *p == '#') return corners;
        ++corners;
        while (!isBlank(*p) && *p != '\n') ++p;
    }
}

void count(Slice& slice, bool corners) {
    const char* end = slice.lines.data() + slice.lines.size();
    for (const char* p = slice.lines.data(); p != end; p = nextLine(p)) {
        p = skipBlanks(p);
        if (*p == 'v') {
            slice.vertices += p[1] == ' ' || p[1] == '\t';
            slice.texcoords += p[1] == 't';
        } else if (*p == 'f' && (p[1] == ' ' || p[1] == '\t')) {
            ++slice.faceLines;
            if (corners) slice.triangles += std::max<size_t>(countCorners(++p), 2) - 2;
        }
    }
}

std::string_view restOfLine(const char* p) {
    p = skipBlanks(p);
    const char* end = static_cast<const char*>(rawmemchr(p, '\n'));
    while (end != p && isBlank(end[-1])) --end;
    return {p, size_t(end - p)};
}

const char* parseInteger(const char* p, int64_t& value) {
    bool negative = *p == '-';
    p += negative;
    int64_t parsed = 0;
    for (; isDigit(*p); ++p) parsed = std::min<int64_t>(parsed * 10 + (*p - '0'), int64_t(1) << 40);
    value = negative ? -parsed : parsed;
    return p;
}

/// Fills the arrays of the whole mesh from one slice.
class SliceParser {
public:
    SliceParser(Slice& slice, size_t triangleEnd, SimpleObjMesh& mesh, ObjKeep keep)
        : slice_(slice), mesh_(mesh), keep_(keep), vertex_(slice.vertices), texcoord_(slice.texcoords),
          triangle_(slice.triangles), triangleEnd_(triangleEnd) {}

    void parse() {
        const char* end = slice_.lines.data() + slice_.lines.size();
        for (const char* p = slice_.lines.data(); p != end; p = nextLine(p)) {
            const char* line = p;
            p = skipBlanks(p);
            if (*p == 'v' && (p[1] == ' ' || p[1] == '\t')) {
                float* to = &mesh_.positions[3 * vertex_++];
                p = obj_parse_float(obj_parse_float(obj_parse_float(p + 1, to[0]), to[1]), to[2]);
            } else if (*p == 'f' && (p[1] == ' ' || p[1] == '\t')) {
                if (!face(++p)) {
                    slice_.error = line;
                    return;
                }
            } else if (keep_.texcoords && *p == 'v' && p[1] == 't') {
                float* to = &mesh_.texcoords[2 * texcoord_++];
                p = obj_parse_float(obj_parse_float(p + 2, to[0]), to[1]);
            } else if (keep_.materials && std::strncmp(p, "usemtl", 6) == 0 && isBlank(p[6])) {
                slice_.materials.emplace_back(triangle_, restOfLine(p + 6));
            } else if (keep_.materials && std::strncmp(p, "mtllib", 6) == 0 && isBlank(p[6])) {
                slice_.materialLibrary = restOfLine(p + 6);
            }
        }
    }

private:
    bool fail(std::string reason) {
        slice_.reason = std::move(reason);
        return false;
    }

    bool face(const char*& p) {
        uint32_t first = 0, previous = 0;
        size_t corners = 0;
        for (p = skipBlanks(p); *p != '\n' && *p != '#'; p = skipBlanks(p)) {
            uint32_t corner;
            if (!vertexNumber(p, corner)) return false;
            if (++corners == 1) first = corner;
            if (corners > 2) {
                if (triangle_ == triangleEnd_) return fail("The face changed while it was read");
                uint32_t* to = &mesh_.indices[3 * triangle_++];
                to[0] = first, to[1] = previous, to[2] = corner;
            }
            previous = corner;
        }
        return corners >= 3 || fail("A face needs three corners");
    }

    bool vertexNumber(const char*& p, uint32_t& index) {
        int64_t number = 0, texture = 0, normal = 0;
        p = parseInteger(p, number);
        if (*p == '/') p = parseInteger(p + 1, texture);
        if (*p == '/') p = parseInteger(p + 1, normal);
        if (!isBlank(*p) && *p != '\n') return fail("Not a face");
        if (keep_.texcoords && texture >= 1 && texture != number)
            return fail("Bad index: texture coordinates must be numbered like the vertices");
        int64_t zeroBased = number > 0 ? number - 1 : int64_t(vertex_) + number;
        if (number == 0 || zeroBased < 0 || size_t(zeroBased) >= mesh_.numVertices())
            return fail("Bad index: no vertex has the number " + std::to_string(number));
        index = uint32_t(zeroBased);
        return true;
    }

    Slice& slice_;
    SimpleObjMesh& mesh_;
    ObjKeep keep_;
    size_t vertex_, texcoord_, triangle_, triangleEnd_;
};

/// The text cut at line ends. `lastLine` keeps a last line that lacks its line feed.
std::vector<Slice> sliced(std::string_view text, std::string& lastLine) {
    constexpr size_t size = 1 << 20;
    std::vector<Slice> slices;
    size_t end = text.rfind('\n') + 1;  // npos + 1 is 0
    for (size_t begin = 0; begin < end;) {
        size_t next = begin + size < end ? text.find('\n', begin + size) + 1 : end;
        slices.emplace_back().lines = text.substr(begin, next - begin);
        begin = next;
    }
    if (end < text.size()) {
        lastLine.assign(text.substr(end)).push_back('\n');
        slices.emplace_back().lines = lastLine;
    }
    return slices;
}

/// Turns the counts of each slice into those before it and returns the totals.
Slice sumBefore(std::vector<Slice>& slices) {
    Slice total;
    for (Slice& slice : slices)
        for (auto member : {&Slice::vertices, &Slice::texcoords, &Slice::triangles, &Slice::faceLines})
            total.*member += std::exchange(slice.*member, total.*member);
    return total;
}

size_t lineNumber(const std::vector<Slice>& slices, const Slice& bad) {
    size_t line = 1;
    for (const Slice& slice : slices) {
        const char* end = &slice == &bad ? bad.error : slice.lines.data() + slice.lines.size();
        line += size_t(std::count(slice.lines.data(), end, '\n'));
        if (&slice == &bad) break;
    }
    return line;
}

void collectMaterials(const std::vector<Slice>& slices, ObjText& content) {
    std::unordered_map<std::string_view, int32_t> numbers;
    auto fillUpTo = [&, material = int32_t(-1), from = size_t(0)](size_t triangle, int32_t next) mutable {
        std::fill(content.faceMaterials.begin() + long(from), content.faceMaterials.begin() + long(triangle), material);
        from = triangle, material = next;
    };
    for (const Slice& slice : slices) {
        if (!slice.materialLibrary.empty()) content.materialLibrary = slice.materialLibrary;
        for (auto [triangle, name] : slice.materials) {
            auto [entry, isNew] = numbers.emplace(name, int32_t(numbers.size()));
            if (isNew) content.materialNames.emplace_back(name);
            content.faceMaterials.resize(content.mesh.numFaces());
            fillUpTo(triangle, entry->second);
        }
    }
    fillUpTo(content.faceMaterials.size(), -1);
}

Result<void> write(const std::filesystem::path& path, const SimpleObjMesh& mesh, const ObjText* materials,
                   const ObjStyle& style) {
    const bool textured = !mesh.texcoords.empty() && mesh.isTextured();
    const bool hasMaterials = materials && !materials->faceMaterials.empty();
    OutputFile file(path);
    file.write(style.head);
    if (materials && !materials->materialLibrary.empty()) file.write("mtllib " + materials->materialLibrary + "\n");
    writeLines(file, mesh.numVertices(), [&](std::string& text, size_t begin, size_t end) {
        for (size_t i = begin; i < end; ++i) {
            text += 'v';
            for (int axis = 0; axis < 3; ++axis) {
                text += ' ';
                float value = mesh.positions[3 * i + size_t(axis)];
                if (style.numbers == ObjNumbers::SixDigits) appendGeneral(text, value);
                else appendFixed(text, value, 3);
            }
            text += '\n';
        }
    });
    writeLines(file, textured ? mesh.numVertices() : 0, [&](std::string& text, size_t begin, size_t end) {
        for (size_t i = begin; i < end; ++i) {
            text += "vt ";
            appendFixed(text, mesh.texcoords[2 * i], 4);
            text += ' ';
            appendFixed(text, mesh.texcoords[2 * i + 1], 4);
            text += '\n';
        }
    });
    file.write(style.separator);
    writeLines(file, mesh.numFaces(), [&](std::string& text, size_t begin, size_t end) {
        for (size_t i = begin; i < end; ++i) {
            if (hasMaterials) {
                int32_t material = materials->faceMaterials[i];
                if (material >= 0 && material != (i ? materials->faceMaterials[i - 1] : -1))
                    text += "usemtl " + materials->materialNames[size_t(material)] + "\n";
            }
            text += 'f';
            for (int corner = 0; corner < 3; ++corner) {
                text += ' ';
                long long number = mesh.indices[3 * i + size_t(corner)] + 1LL;
                appendNumber(text, number);
                if (textured) text += '/', appendNumber(text, number);
            }
            text += '\n';
        }
    });
    return file.commit();
}
}

const char* obj_parse_float(const char* p, float& result) {
    p = skipBlanks(p);
    bool negative = *p == '-';
    if (*p == '-' || *p == '+') ++p;

    constexpr uint64_t full = (std::numeric_limits<uint64_t>::max() - 9) / 10;
    uint64_t digits = 0;
    double scale = 1;  // of integer digits beyond those that fit
    for (; isDigit(*p); ++p) {
        if (digits <= full) digits = digits * 10 + unsigned(*p - '0');
        else scale *= 10;
    }
    int decimals = 0;
    if (*p == '.') {
        for (++p; isDigit(*p); ++p)
            if (digits <= full && scale == 1 && decimals < 19) digits = digits * 10 + unsigned(*p - '0'), ++decimals;
    }
    double value = double(digits) * scale / powers[decimals];
    if (*p == 'e' || *p == 'E') {
        ++p;
        bool shrinks = *p == '-';
        if (*p == '-' || *p == '+') ++p;
        int exponent = 0;
        for (; isDigit(*p); ++p) exponent = std::min(exponent * 10 + (*p - '0'), 1000);
        if (exponent > 19) value = 0;
        else value = shrinks ? value / powers[exponent] : value * powers[exponent];
    }
    result = float(negative ? -value : value);
    return p;
}

Result<ObjText> parseObj(std::string_view text, ObjKeep keep) {
    std::string lastLine;
    std::vector<Slice> slices = sliced(text, lastLine);
    parallelFor(slices.size(), [&](size_t i) { count(slices[i], true); });
    Slice total = sumBefore(slices);
    if (total.vertices > std::numeric_limits<uint32_t>::max()) return Failure{"The mesh has too many vertices"};

    ObjText content;
    SimpleObjMesh& mesh = content.mesh;
    parallelResize(mesh.positions, total.vertices * 3);
    parallelResize(mesh.indices, total.triangles * 3);
    if (keep.texcoords) mesh.texcoords.resize(total.texcoords * 2);
    parallelFor(slices.size(), [&](size_t i) {
        size_t triangleEnd = i + 1 < slices.size() ? slices[i + 1].triangles : total.triangles;
        SliceParser(slices[i], triangleEnd, mesh, keep).parse();
    });
    for (const Slice& slice : slices)
        if (slice.error) return Failure{slice.reason + " (line " + std::to_string(lineNumber(slices, slice)) + ")"};
    if (keep.materials) collectMaterials(slices, content);
    return content;
}

Result<ObjText> readObj(const std::filesystem::path& path, ObjKeep keep) {
    auto file = MappedFile::open(path);
    if (!file) return file.failure();
    auto content = parseObj(file->text(), keep);
    if (!content) return Failure{"Can't read \"" + path.string() + "\": " + content.reason()};
    return content;
}

Result<void> writeObj(const std::filesystem::path& path, const SimpleObjMesh& mesh, const ObjStyle& style) {
    return write(path, mesh, nullptr, style);
}

Result<void> writeObj(const std::filesystem::path& path, const ObjText& content, const ObjStyle& style) {
    return write(path, content.mesh, &content, style);
}

uint64_t simple_obj_count(const char* path) {
    auto file = MappedFile::open(path);
    if (!file) return 0;
    std::string lastLine;
    std::vector<Slice> slices = sliced(file->text(), lastLine);
    parallelFor(slices.size(), [&](size_t i) { count(slices[i], false); });
    Slice total = sumBefore(slices);
    return uint64_t(total.faceLines) << 32 | uint32_t(total.vertices);
}
