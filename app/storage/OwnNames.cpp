#include "app/storage/OwnNames.h"

#include "app/storage/Scan.h"
#include "core/base/OutputFile.h"
#include "platform/preferences/Folders.h"

#include <algorithm>
#include <climits>

namespace fs = std::filesystem;

namespace {
constexpr std::string_view folders[] = {"optimized_poses", "images_resized", "zol", "keypoints", "reference_scan"};

// '#' stands for a number, '*' for anything. Beside these there are `texturePictures`.
constexpr std::string_view files[] = {
    "info.json", "thumb_00000.jpg", "world_map.arkit", "frame_#.jpg", "depth_#.png", "conf_#.png", "calib_#.json", "frames.mp4",
    "frame_*.json",   // a scan that is moved gets all of them anew
    "export.obj", "export_refined.obj", "points.ply", "textured_output.obj", "textured_output.mtl", "textured_output.jpg",
    "tracks.mp4", "fp_point_cloud.ply", "density.png", "normal.png",
    "optimized_poses/frame_*.json", "images_resized/frame_#.jpg", "zol/synth_0.out", "zol/sfm_points.ply",
    "project.json", "scene.json",
};

bool fits(std::string_view name, std::string_view pattern) {
    const size_t open = pattern.find_first_of("#*");
    if (open == pattern.npos) return name == pattern;
    const std::string_view begin = pattern.substr(0, open), end = pattern.substr(open + 1);
    if (name.size() < begin.size() + end.size() || !name.starts_with(begin) || !name.ends_with(end)) return false;
    const std::string_view between = name.substr(begin.size(), name.size() - begin.size() - end.size());
    if (pattern[open] == '#') return !between.empty() && between.find_first_not_of("0123456789") == between.npos;
    return std::ranges::none_of(between, [](char c) { return c == '/' || c == '\n' || c == '\0'; });
}
}

bool isOwnName(const fs::path& folder, std::string_view name) {
    if (name.size() > NAME_MAX) return false;
    const bool isFile = std::ranges::any_of(files, [&](std::string_view pattern) { return fits(name, pattern); }) ||
                        std::ranges::any_of(texturePictures, [&](const TexturePicture& picture) { return name == picture.file; });
    if (isFile && name.find('/') == name.npos) return true;
    if (!isFile && !std::ranges::count(folders, name)) return false;
    // In the library a folder is a scan, whatever it is called: a reference that left its project keeps its name.
    std::error_code error;
    return !passesLink(folder, name) && !fs::equivalent(folder, documentsFolder(), error);
}

void noteLeftOut(const fs::path& scan, const Job& job) {
    std::error_code error;
    if (!fs::is_symlink(scan, error)) return;
    int count = 0;
    for (fs::directory_iterator entry(scan, error), end; !error && entry != end; entry.increment(error))
        count += !isWorkingFile(entry->path()) && !isOwnName(scan, entry->path().filename().native());
    if (count) job.note("The scan is a link, so only its own files are copied. Left out: " + std::to_string(count));
}

bool passesLink(const fs::path& folder, const fs::path& name) {
    std::error_code error;
    for (fs::path way = name.parent_path(); way.has_relative_path(); way = way.parent_path())
        if (fs::is_symlink(folder / way, error)) return true;
    return false;
}
