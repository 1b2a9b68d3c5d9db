/*
 * Turns a Layer into a binary USD file. Constructing a BinaryWriter does all the work: it reserves
 * the header, numbers the paths, then walks root and prims, writing larger values straight to the
 * file while texts, fields and field sets gather in memory. Those tables follow as sections, then
 * a list of the sections, whose position is patched into the header. Paths must be numbered before
 * values are written, since connections and targets are looked up by path, and both walks must
 * visit prims and properties in the same order.
 */
#include "core/exporters/usd/Layer.h"

#include "core/base/OutputFile.h"
#include "core/exporters/ByteText.h"

#include <algorithm>
#include <array>
#include <lz4.h>
#include <map>
#include <stdexcept>
#include <unordered_map>

namespace usd {
namespace {
enum Type : uint64_t {
    Bool = 1, Int = 3, Float = 8, Double = 9, String = 10, TokenType = 11, AssetPath = 12, Vec2f = 20, Vec3f = 24, Dictionary = 31,
    TokenListEdit = 32, PathListEdit = 34, TokenList = 41, Specifier = 42, Variability = 44
};
enum Kind : uint32_t { AttributeSpec = 1, PrimSpec = 6, RootSpec = 7, RelationshipSpec = 8 };

// A value's representation is 64 bits: these flags on top, the Type from bit 48, and below it
// either the value itself or its position in the file.
constexpr uint64_t isArray = 1ull << 63, isInlined = 1ull << 62, isCompressed = 1ull << 61;

// The value must fit below bit 48, or it would spill into the type. Bool true becomes 1 << 62 | 1
// << 48 | 1.
uint64_t inlined(Type type, uint64_t value) { return isInlined | type << 48 | value; }
uint64_t bitsOf(float value) {
    uint32_t bits;
    std::memcpy(&bits, &value, 4);
    return bits;
}

/// A zero byte (a single chunk), then the bytes in LZ4's block form.
std::string packed(std::string_view bytes) {
    // LZ4 takes sizes as int, so this must come before the casts below.
    if (bytes.size() > LZ4_MAX_INPUT_SIZE) throw std::runtime_error("The model is too large for USD");
    std::string chunk(1 + size_t(LZ4_compressBound(int(bytes.size()))), '\0');
    chunk.resize(1 + size_t(LZ4_compress_default(bytes.data(), chunk.data() + 1, int(bytes.size()), int(chunk.size()) - 1)));
    return chunk;
}

/// The difference between neighbours that occurs most, if it is a small one.
int32_t commonDifference(const std::vector<int32_t>& values) {
    std::array<size_t, 256> counts{};
    uint32_t before = 0;
    for (int32_t value : values) {
        // Unsigned subtraction wraps where a signed one would overflow. The first value is
        // compared with 0.
        const auto difference = int32_t(uint32_t(value) - std::exchange(before, uint32_t(value)));
        if (difference == int8_t(difference)) ++counts[uint8_t(difference)];
    }
    // The cast turns slot 255 back into -1. If no difference is small, all counts are 0 and so is
    // the result.
    return int8_t(std::max_element(counts.begin(), counts.end()) - counts.begin());
}

/// Integers as differences in one, two or four bytes each, packed; their size in front.
std::string packedIntegers(const std::vector<int32_t>& values) {
    const int32_t common = commonDifference(values);
    // Each value has a two-bit code: 0 for the common difference, which takes no further bytes, 1
    // to 3 for a difference of one, two or four bytes. 5, 6, 7, 300 has the differences 5, 1, 1,
    // 293 and the common one 1, so the codes are 1, 0, 0, 2 and the differences take 1 + 2 bytes.
    std::string codes((values.size() + 3) / 4, '\0'), differences;
    differences.reserve(values.size() * 2);
    uint32_t before = 0;
    for (size_t i = 0; i < values.size(); ++i) {
        const auto difference = int32_t(uint32_t(values[i]) - std::exchange(before, uint32_t(values[i])));
        unsigned code = 0;
        if (difference == common) code = 0;
        else if (difference == int8_t(difference)) code = 1, appendBytes(differences, int8_t(difference));
        else if (difference == int16_t(difference)) code = 2, appendBytes(differences, int16_t(difference));
        else code = 3, appendBytes(differences, difference);
        codes[i / 4] = char(codes[i / 4] | code << i % 4 * 2);
    }
    std::string coded;
    appendBytes(coded, common);
    const std::string chunk = packed(coded + codes + differences);
    std::string result;
    appendBytes(result, uint64_t(chunk.size()));
    return result + chunk;
}

// Committing the file is left to the caller. The layer must stay unchanged meanwhile, because
// arrays_ points into it.
class BinaryWriter {
public:
    BinaryWriter(const Layer& layer, OutputFile& file) : file_(file) {
        token(";-)");  // number 0 could not be negated, so it must not name a property
        // Room for the header, which writeSections fills in once the contents' position is known.
        // It also keeps position 0 free for empty arrays.
        file_.write(std::string(88, '\0'));
        listPaths(layer);
        writeRoot(layer);
        for (const Prim& prim : layer.prims) writePrim(prim);
        writeSections();
    }

private:
    // `element` is the token of the last name in the path, negated for a property. `jump` tells
    // what follows: -2 neither child nor sibling, -1 a child only, 0 a sibling only; a positive
    // number means that a child comes next and the sibling that many entries further on.
    struct Path { int32_t element, jump; };

