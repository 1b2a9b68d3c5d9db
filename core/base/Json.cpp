#include "core/base/Json.h"

#include "core/base/OutputFile.h"

namespace {
std::string utf8FromUtf16(std::string_view bytes, bool bigEndian) {
    std::string text;
    auto unit = [&](size_t i) {
        auto first = uint8_t(bytes[i]), second = uint8_t(bytes[i + 1]);
        return uint32_t(bigEndian ? first << 8 | second : second << 8 | first);
    };
    for (size_t i = 2; i + 1 < bytes.size(); i += 2) {
        uint32_t code = unit(i);
        if (code >= 0xD800 && code < 0xDC00 && i + 3 < bytes.size())
            code = 0x10000 + ((code - 0xD800) << 10) + (unit(i += 2) - 0xDC00);
        if (code < 0x80) text += char(code);
        else if (code < 0x800) text += {char(0xC0 | code >> 6), char(0x80 | (code & 63))};
        else if (code < 0x10000) text += {char(0xE0 | code >> 12), char(0x80 | (code >> 6 & 63)), char(0x80 | (code & 63))};
        else text += {char(0xF0 | code >> 18), char(0x80 | (code >> 12 & 63)), char(0x80 | (code >> 6 & 63)), char(0x80 | (code & 63))};
    }
    return text;
}

bool isTooDeep(std::string_view text) {
    constexpr int deepest = 1000;
    int depth = 0;
    bool quoted = false;
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (quoted) {
            if (c == '\\') ++i;
            else quoted = c != '"';
        } else if (c == '"') {
            quoted = true;
        } else if (c == '[' || c == '{') {
            if (++depth > deepest) return true;
        } else if (c == ']' || c == '}') {
            --depth;
        }
    }
    return false;
}

bool allFinite(const nlohmann::json& value) {
    if (value.is_number_float()) return std::isfinite(value.get<double>());
    if (value.is_structured()) for (const auto& item : value) if (!allFinite(item)) return false;
    return true;
}
}

Result<nlohmann::json> parseJson(std::string_view text) {
    std::string converted;
    if (text.starts_with("\xFE\xFF") || text.starts_with("\xFF\xFE")) text = converted = utf8FromUtf16(text, text[0] == '\xFE');
    if (isTooDeep(text)) return Failure{"it is nested too deeply"};
    try {
        return nlohmann::json::parse(text);
    } catch (const nlohmann::json::parse_error& error) {
        if (text.find_first_not_of(" \t\r\n") == text.npos) return Failure{"it is empty"};
        return Failure{error.byte > text.size() ? "its end is missing" : "it makes no sense at byte " + std::to_string(error.byte)};
    } catch (const nlohmann::json::exception&) {
        return Failure{"it holds numbers beyond all bounds"};
    }
}

Result<nlohmann::json> readJson(const std::filesystem::path& path) {
    auto text = readFile(path, limits::recordBytes);
    if (!text) return text.failure();
    auto document = parseJson(*text);
    if (!document) return Failure{"\"" + path.string() + "\" is damaged: " + document.reason()};
    return document;
}

Result<void> writeJson(const std::filesystem::path& path, const nlohmann::json& document) {
    if (!allFinite(document)) return Failure{"A number for \"" + path.string() + "\" is not finite"};
    try {
        const std::string text = document.dump(2);
        if (isTooDeep(text)) return Failure{"Can't write \"" + path.string() + "\": it would be nested too deeply to be read again"};
        return writeFile(path, text);
    } catch (const nlohmann::json::exception&) {
        return Failure{"Can't write \"" + path.string() + "\": it would hold text that isn't UTF-8"};
    }
}
