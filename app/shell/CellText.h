#pragma once

#include <QString>

#include <chrono>
#include <filesystem>

// What the rows of all lists say in the same way.

/// "Today, 14:32", "Yesterday, 17:45", "12 Dec 2026, 09:20"
QString relativeDate(std::chrono::system_clock::time_point date);
/// Changes whenever the file, or what a folder lists, does.
QString fileVersion(const std::filesystem::path& path);
/// Address of a picture file for an Image; an empty path gives the placeholder.
QString thumbnailAddress(const std::filesystem::path& image);
