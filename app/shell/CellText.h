#pragma once

#include <QString>

#include <filesystem>
#include <vector>

// What the rows of all lists say in the same way.

/// Changes whenever the file, or what a folder lists, does.
QString fileVersion(const std::filesystem::path& path);
/// Address of a picture file for an Image; an empty path gives the placeholder.
QString thumbnailAddress(const std::filesystem::path& image);
/// A line that names the projects which miss scans once these are deleted, but for the project `except`. Reads the disk.
QString projectsThatMiss(const std::vector<std::filesystem::path>& scans, const std::filesystem::path& except = {});
