#pragma once

#include "core/base/Result.h"

#include <cstdint>
#include <filesystem>

/// The folder that holds the user's scans and projects. Unless set: "Orvalis" in the desktop's documents
/// folder. Whoever writes first creates it.
std::filesystem::path documentsFolder();
void setDocumentsFolder(std::filesystem::path folder);

/// Where the program keeps its settings.
std::filesystem::path settingsFolder();

/// Where the desktop's browser saves files.
std::filesystem::path downloadsFolder();

/// A folder as the user typed it: "~" and relative paths begin at home.
std::filesystem::path userPath(const std::string& typed);

/// What the program keeps for the user beside scans and settings.
std::filesystem::path dataFolder();

/// What can be fetched or made again.
std::filesystem::path cacheFolder();

/// The user's own entries in the desktop's menu.
std::filesystem::path applicationsFolder();

/// Where the user's programs meet: nobody else can look in. It exists.
Result<std::filesystem::path> socketsFolder();

/// The files that come with the program.
std::filesystem::path resourcesFolder();

/// Bytes left for the user on the disk of the documents folder.
Result<int64_t> freeDiskSpaceInBytes();
