#include "core/geometry/ObjText.h"

#include "core/base/NumberText.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/base/TextLines.h"
#include "core/geometry/ObjMaterials.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <limits>
#include <stdexcept>
#include <unordered_map>

namespace {
constexpr uint32_t none = ~0u, unused = none - 1;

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

/// NaN for "nan" and "inf".
const char* parseDouble(const char* p, double& result) {
    p = skipBlanks(p);
    bool negative = *p == '-';
    if (*p == '-' || *p == '+') ++p;
    if (const char first = char(*p | 0x20); first == 'n' || first == 'i') {
        while (!isBlank(*p) && *p != '\n') ++p;
        result = NAN;
        return p;
    }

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
    result = negative ? -value : value;
    return p;
}

/// Text in pieces that any thread may fetch.
struct Source {
    uint64_t size;
    std::function<size_t(uint64_t position, char* to, size_t size)> readAt;

    static constexpr uint64_t pieceSize = 1 << 18;
    size_t pieces() const { return size_t((size + pieceSize - 1) / pieceSize); }

    /// The lines that begin in the piece, each with its line feed. They live in `buffer`.
    std::string_view lines(size_t piece, std::string& buffer) const {
        const uint64_t from = piece * pieceSize, until = std::min(size, from + pieceSize);
        const uint64_t start = from - (piece > 0);  // a line feed there begins our first line
        auto extend = [&](uint64_t count) {
            size_t before = buffer.size();
            buffer.resize(before + size_t(std::min(count, size - start - before)));
            if (readAt(start + before, buffer.data() + before, buffer.size() - before) != buffer.size() - before)
                throw std::runtime_error("The file can't be read to its end");
            if (std::memchr(buffer.data() + before, 0, buffer.size() - before)) throw std::runtime_error("It isn't text");
            return buffer.size() > before;
        };
        buffer.clear();
        extend(until - start + 200);
        size_t last = size_t(until - 1 - start), begin = 0;
        if (piece > 0) {
            begin = buffer.find('\n') + 1;
            if (begin == 0 || begin > last) return {};
        }
        size_t end = buffer.find('\n', last);
        for (size_t seen = buffer.size(); end == buffer.npos && extend(pieceSize); seen = buffer.size()) end = buffer.find('\n', seen);
        if (end == buffer.npos) end = buffer.size(), buffer += '\n';
        return std::string_view(buffer).substr(begin, end + 1 - begin);
    }
};

/// What a piece holds, or all pieces before it.
struct Counts {
    size_t vertices = 0, texcoords = 0, triangles = 0, faceLines = 0;
};

/// What one piece says besides its numbers.
struct Piece {
    size_t errorAt = std::string::npos;  ///< where the first bad line begins
    std::string reason;
    std::vector<std::pair<size_t, std::string>> materials, shapes;  ///< by the triangle that they begin with
    std::string materialLibrary;
    bool textured = false;       ///< a corner names a texture coordinate,
    bool untextured = false;     ///< or doesn't,
    bool seams = false;          ///< or one with another number than its vertex
    bool coloured = false;       ///< a vertex has three more numbers
    bool usesMaterial = false;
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

Counts count(std::string_view lines, bool corners) {
    Counts counts;
    const char* end = lines.data() + lines.size();
    for (const char* p = lines.data(); p != end; p = nextLine(p)) {
        p = skipBlanks(p);
        if (*p == 'v') {
            counts.vertices += p[1] == ' ' || p[1] == '\t';
            counts.texcoords += p[1] == 't';
        } else if (*p == 'f' && (p[1] == ' ' || p[1] == '\t')) {
            ++counts.faceLines;
            if (corners) counts.triangles += std::max<size_t>(countCorners(++p), 2) - 2;
        }
    }
    return counts;
}

/// The counts before each piece, and at the end those of the whole text.
std::vector<Counts> countPieces(const Source& source, bool corners) {
    std::vector<Counts> before(source.pieces() + 1);
    parallelFor(source.pieces(), [&](size_t piece) {
        std::string buffer;
        before[piece] = count(source.lines(piece, buffer), corners);
    });
    Counts total;
    for (Counts& counts : before)
        for (auto member : {&Counts::vertices, &Counts::texcoords, &Counts::triangles, &Counts::faceLines})
            total.*member += std::exchange(counts.*member, total.*member);
    return before;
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

/// Fills the arrays of the whole mesh from the lines of one piece.
class PieceParser {
public:
    /// The piece's place is from `begin` to `end`. `corners` takes the texture numbers of all corners.
    PieceParser(Piece& piece, const Counts& begin, const Counts& end, ObjText& content, std::vector<uint32_t>& corners, ObjKeep keep)
        : piece_(piece), mesh_(content.mesh), origin_(content.origin), corners_(corners), keep_(keep), next_(begin), end_(end) {}

    void parse(std::string_view lines) {
        const char* end = lines.data() + lines.size();
        for (const char* p = lines.data(); p != end; p = nextLine(p)) {
            const char* line = p;
            if (!parseLine(p)) {
                piece_.errorAt = size_t(line - lines.data());
                return;
            }
        }
    }

private:
    struct Corner { uint32_t vertex, texcoord; };

    bool parseLine(const char*& p) {
        p = skipBlanks(p);
        if (*p == 'v' && (p[1] == ' ' || p[1] == '\t')) {
            if (next_.vertices == end_.vertices) return changed();
            float* to = &mesh_.positions[3 * next_.vertices++];
            ++p;
            for (size_t axis = 0; axis < 3; ++axis) {
                double value;
                p = parseDouble(p, value);
                to[axis] = float(value - origin_[axis]);
            }
            piece_.coloured |= countCorners(p) >= 3;
            return finite(to, 3);
        } else if (*p == 'f' && (p[1] == ' ' || p[1] == '\t')) {
            return face(++p);
        } else if (keep_.texcoords && *p == 'v' && p[1] == 't') {
            if (next_.texcoords == end_.texcoords) return changed();
            float* to = &mesh_.texcoords[2 * next_.texcoords++];
            p = obj_parse_float(obj_parse_float(p + 2, to[0]), to[1]);
            return finite(to, 2);
        } else if (std::strncmp(p, "usemtl", 6) == 0 && isBlank(p[6])) {
            piece_.usesMaterial = true;
            if (keep_.materials) piece_.materials.emplace_back(next_.triangles, restOfLine(p + 6));
        } else if (keep_.materials && std::strncmp(p, "mtllib", 6) == 0 && isBlank(p[6])) {
            piece_.materialLibrary = restOfLine(p + 6);
        } else if (keep_.shapes && (*p == 'o' || *p == 'g') && (isBlank(p[1]) || p[1] == '\n')) {
            piece_.shapes.emplace_back(next_.triangles, restOfLine(p + 1));
        }
        return true;
    }

    bool finite(const float* values, int count) {
        return std::all_of(values, values + count, [](float value) { return std::isfinite(value); }) || fail("A coordinate isn't finite");
    }
    bool changed() { return fail("The file changed while it was read"); }
    bool fail(std::string reason) {
        piece_.reason = std::move(reason);
        return false;
    }

    bool face(const char*& p) {
        Corner first{}, previous{};
        size_t corners = 0;
        for (p = skipBlanks(p); *p != '\n' && *p != '#'; p = skipBlanks(p)) {
            Corner corner;
            if (!parseCorner(p, corner)) return false;
            if (++corners == 1) first = corner;
            if (corners > 2) {
                if (next_.triangles == end_.triangles) return changed();
                const size_t at = 3 * next_.triangles++;
                const Corner triangle[] = {first, previous, corner};
                for (size_t i = 0; i < 3; ++i) mesh_.indices[at + i] = triangle[i].vertex;
                for (size_t i = 0; i < 3 && !corners_.empty(); ++i) corners_[at + i] = triangle[i].texcoord;
            }
            previous = corner;
        }
        return corners >= 3 || fail("A face needs three corners");
    }

    bool parseCorner(const char*& p, Corner& corner) {
        int64_t number = 0, texture = 0, normal = 0;
        p = parseInteger(p, number);
        if (*p == '/') p = parseInteger(p + 1, texture);
        if (*p == '/') p = parseInteger(p + 1, normal);
        if (!isBlank(*p) && *p != '\n') return fail("Not a face");
        if (!find(number, next_.vertices, mesh_.numVertices(), corner.vertex))
            return fail("Bad index: no vertex has the number " + std::to_string(number));
        corner.texcoord = none;
        if (corners_.empty()) return true;
        if (texture && !find(texture, next_.texcoords, mesh_.texcoords.size() / 2, corner.texcoord))
            return fail("Bad index: no texture coordinate has the number " + std::to_string(texture));
        (texture ? piece_.textured : piece_.untextured) = true;
        piece_.seams |= texture && corner.texcoord != corner.vertex;
        return true;
    }

    /// Numbers begin with 1; negative ones count back from the last of the `read` ones.
    static bool find(int64_t number, size_t read, size_t count, uint32_t& index) {
        const int64_t zeroBased = number > 0 ? number - 1 : int64_t(read) + number;
        index = uint32_t(zeroBased);
        return number && zeroBased >= 0 && size_t(zeroBased) < count;
    }

    Piece& piece_;
    SimpleObjMesh& mesh_;
    const std::array<double, 3> origin_;
    std::vector<uint32_t>& corners_;
    ObjKeep keep_;
    Counts next_, end_;
};

size_t lineNumber(const Source& source, size_t piece, size_t offset) {
    size_t line = 1;
    for (size_t i = 0; i <= piece; ++i) {
        std::string buffer;
        std::string_view lines = source.lines(i, buffer);
        if (i == piece) lines = lines.substr(0, offset);
        line += size_t(std::count(lines.begin(), lines.end(), '\n'));
    }
    return line;
}

void collectMaterials(const std::vector<Piece>& pieces, ObjText& content) {
    std::unordered_map<std::string_view, int32_t> numbers;
    auto fillUpTo = [&, material = int32_t(-1), from = size_t(0)](size_t triangle, int32_t next) mutable {
        std::fill(content.faceMaterials.begin() + long(from), content.faceMaterials.begin() + long(triangle), material);
        from = triangle, material = next;
    };
    for (const Piece& piece : pieces) {
        if (!piece.materialLibrary.empty()) content.materialLibrary = piece.materialLibrary;
        for (auto& [triangle, name] : piece.materials) {
            auto [entry, isNew] = numbers.emplace(name, int32_t(numbers.size()));
            if (isNew) content.materials.push_back({name, {}});
            content.faceMaterials.resize(content.mesh.numFaces());
            fillUpTo(triangle, entry->second);
        }
    }
    fillUpTo(content.faceMaterials.size(), -1);
}

void collectShapes(std::vector<Piece>& pieces, ObjText& content) {
    content.shapes = {{"", 0}};
    for (Piece& piece : pieces)
        for (auto& [triangle, name] : piece.shapes) {
            if (content.shapes.back().firstFace == triangle) content.shapes.pop_back();
            content.shapes.push_back({std::move(name), triangle});
        }
    if (content.shapes.back().firstFace == content.mesh.numFaces()) content.shapes.pop_back();
}

/// Gives every vertex the texture coordinate of its corners: the first one to the vertex itself, others to copies at the end.
void splitAtSeams(SimpleObjMesh& mesh, const std::vector<uint32_t>& corners) {
    std::vector<uint32_t> texcoordOf(mesh.numVertices(), unused);
    std::unordered_map<uint64_t, uint32_t> copies;
    for (size_t i = 0; i < corners.size(); ++i) {
        uint32_t& vertex = mesh.indices[i];
        if (texcoordOf[vertex] == unused) texcoordOf[vertex] = corners[i];
        if (texcoordOf[vertex] == corners[i]) continue;
        auto [copy, isNew] = copies.try_emplace(uint64_t(vertex) << 32 | corners[i], uint32_t(texcoordOf.size()));
        if (isNew) {
            if (texcoordOf.size() == unused) throw std::length_error("The mesh has too many vertices");
            texcoordOf.push_back(corners[i]);
            for (size_t axis = 0; axis < 3; ++axis) mesh.positions.push_back(mesh.positions[3 * size_t(vertex) + axis]);
        }
        vertex = copy->second;
    }
    std::vector<float> texcoords(2 * texcoordOf.size());
    for (size_t v = 0; v < texcoordOf.size(); ++v)
        if (texcoordOf[v] < unused) std::copy_n(&mesh.texcoords[2 * size_t(texcoordOf[v])], 2, &texcoords[2 * v]);
    mesh.texcoords = std::move(texcoords);
}

void placeTexture(const std::vector<Piece>& pieces, const std::vector<uint32_t>& corners, ObjText& content) {
    auto any = [&](bool Piece::*says) { return std::any_of(pieces.begin(), pieces.end(), [&](const Piece& piece) { return piece.*says; }); };
    SimpleObjMesh& mesh = content.mesh;
    const bool inStep = mesh.isTextured() && !any(&Piece::seams);
    content.texturedEverywhere = any(&Piece::textured) && !any(&Piece::untextured);
    if (inStep) return;   // as in all files of our own
    if (any(&Piece::textured)) splitAtSeams(mesh, corners);
    else mesh.texcoords.clear();
}

/// What follows the first word of a vertex line or a face line, by its number from 0; "\n" when there is none.
/// `upTo` takes the counts of the text before it.
std::string lineOf(const Source& source, const std::vector<Counts>& before, size_t Counts::*kind, size_t number, Counts& upTo) {
    const auto behind = std::find_if(before.begin(), before.end(), [&](const Counts& counts) { return counts.*kind > number; });
    if (behind == before.end()) return "\n";
    upTo = behind[-1];
    std::string buffer;
    const std::string_view lines = source.lines(size_t(behind - before.begin()) - 1, buffer);
    for (const char *p = lines.data(), *end = p + lines.size(); p != end; p = nextLine(p)) {
        const Counts line = count({p, nextLine(p)}, false);
        if (line.*kind && upTo.*kind == number) return {skipBlanks(p) + 1, nextLine(p)};
        upTo.vertices += line.vertices, upTo.faceLines += line.faceLines;
    }
    return "\n";
}

/// Whole thousands near the first corner of the first face, since a vertex that no face uses may lie anywhere. 0 for what lies at home.
std::array<double, 3> originOf(const Source& source, const std::vector<Counts>& before) {
    Counts upTo;
    int64_t corner = 0;   // without a face: the first vertex
    const std::string face = lineOf(source, before, &Counts::faceLines, 0, upTo);
    parseInteger(skipBlanks(face.data()), corner);
    const int64_t number = corner > 0 ? corner - 1 : corner < 0 ? int64_t(upTo.vertices) + corner : 0;
    const std::string vertex = lineOf(source, before, &Counts::vertices, size_t(number), upTo);
    std::array<double, 3> origin{};
    const char* p = vertex.data();
    for (double& value : origin) {
        p = parseDouble(p, value);
        value = std::abs(value) < 1e12 ? std::round(value / 1000) * 1000 : 0;
    }
    return origin;
}

Result<ObjText> parse(const Source& source, ObjKeep keep) try {
    const std::vector<Counts> before = countPieces(source, true);
    const Counts& total = before.back();
    if (std::max(total.vertices, total.texcoords) >= unused) return Failure{"The mesh has too many vertices"};

    ObjText content;
    SimpleObjMesh& mesh = content.mesh;
    parallelResize(mesh.positions, total.vertices * 3);
    parallelResize(mesh.indices, total.triangles * 3);
    if (keep.texcoords) parallelResize(mesh.texcoords, total.texcoords * 2);
    std::vector<uint32_t> corners;   // by texture numbers
    if (!mesh.texcoords.empty()) parallelResize(corners, total.triangles * 3);
    std::vector<Piece> pieces(source.pieces());
    if (keep.origin) content.origin = originOf(source, before);
    parallelFor(pieces.size(), [&](size_t i) {
        std::string buffer;
        PieceParser(pieces[i], before[i], before[i + 1], content, corners, keep).parse(source.lines(i, buffer));
    });
    for (size_t i = 0; i < pieces.size(); ++i)
        if (size_t at = pieces[i].errorAt; at != std::string::npos)
            return Failure{pieces[i].reason + " (line " + std::to_string(lineNumber(source, i, at)) + ")"};
    content.leftOut = {.colours = std::ranges::any_of(pieces, &Piece::coloured), .texcoords = !keep.texcoords && total.texcoords,
                       .materials = !keep.materials && std::ranges::any_of(pieces, &Piece::usesMaterial)};
    if (keep.materials) collectMaterials(pieces, content);
    if (keep.shapes) collectShapes(pieces, content);
    if (!mesh.texcoords.empty()) placeTexture(pieces, corners, content);
    return content;
} catch (const std::exception& error) {
    return Failure{error.what()};
}

Source sourceOf(const InputFile& file) {
    return {file.size(), [&](uint64_t position, char* to, size_t size) { return file.readAt(position, to, size); }};
}


Result<void> write(const std::filesystem::path& path, const SimpleObjMesh& mesh, const ObjText* materials,
                   const ObjStyle& style, const Job& job) {
    const bool textured = !mesh.texcoords.empty() && mesh.isTextured();
    const bool hasMaterials = materials && !materials->faceMaterials.empty();
    const std::array<double, 3> origin = materials ? materials->origin : std::array<double, 3>{};
    const int decimals = positionDecimals(mesh);
    OutputFile file(path);
    file.write(style.head);
    if (materials && !materials->materialLibrary.empty()) file.write("mtllib " + materials->materialLibrary + "\n");
    writeLines(file, mesh.numVertices(), [&](std::string& text, size_t begin, size_t end) {
        for (size_t i = begin; i < end; ++i) {
            text += 'v';
            for (size_t axis = 0; axis < 3; ++axis) text += ' ', appendFixed(text, origin[axis] + mesh.positions[3 * i + axis], decimals);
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
                    text += "usemtl " + materials->materials[size_t(material)].name + "\n";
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
    if (job.cancelled()) return Failure::cancelled();
    return file.commit();
}
}

int positionDecimals(const SimpleObjMesh& mesh) {
    float low[3], high[3];
    std::fill_n(low, 3, INFINITY), std::fill_n(high, 3, -INFINITY);
    std::vector<uint8_t> used(mesh.numVertices(), mesh.indices.empty());
    for (uint32_t vertex : mesh.indices) used[vertex] = 1;
    for (size_t v = 0; v < used.size(); ++v)
        for (size_t k = 0; k < 3 && used[v]; ++k)
            low[k] = std::min(low[k], mesh.positions[3 * v + k]), high[k] = std::max(high[k], mesh.positions[3 * v + k]);
    const float longest = std::max({high[0] - low[0], high[1] - low[1], high[2] - low[2]});
    // A side of just 1 or 10 gets the same number of decimals again once it was rounded.
    return longest > 0 ? std::clamp(int(std::floor(6.0001 - std::log10(double(longest)))), 0, 12) : 6;
}

const char* obj_parse_float(const char* p, float& result) {
    double value;
    p = parseDouble(p, value);
    result = float(value);
    return p;
}

Result<ObjText> parseObj(std::string_view text, ObjKeep keep) {
    return parse({text.size(), [&](uint64_t position, char* to, size_t size) { return text.copy(to, size, size_t(position)); }}, keep);
}

Result<ObjText> readObj(const std::filesystem::path& path, ObjKeep keep) {
    auto file = InputFile::open(path);
    if (!file) return file.failure();
    auto content = parse(sourceOf(*file), keep);
    if (!content) return Failure{"Can't read \"" + path.string() + "\": " + content.reason()};
    if (!content->materialLibrary.empty()) readMaterials(path, *content);
    return content;
}

std::vector<SimpleObjMesh> meshesOfShapes(const ObjText& content) {
    const SimpleObjMesh& whole = content.mesh;
    std::vector<SimpleObjMesh> meshes(content.shapes.size());
    std::vector<uint32_t> numbers(whole.numVertices(), none);
    for (size_t i = 0; i < meshes.size(); ++i) {
        SimpleObjMesh& mesh = meshes[i];
        const size_t begin = 3 * content.shapes[i].firstFace, end = i + 1 < meshes.size() ? 3 * content.shapes[i + 1].firstFace : whole.indices.size();
        mesh.indices.reserve(end - begin);
        for (size_t corner = begin; corner < end; ++corner) {
            const size_t vertex = whole.indices[corner];
            if (numbers[vertex] == none) {
                numbers[vertex] = uint32_t(mesh.numVertices());
                mesh.positions.insert(mesh.positions.end(), &whole.positions[3 * vertex], &whole.positions[3 * vertex] + 3);
                if (!whole.texcoords.empty()) mesh.texcoords.insert(mesh.texcoords.end(), {whole.texcoords[2 * vertex], whole.texcoords[2 * vertex + 1]});
            }
            mesh.indices.push_back(numbers[vertex]);
        }
        for (size_t corner = begin; corner < end; ++corner) numbers[whole.indices[corner]] = none;
    }
    return meshes;
}

Result<void> writeObj(const std::filesystem::path& path, const SimpleObjMesh& mesh, const ObjStyle& style) {
    return write(path, mesh, nullptr, style, {});
}

Result<void> writeObj(const std::filesystem::path& path, const ObjText& content, const ObjStyle& style, const Job& job) {
    return write(path, content.mesh, &content, style, job);
}

uint64_t simple_obj_count(const char* path) try {
    auto file = InputFile::open(path);
    if (!file) return 0;
    Counts total = countPieces(sourceOf(*file), false).back();
    return uint64_t(total.faceLines) << 32 | uint32_t(total.vertices);
} catch (const std::exception&) {
    return 0;
}
