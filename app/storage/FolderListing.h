#pragma once

#include "core/base/Result.h"

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

using Date = std::chrono::system_clock::time_point;

enum class FileDateKey : uint8_t { creationDate, modificationDate, accessDate };

/// A date of a file or folder; nothing when it doesn't exist. Where the file system keeps
/// no creation dates, the modification date stands in.
std::optional<Date> fileDate(const std::filesystem::path& path, FileDateKey key);

/// Replaces where `fileDate` looks, for tests that need known dates. Returns the earlier reader.
using FileDateReader = std::function<std::optional<Date>(const std::filesystem::path&, FileDateKey)>;
FileDateReader setFileDateReader(FileDateReader reader);

/// The entries of a folder, not of its sub-folders, in the order of one of their dates. Entries without
/// that date come first, equal dates go by name. Hidden ones (names beginning with a dot) are left out.
Result<std::vector<std::string>> sortedFileNames(const std::filesystem::path& folder, FileDateKey by, bool ascending);
Result<std::vector<std::filesystem::path>> sortedContents(const std::filesystem::path& folder, FileDateKey by, bool ascending);

/// Bytes on disk of all files in the folder and below.
Result<uint64_t> allocatedSizeOfDirectory(const std::filesystem::path& folder);

/// The text without characters that a file name can't hold on some system, such as slashes, colons and line breaks.
std::string sanitizedFileName(std::string_view text);

/// The words of the text, joined by `separator`.
std::string collapsingWhitespace(std::string_view text, std::string_view separator);
std::string collapsedWhitespace(std::string_view text);
std::string whitespaceToUnderscores(std::string_view text);
/// A title as a key: what fits into a file name, its words joined by "-".
std::string sanitizedDashed(std::string_view text);

/// Whether `part` stands somewhere in `text`, capitals and small letters being the same.
bool containsIgnoringCase(std::string_view text, std::string_view part);
