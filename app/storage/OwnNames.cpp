#include "app/storage/OwnNames.h"

#include "app/storage/Scan.h"
#include "app/storage/ScanTransform.h"
#include "core/base/OutputFile.h"
#include "platform/preferences/Folders.h"

#include <algorithm>
#include <climits>

namespace fs = std::filesystem;

namespace {
constexpr OwnFile table[] = {
    {"info.json"}, {"thumb_00000.jpg"}, {"world_map.arkit"}, {"project.json"}, {"scene.json"},
    {"frame_#.jpg"}, {"depth_#.png"}, {"conf_#.png"}, {"calib_#.json"}, {"frames.mp4"}, {"frame_*.json", moveRecord},
    {"export.obj", moveMesh, true}, {"export_refined.obj", moveMesh, true}, {"points.ply", moveCloud},
    {"textured_output.obj", moveMesh, true}, {"textured_output.mtl", nullptr, true}, {"textured_output.jpg", nullptr, true},
    {"optimized_poses", nullptr, true}, {"optimized_poses/frame_*.json", moveRecord}, {"tracks.mp4", nullptr, true},
    {"images_resized"}, {"images_resized/frame_#.jpg"},
    {"zol"}, {"zol/synth_0.out", moveReconstruction}, {"zol/sfm_points.ply", moveFoundPoints}, {"keypoints"},
    {"fp_point_cloud.ply"}, {"density.png"}, {"normal.png"}, {"reference_scan"},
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

const std::span<const OwnFile> ownFiles = table;

std::vector<std::string> OwnFile::in(const fs::path& folder) const {
    if (name.find_first_of("#*") == name.npos) return fs::exists(folder / name) ? std::vector{std::string(name)} : std::vector<std::string>();
    std::vector<std::string> found;
    const fs::path place = fs::path(name).parent_path();
    if (!fs::is_directory(folder / place)) return found;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder / place))
        if (std::string one = place / entry.path().filename(); fits(one, name)) found.push_back(std::move(one));
    return found;
}

bool isOwnName(const fs::path& folder, std::string_view name) {
    if (name.size() > NAME_MAX) return false;
    const auto known = std::ranges::find_if(table, [&](const OwnFile& file) { return fits(name, file.name); });
    const bool isFile = known == std::end(table) ? std::ranges::count(texturePictures, name, &TexturePicture::file) : !known->isFolder();
    if (isFile && name.find('/') == name.npos) return true;
    if (!isFile && known == std::end(table)) return false;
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
