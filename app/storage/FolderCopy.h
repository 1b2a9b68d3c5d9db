#pragma once

#include <filesystem>

/// Copies what a folder holds into another, except half-written files of a running save.
/// Throws std::filesystem::filesystem_error.
void copyFolder(const std::filesystem::path& from, const std::filesystem::path& to);

/// Gives `from` the name `to` unless something has it already. Zero or the error number.
int renameToFree(const std::filesystem::path& from, const std::filesystem::path& to);
