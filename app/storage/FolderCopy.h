#pragma once

#include "core/base/Job.h"

#include <filesystem>

/// Copies what a folder holds into another, except working files. `byLinks` gives the files second names where
/// the disk allows that, which takes no time. A cancelled copy is incomplete. Throws std::filesystem::filesystem_error.
void copyFolder(const std::filesystem::path& from, const std::filesystem::path& to, bool byLinks = false, const Job& job = {});

/// Gives `from` the name `to` unless something has it already. Zero or the error number.
int renameToFree(const std::filesystem::path& from, const std::filesystem::path& to);