    uint32_t token(const std::string& text) {
        auto [entry, isNew] = tokens_.emplace(text, uint32_t(tokens_.size()));
        if (isNew) tokenTexts_ += text, tokenTexts_ += '\0';
        return entry->second;
    }
    // Adds an entry at each call, even for a repeated text; only the token is shared. The result
    // is an index into strings_, not a token number.
    uint32_t string(const std::string& text) {
        strings_.push_back(token(text));
        return uint32_t(strings_.size() - 1);
    }

    // Paths are numbered depth first: a prim, its properties, its children.
    void listPaths(const Layer& layer) {
        paths_.push_back({0, layer.prims.empty() ? -2 : -1});
        for (const Prim& prim : layer.prims) listPrim(prim, "/", &prim == &layer.prims.back());
    }
    void listPrim(const Prim& prim, const std::string& parent, bool last) {
        const size_t number = paths_.size();
        const std::string path = parent + prim.name;
        addPath(path, int32_t(token(prim.name)));
        for (size_t i = 0; i < prim.properties.size(); ++i) {
            const std::string& name = nameOf(prim.properties[i]);
            addPath(path + "." + name, -int32_t(token(name)));
            paths_.back().jump = i + 1 == prim.properties.size() && prim.children.empty() ? -2 : 0;
        }
        for (const Prim& child : prim.children) listPrim(child, path + "/", &child == &prim.children.back());
        // Counts the prim, its properties and all descendants, which is the distance to the next
        // sibling. A prim with two properties and no children, followed by a last sibling that has
        // neither, gives the jumps 3, 0, -2, -2.
        const auto size = int32_t(paths_.size() - number);
        paths_[number].jump = size == 1 ? (last ? -2 : 0) : (last ? -1 : size);
    }
    void addPath(const std::string& path, int32_t element) {
        numbers_.emplace(path, int32_t(paths_.size()));
        paths_.push_back({element, 0});
    }
    static const std::string& nameOf(const std::variant<Attribute, Relationship>& property) {
        return std::visit([](const auto& held) -> const std::string& { return held.name; }, property);
    }

    /// Begins a value that doesn't fit into its field, and returns its position.
    uint64_t begin() {
        // Pads to a multiple of 8: size 90 gets 6 zeros, and the outer % 8 gives size 96 none
        // instead of 8.
        file_.write(std::string((8 - file_.size() % 8) % 8, '\0'));
        return file_.size();
    }
    uint64_t stored(Type type, const std::string& bytes) {
        const uint64_t position = begin();
        file_.write(bytes);
        return type << 48 | position;
    }

    uint64_t dictionary(const Strings& entries) {
        std::string bytes;
        appendBytes(bytes, uint64_t(entries.size()));
        // The 8 is the distance from itself to the value's representation, which follows directly.
        for (const auto& [key, text] : entries) appendBytes(bytes, string(key), int64_t(8), inlined(String, string(text)));
        return stored(Dictionary, bytes);
    }
    uint64_t tokens(Type type, const std::string& head, const std::vector<std::string>& texts) {
        std::string bytes = head;
        appendBytes(bytes, uint64_t(texts.size()));
        for (const std::string& text : texts) appendBytes(bytes, token(text));
        return stored(type, bytes);
    }
    // The path must be spelled as listPrim builds it, such as "/A/B.c". It may belong to a later
    // prim, since all paths are numbered by now.
    uint64_t pathList(const std::string& path) {
        auto number = numbers_.find(path);
        if (number == numbers_.end()) throw std::runtime_error("The USD layer has no \"" + path + "\"");
        std::string bytes = "\3";
        appendBytes(bytes, uint64_t(1), number->second);
        return stored(PathListEdit, bytes);
    }
    uint64_t number(double value) {
        // A double that survives the way through float is inlined with the float's bits but keeps
        // the type Double. 0.5 does, while 0.01 is stored in 8 bytes.
        if (value == double(float(value))) return inlined(Double, bitsOf(float(value)));
        std::string bytes;
        appendBytes(bytes, value);
        return stored(Double, bytes);
    }

