#pragma once

#include "core/base/Result.h"

#include <filesystem>

// What lies in a scan's folder may come from anyone. It reaches nothing else: not by "..", not by an absolute name, not by a link.
// Whatever reads or writes files (OutputFile.h) asks here. Whoever lists, copies or moves what lies there must still decide on links.

/// Whether the last part of a path may be a link to anywhere, since it is renamed, deleted or replaced instead of followed.
enum class LastPart { Followed, Itself };

/// From now on no path that begins in `folder` ends elsewhere. The folder itself may be reached by links, but for those
/// that lead out of another fenced folder, or to a folder that holds them and so all their neighbours: these fail.
Result<void> fence(const std::filesystem::path& folder);

/// Fails when a path begins in a fenced folder and ends outside of it. What isn't there yet ends where it would be made.
Result<void> staysInFence(const std::filesystem::path& path, LastPart last = LastPart::Followed);
/// The same for a path that is open as `file`, whatever the path has come to mean since.
Result<void> staysInFence(const std::filesystem::path& path, int file);

/// Where `name`, which a file told us, stands in `folder`. Fails when it leads elsewhere.
Result<std::filesystem::path> inside(const std::filesystem::path& folder, const std::filesystem::path& name, LastPart last = LastPart::Followed);
