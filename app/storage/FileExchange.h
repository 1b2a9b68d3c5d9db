#pragma once

#include "core/base/FolderLock.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// Several files of a scan belong together: a model, its texture, the counts in the record. They are exchanged
// together or not at all, also when the program dies between two renames. The earlier files wait in ".replaced"
// until the exchange is complete; whoever opens the scan next and finds that folder puts them back.
// `ScanRun` is the way to use this; only it calls `exchangeFiles`.

/// Keeps the files and the record of a scan as they are, against other threads and programs: `Shared` to read
/// several files that belong together, `Alone` to change them. Hold it for moments, since saving the record waits
/// for it, and never twice in one thread. First takes back what a killed program left unfinished.
class ScanLock {
public:
    explicit ScanLock(const std::filesystem::path& scan, FolderLock::Use use = FolderLock::Alone);

private:
    std::optional<FolderLock> lock_;
};

/// Takes back an exchange that a killed program left unfinished. Opening a scan calls it.
void settleExchange(const std::filesystem::path& scan);
/// Whether a file is in the folder, or waits for an exchange to be taken back. So one can tell what a folder is before settling it.
bool isThereOrReplaced(const std::filesystem::path& folder, const char* name);

/// Fills the folder `to` with the scan's files as they are between two exchanges: all of them, or those of `names`
/// that exist (files or whole folders). On the scan's own disk this takes no time and no space, since the files only
/// get second names: read them at leisure, but write nothing into them. A scan that is a link may lead to any folder of
/// the user's, so "all" are there only those with our own names, and links are refused. Throws std::runtime_error.
void takeSnapshot(const std::filesystem::path& scan, const std::filesystem::path& to, const std::vector<std::string>& names = {});

/// Puts the files and folders `made` from `work` in the place of the scan's, and takes those of `outdated` away.
/// Names are relative to both folders. The caller holds the scan's lock, and `work` lies on the same disk.
/// Throws std::runtime_error, after which everything is as it was; so it does for a name that `isOwnName` (OwnNames.h) doesn't know.
void exchangeFiles(const std::filesystem::path& scan, const std::filesystem::path& work,
                   const std::vector<std::string>& made, const std::vector<std::string>& outdated);
