#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"

#include <filesystem>
#include <functional>

/// Copies what a folder holds into another, except working files. `byLinks` gives the files second names where
/// the disk allows that, which takes no time. A cancelled copy is incomplete. Throws std::filesystem::filesystem_error.
void copyFolder(const std::filesystem::path& from, const std::filesystem::path& to, bool byLinks = false, const Job& job = {});

/// Gives `from` the name `to` unless something has it already. Zero or the error number.
int renameToFree(const std::filesystem::path& from, const std::filesystem::path& to);

/// Copies a folder beside itself under its name and a free number from 2 to 1000. `snapshot` fills a folder with what is to
/// be copied; `retitle` gives the copy its number, before anybody sees it. Returns the copy's folder.
Result<std::filesystem::path> duplicateFolder(const std::filesystem::path& from, const std::function<void(const std::filesystem::path& to)>& snapshot,
                                              const std::function<Result<void>(const std::filesystem::path& copy, int number)>& retitle, const Job& job = {});

/// Makes the copy of a scan a scan of its own: it forgets the original's identifier on the scan server, or its upload would
/// replace the original there. A folder that is no scan, or was never uploaded, stays as it is.
Result<void> forgetUpload(const std::filesystem::path& copy);

/// Deletes a folder with everything in it. After a failure it is still listed.
Result<void> removeFolder(const std::filesystem::path& folder);
