#pragma once

#include "core/base/Job.h"

#include <filesystem>
#include <string_view>

/// Whether `name` ("export.obj", "optimized_poses/frame_00000.json") is one that this program writes into a scan or a project,
/// and no link lies on the way to it from `folder`. It needn't be there.
/// A journal may come from anyone and lie anywhere, so nothing else is replaced or deleted on its word.
/// A new kind of file gets its name in here; until then `exchangeFiles` refuses it.
bool isOwnName(const std::filesystem::path& folder, std::string_view name);

/// For whoever copies a whole scan: tells the user of the other files, which `takeSnapshot` doesn't take from behind a link.
void noteLeftOut(const std::filesystem::path& scan, const Job& job);

/// Whether one of the folders between `folder` and `name` is a link.
bool passesLink(const std::filesystem::path& folder, const std::filesystem::path& name);
