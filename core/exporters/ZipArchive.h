#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"

#include <filesystem>
#include <vector>

/// Packs files, and folders with their contents, into a compressed ZIP archive of any size.
Result<void> writeZipArchive(const std::vector<std::filesystem::path>& items, const std::filesystem::path& archive, const Job& job = {});
