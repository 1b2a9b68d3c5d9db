#pragma once

#include "core/base/Result.h"

#include <nlohmann/json.hpp>

#include <cmath>
#include <filesystem>
#include <optional>
#include <string_view>

/// The stored integer: 12 and 12.0, but neither 12.5 nor true nor a number beyond 64 bits.
inline std::optional<int64_t> jsonInteger(const nlohmann::json& value) {
    if (value.is_number_unsigned() && value.get<uint64_t>() > uint64_t(INT64_MAX)) return {};
    if (value.is_number_integer()) return value.get<int64_t>();
    if (!value.is_number_float()) return {};
    double number = value.get<double>();
    if (number != std::floor(number) || std::abs(number) >= 0x1p63) return {};
    return int64_t(number);
}

/// The member `key` of an object as a value, null when there is none.
inline const nlohmann::json* jsonMember(const nlohmann::json& object, const char* key) {
    auto found = object.find(key);
    return found == object.end() ? nullptr : &*found;
}

/// Parses a document in UTF-8 or UTF-16. Every JSON text from outside goes through here: one that is nested more
/// than 1000 levels deep is refused, since whoever walks through it would run out of stack.
Result<nlohmann::json> parseJson(std::string_view text);

/// Reads a JSON file. Fails when the file can't be read or is no such document.
Result<nlohmann::json> readJson(const std::filesystem::path& path);

/// Writes a document indented, whole or not at all. A number that isn't finite is a failure:
/// JSON has no form for it, and a null in its place would spoil the record for its readers.
Result<void> writeJson(const std::filesystem::path& path, const nlohmann::json& document);
