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

/// The files that come with the program.
std::filesystem::path resourcesFolder();

/// Bytes left for the user on the disk of the documents folder.
Result<int64_t> freeDiskSpaceInBytes();