    uint64_t array(const Integers& values) {
        if (values.empty()) return isArray | Int << 48;
        // Equal arrays are written once and share one representation.
        for (const auto& [earlier, representation] : arrays_) if (*earlier == values) return representation;
        const uint64_t position = begin();
        std::string count;
        appendBytes(count, uint64_t(values.size()));
        file_.write(count);
        const bool compress = values.size() >= 16;
        if (compress) file_.write(packedIntegers(values));
        else file_.write(bytesOf(values));
        arrays_.emplace_back(&values, isArray | (compress ? isCompressed : 0) | Int << 48 | position);
        return arrays_.back().second;
    }
    uint64_t floats(const std::string& typeName, const Floats& values) {
        const int components = componentsOf(typeName);
        const Type type = components == 1 ? Float : components == 2 ? Vec2f : Vec3f;
        if (typeName.ends_with("[]")) {
            if (values.empty()) return isArray | type << 48;
            const uint64_t position = begin();
            std::string count;
            // Counts elements, not floats: 6 floats of a three-component type count as 2.
            appendBytes(count, uint64_t(values.size() / size_t(components)));
            file_.write(count);
            file_.write(bytesOf(values));
            return isArray | type << 48 | position;
        }
        uint64_t small = 0;
        for (size_t i = 0; i < values.size(); ++i) {
            // Whole numbers from -127 to 127 are inlined, one byte per component: (0, 1, -1) gives
            // 0xFF0100. The range check comes first because converting a larger float to int8_t is
            // undefined; its negated form also catches NaN.
            if (!(std::abs(values[i]) < 128) || values[i] != float(int8_t(values[i]))) return stored(type, std::string(bytesOf(values)));
            small |= uint64_t(uint8_t(int8_t(values[i]))) << 8 * i;
        }
        return inlined(type, small);
    }
    uint64_t value(const std::string& type, const Value& value) {
        if (auto held = std::get_if<bool>(&value)) return inlined(Bool, *held);
        if (auto held = std::get_if<float>(&value)) return inlined(Float, bitsOf(*held));
        if (auto held = std::get_if<Token>(&value)) return inlined(TokenType, token(held->text));
        if (auto held = std::get_if<Asset>(&value)) return inlined(AssetPath, token(held->path));
        if (auto held = std::get_if<Integers>(&value)) return array(*held);
        return floats(type, std::get<Floats>(value));
    }

    void field(const std::string& name, uint64_t representation) {
        // Fields are shared by name and representation, so the "custom" of all attributes is one
        // field. fieldNames_ and fieldValues_ grow together: a field's number is its index in
        // both.
        auto [entry, isNew] = fieldNumbers_.emplace(std::pair(token(name), representation), uint32_t(fieldNumbers_.size()));
        if (isNew) fieldNames_.push_back(int32_t(entry->first.first)), appendBytes(fieldValues_, representation);
        fieldSets_.push_back(int32_t(entry->second));
    }
    /// Ends the fields of the next path.
    void endFields(Kind kind) {
        // Needs one call per path, in the order of listPaths, because entry n of kinds_ and
        // setStarts_ belongs to path n.
        kinds_.push_back(int32_t(kind));
        setStarts_.push_back(int32_t(nextSet_));
        // -1 ends a set. Fields 0, 1, 2 for the root give 0, 1, 2, -1, and the next set starts at
        // 4.
        fieldSets_.push_back(-1);
        nextSet_ = fieldSets_.size();
    }

