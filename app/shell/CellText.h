#pragma once

#include <QString>

#include <filesystem>

// What the rows of all lists say in the same way.

/// Changes whenever the file, or what a folder lists, does.
QString fileVersion(const std::filesystem::path& path);
/// Address of a picture file for an Image; an empty path gives the placeholder.
QString thumbnailAddress(const std::filesystem::path& image);
