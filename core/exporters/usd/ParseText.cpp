#include "core/exporters/usd/Layer.h"

#include "core/base/OutputFile.h"

#include <algorithm>
#include <charconv>
#include <stdexcept>

namespace usd {
namespace {
constexpr std::pair<const char*, int> vectorTypes[] = {{"float", 1}, {"float2", 2}, {"texCoord2f", 2}, {"float3", 3}, {"point3f", 3}, {"color3f", 3}};

/// Reads a layer from the front of its text to the end. Throws std::runtime_error.
class Parser {
public:
    explicit Parser(std::string_view text) : text_(text), next_(text.data()), end_(next_ + text.size()) {}

    Layer layer() {
        if (!text_.starts_with("#usda 1.0")) throw std::runtime_error("it doesn't begin with \"#usda 1.0\"");
        Layer layer;
        if (accept('(')) {
            while (!accept(')')) layerMetadata(layer);
        }
        while (skipBlanks(), next_ != end_) {
            expectWord("def");
            layer.prims.push_back(prim());
        }
        return layer;
    }

    size_t line() const { return 1 + size_t(std::count(text_.data(), next_, '\n')); }

private:
    [[noreturn]] void unexpected(const std::string& wanted) { throw std::runtime_error("it lacks " + wanted); }

    void skipBlanks() {
        for (; next_ != end_; ++next_) {
            if (*next_ == '#') next_ = std::find(next_, end_, '\n');
            if (next_ == end_ || !(*next_ == ' ' || *next_ == '\n' || *next_ == '\r' || *next_ == '\t')) return;
        }
    }
    bool accept(char c) {
        skipBlanks();
        if (next_ == end_ || *next_ != c) return false;
        ++next_;
        return true;
    }
    void expect(char c) {
        if (!accept(c)) unexpected(std::string("a \"") + c + '"');
    }
    /// A name, a type with its brackets, a path of names; empty when there is none.
    std::string_view word() {
        skipBlanks();
        const char* begin = next_;
        while (next_ != end_ && (std::isalnum(static_cast<unsigned char>(*next_)) || std::string_view("_:.[]").find(*next_) != std::string_view::npos)) ++next_;
        return {begin, size_t(next_ - begin)};
    }
    std::string name() {
        std::string_view found = word();
        if (found.empty()) unexpected("a name");
        return std::string(found);
    }
    void expectWord(std::string_view wanted) {
        if (word() != wanted) unexpected("\"" + std::string(wanted) + "\"");
    }
    std::string enclosed(char first, char last) {
        expect(first);
        const char* close = std::find(next_, end_, last);
        std::string inside(next_, close);
        if (close == end_ || inside.find_first_of("\\\n") != std::string::npos) unexpected("the end of a text");
        next_ = close + 1;
        return inside;
    }
    std::string quoted() { return enclosed('"', '"'); }
    template <class Number>
    Number number() {
        skipBlanks();
        Number value{};
        auto [rest, error] = std::from_chars(next_, end_, value);
        if (error != std::errc()) unexpected("a number");
        next_ = rest;
        return value;
    }

    Strings strings() {
        Strings entries;
        expect('{');
        while (!accept('}')) {
            expectWord("string");
            std::string key = name();
            expect('=');
            entries.emplace_back(std::move(key), quoted());
        }
        return entries;
    }

    void layerMetadata(Layer& layer) {
        const std::string key = name();
        expect('=');
        if (key == "customLayerData") layer.customLayerData = strings();
        else if (key == "defaultPrim") layer.defaultPrim = quoted();
        else if (key == "upAxis") layer.upAxis = quoted();
        else if (key == "metersPerUnit") layer.metersPerUnit = number<double>();
        else throw std::runtime_error("\"" + key + "\" isn't known");
    }

    void primMetadata(Prim& prim) {
        std::string key = name();
        if (key == "prepend") key += " " + name();
        expect('=');
        if (key == "assetInfo") {
            prim.assetInfo = strings();
        } else if (key == "kind") {
            prim.kind = quoted();
        } else if (key == "prepend apiSchemas") {
            expect('[');
            do prim.apiSchemas.push_back(quoted());
            while (accept(','));
            expect(']');
        } else {
            throw std::runtime_error("\"" + key + "\" isn't known");
        }
    }

    Prim prim() {
        Prim prim{name(), quoted()};
        if (accept('(')) {
            while (!accept(')')) primMetadata(prim);
        }
        expect('{');
        while (!accept('}')) {
            std::string first = name();
            if (first == "def") prim.children.push_back(this->prim());
            else if (first == "rel") prim.properties.push_back(relationship());
            else if (first == "uniform") prim.properties.push_back(attribute(name(), true));
            else prim.properties.push_back(attribute(std::move(first), false));
        }
        return prim;
    }

    Relationship relationship() {
        std::string relation = name();
        expect('=');
        return {std::move(relation), enclosed('<', '>')};
    }

    Attribute attribute(std::string type, bool uniform) {
        Attribute attribute{std::move(type), name(), uniform};
        constexpr std::string_view connect = ".connect";
        const bool connected = attribute.name.ends_with(connect);
        if (connected) attribute.name.resize(attribute.name.size() - connect.size());
        if (connected) expect('=');
        if (connected) attribute.connection = enclosed('<', '>');
        else if (accept('=')) attribute.value = value(attribute.type);
        if (accept('(')) {
            expectWord("interpolation");
            expect('=');
            attribute.interpolation = quoted();
            expect(')');
        }
        return attribute;
    }

    Value value(std::string_view type) {
        if (type == "token") return Token{quoted()};
        if (type == "asset") return Asset{assetPath()};
        if (type == "bool") return number<int32_t>() != 0;
        if (type == "float") return number<float>();
        if (type == "int[]") return array<Integers>(1);
        const int components = componentsOf(type);
        if (!components) throw std::runtime_error("the type \"" + std::string(type) + "\" isn't known");
        if (type.ends_with("[]")) return array<Floats>(components);
        Floats vector;
        appendVector(vector, components);
        return vector;
    }

    std::string assetPath() {
        skipBlanks();
        return next_ != end_ && *next_ == '@' ? enclosed('@', '@') : quoted();
    }

    template <class Array>
    Array array(int components) {
        Array values;
        expect('[');
        if (accept(']')) return values;
        values.reserve(size_t(end_ - next_) / 8);
        do appendVector(values, components);
        while (accept(','));
        expect(']');
        values.shrink_to_fit();
        return values;
    }
    template <class Array>
    void appendVector(Array& values, int components) {
        if (components > 1) expect('(');
        for (int i = 0; i < components; ++i) {
            if (i) expect(',');
            values.push_back(number<typename Array::value_type>());
        }
        if (components > 1) expect(')');
    }

    std::string_view text_;
    const char* next_;
    const char* end_;
};
}

int componentsOf(std::string_view type) {
    if (type.ends_with("[]")) type.remove_suffix(2);
    for (auto [name, components] : vectorTypes) if (type == name) return components;
    return 0;
}

Result<Layer> parseText(std::string_view text) {
    Parser parser(text);
    try {
        return parser.layer();
    } catch (const std::runtime_error& error) {
        return Failure{"The USD text can't be used: " + std::string(error.what()) + " (line " + std::to_string(parser.line()) + ")"};
    }
}

}

Result<void> convertUSDA(const std::filesystem::path& usda, const std::filesystem::path& usdc) {
    auto text = readFile(usda);
    if (!text) return text.failure();
    auto layer = usd::parseText(*text);
    if (!layer) return layer.failure();
    return usd::writeBinary(*layer, usdc);
}
