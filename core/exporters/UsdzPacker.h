#pragma once

#include "core/base/Result.h"

#include <filesystem>
#include <vector>

/// Packs files into a USDZ package: stored uncompressed in the given order, but the USD layer first, each by its
/// bare name and with its data at a multiple of 64 bytes. The same files always give the same package.
/// A failure, also one past the format's 4 GiB, leaves an earlier package as it was.
Result<void> PackUSDZ(std::vector<std::filesystem::path> files, const std::filesystem::path& usdz);