    void writeRoot(const Layer& layer) {
        if (!layer.customLayerData.empty()) field("customLayerData", dictionary(layer.customLayerData));
        if (!layer.defaultPrim.empty()) field("defaultPrim", inlined(TokenType, token(layer.defaultPrim)));
        field("metersPerUnit", number(layer.metersPerUnit));
        if (!layer.upAxis.empty()) field("upAxis", inlined(TokenType, token(layer.upAxis)));
        writeChildren(layer.prims);
        endFields(RootSpec);
    }
    void writeChildren(const std::vector<Prim>& prims) {
        std::vector<std::string> names;
        for (const Prim& prim : prims) names.push_back(prim.name);
        if (!names.empty()) field("primChildren", tokens(TokenList, "", names));
    }
    void writePrim(const Prim& prim) {
        field("specifier", inlined(Specifier, 0));
        field("typeName", inlined(TokenType, token(prim.type)));
        if (!prim.apiSchemas.empty()) field("apiSchemas", tokens(TokenListEdit, " ", prim.apiSchemas));  // 0x20: prepended
        if (!prim.assetInfo.empty()) field("assetInfo", dictionary(prim.assetInfo));
        if (!prim.kind.empty()) field("kind", inlined(TokenType, token(prim.kind)));
        std::vector<std::string> names;
        for (const auto& property : prim.properties) names.push_back(nameOf(property));
        if (!names.empty()) field("properties", tokens(TokenList, "", names));
        writeChildren(prim.children);
        // Must come before the properties, whose fields would otherwise join this prim's set.
        // Properties and then children follow, as listPrim numbers them.
        endFields(PrimSpec);
        for (const auto& property : prim.properties) std::visit([&](const auto& held) { writeProperty(held); }, property);
        for (const Prim& child : prim.children) writePrim(child);
    }
    void writeProperty(const Attribute& attribute) {
        field("custom", inlined(Bool, 0));
        field("typeName", inlined(TokenType, token(attribute.type)));
        field("variability", inlined(Variability, attribute.uniform));
        if (attribute.value.index()) field("default", value(attribute.type, attribute.value));
        if (!attribute.connection.empty()) field("connectionPaths", pathList(attribute.connection));
        if (!attribute.interpolation.empty()) field("interpolation", inlined(TokenType, token(attribute.interpolation)));
        endFields(AttributeSpec);
    }
    void writeProperty(const Relationship& relationship) {
        field("variability", inlined(Variability, 1));
        field("targetPaths", pathList(relationship.target));
        endFields(RelationshipSpec);
    }

    // Runs last: the tables are written whole, so no token, string or field may be added from here
    // on.
    void writeSections() {
        std::vector<int32_t> pathNumbers, elements, jumps;
        for (const Path& path : paths_) pathNumbers.push_back(int32_t(pathNumbers.size())), elements.push_back(path.element), jumps.push_back(path.jump);
        auto counted = [](auto... counts) {
            std::string bytes;
            appendBytes(bytes, uint64_t(counts)...);
            return bytes;
        };
        const std::string texts = packed(tokenTexts_), values = packed(fieldValues_);
        section("TOKENS", counted(tokens_.size(), tokenTexts_.size(), texts.size()) + texts);
        section("STRINGS", counted(strings_.size()) + std::string(bytesOf(strings_)));
        section("FIELDS", counted(fieldNames_.size()) + packedIntegers(fieldNames_) + counted(values.size()) + values);
        section("FIELDSETS", counted(fieldSets_.size()) + packedIntegers(fieldSets_));
        section("PATHS", counted(paths_.size(), paths_.size()) + packedIntegers(pathNumbers) + packedIntegers(elements) + packedIntegers(jumps));
        section("SPECS", counted(paths_.size()) + packedIntegers(pathNumbers) + packedIntegers(setStarts_) + packedIntegers(kinds_));

        const uint64_t contents = begin();
        // An entry takes 32 bytes, 16 for the name and 8 each for position and size, so the six
        // sections give 192 / 32 = 6.
        file_.write(counted(contents_.size() / 32) + contents_);
        std::string header("PXR-USDC\0\10\0\0\0\0\0\0", 16);
        appendBytes(header, contents);
        file_.writeAt(0, header);
    }
    void section(std::string name, const std::string& bytes) {
        name.resize(16);
        contents_ += name;
        appendBytes(contents_, begin(), uint64_t(bytes.size()));
        file_.write(bytes);
    }

    OutputFile& file_;
    std::unordered_map<std::string, uint32_t> tokens_;
    std::string tokenTexts_;
    std::vector<uint32_t> strings_;
    std::vector<Path> paths_;
    std::unordered_map<std::string, int32_t> numbers_;  ///< of paths
    std::vector<std::pair<const Integers*, uint64_t>> arrays_;
    std::map<std::pair<uint32_t, uint64_t>, uint32_t> fieldNumbers_;
    // fieldSets_ holds the field numbers of one path after another; setStarts_ and kinds_ have one
    // entry per path.
    std::vector<int32_t> fieldNames_, fieldSets_, setStarts_, kinds_;
    std::string fieldValues_;
    size_t nextSet_ = 0;
    std::string contents_;
};
}

Result<void> writeBinary(const Layer& layer, const std::filesystem::path& path) try {
    OutputFile file(path);
    BinaryWriter(layer, file);
    return file.commit();
} catch (const std::exception& error) {
    return Failure{error.what()};
}

}
