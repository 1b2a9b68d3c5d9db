#pragma once

#include "core/base/OutputFile.h"

#include <map>

/// All that a folder holds: the text of each file by its path within, and empty ones for folders.
inline std::map<std::string, std::string> contentsOf(const std::filesystem::path& folder) {
    std::map<std::string, std::string> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
        files[std::filesystem::relative(entry.path(), folder)] = entry.is_regular_file() ? *readFile(entry.path()) : "";
    return files;
}
