#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"

#include <Eigen/Core>
#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// Writes `from`, moved, to the file `to`. What can't be moved because no reader understands it isn't written.
using Move = Result<void>(const std::filesystem::path& from, const std::filesystem::path& to, const Eigen::Matrix4f& transform);

/// A file or folder that this program writes into a scan or a project, beside `texturePictures`. Whoever adds one adds it to the table.
struct OwnFile {
    std::string_view name;   ///< '#' stands for a number, '*' for anything
    Move* move = nullptr;    ///< for one that lies in the scan's coordinates
    bool isMade = false;     ///< a run of a `ScanProcess` may bring it, in the place of an earlier one

    bool isFolder() const { return name.find('.') == name.npos; }
    /// What there is of it in `folder`.
    std::vector<std::string> in(const std::filesystem::path& folder) const;
};
extern const std::span<const OwnFile> ownFiles;

/// Whether `name` ("export.obj", "optimized_poses/frame_00000.json") is one that this program writes into a scan or a project,
/// and no link lies on the way to it from `folder`. It needn't be there.
/// A journal may come from anyone and lie anywhere, so nothing else is replaced or deleted on its word.
bool isOwnName(const std::filesystem::path& folder, std::string_view name);

/// For whoever copies a whole scan: tells the user of the other files, which `takeSnapshot` doesn't take from behind a link.
void noteLeftOut(const std::filesystem::path& scan, const Job& job);

/// Whether one of the folders between `folder` and `name` is a link.
bool passesLink(const std::filesystem::path& folder, const std::filesystem::path& name);
