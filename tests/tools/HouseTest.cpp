#include <algorithm>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace fs = std::filesystem;

namespace {
/// The house from the roof down. A folder may include what stands below its own line, never what stands beside or above.
struct Floor {
    std::vector<std::string> folders;
    const char* holds;
};
const std::vector<Floor> house{
    {{"bench"}, "measurements"},
    {{"tests"}, "one folder for each below, and sample scans"},
    {{"tools"}, "the command line, which also opens the window"},

    {{"app"}, "the table of screens that can be opened by name"},
    {{"app/capture"}, "the live picture and its controls: what the window shows first"},
    {{"app/library"}, "lists of scans and projects, one project"},
    {{"app/viewer"}, "one scan and all that can be done with it"},
    {{"app/ar", "app/editor", "app/maps", "app/scene", "app/share", "app/survey"},
        "screens that others open, and that open nothing themselves"},
    {{"app/shell"}, "window, layers, questions, settings and shared controls"},
    {{"app/export", "app/recording", "app/refine"},
        "formats; from the sensor to a saved scan; from there to the finished model. Without a window"},
    {{"app/storage"}, "scans, projects and settings on disk"},

    {{"platform/ar", "platform/net"}, "sensor and its session; servers, browser and logins"},
    {{"platform/preferences", "platform/scene", "platform/secrets"}, "stored values; scene graph and renderer; passwords"},
    {{"platform/queues"}, "threads and timers"},

    {{"core/BundleAdjustment"}, "poses by photographs"},
    {{"core/mvicp"}, "poses by depth"},
    {{"core/Fusion", "core/ml", "core/sfm"}, "depth images to surfaces; trained models; poses by photographs alone"},
    {{"core/tex"}, "textures"},
    {{"core/exporters", "core/mrf", "core/scene"}, "file formats; solver of labellings; photographs with their cameras"},
    {{"core/meshing"}, "welding, smoothing, simplifying, clouds to meshes"},
    {{"core/barcode", "core/geometry", "core/video"}, "barcodes; meshes, clouds, boxes, frames; video files"},
    {{"core/base"}, "results, jobs, files, text and parallel loops"},
};

/// The line of a folder, counted from the roof; -1 when the house has no such folder.
int floorOf(const std::string& folder) {
    for (size_t i = 0; i < house.size(); ++i)
        if (std::count(house[i].folders.begin(), house[i].folders.end(), folder)) return int(i);
    return -1;
}

/// "app/viewer" of "app/viewer/actions/Foot.cpp", "tools" of "tools/commands/foot.cpp".
std::string folderOf(const fs::path& file) {
    const std::string first = *file.begin(), second = *std::next(file.begin());
    const bool parted = first == "app" || first == "platform" || first == "core";
    return parted && std::distance(file.begin(), file.end()) > 2 ? first + "/" + second : first;
}
}

TEST(House, IncludesPointDown) {
    int arrows = 0;
    for (const char* top : {"app", "bench", "core", "platform", "tools"})
        for (const auto& entry : fs::recursive_directory_iterator(fs::path(SOURCES) / top)) {
            const std::string ending = entry.path().extension();
            if (ending != ".h" && ending != ".cpp") continue;
            const fs::path file = entry.path().lexically_relative(SOURCES);
            const std::string from = folderOf(file);
            ASSERT_GE(floorOf(from), 0) << file << " lies in a folder that this house doesn't list yet";
            std::ifstream lines(entry.path());
            for (std::string line; std::getline(lines, line);) {
                if (!line.starts_with("#include \"") || line.find('/') == std::string::npos) continue;
                const std::string included = line.substr(10, line.rfind('"') - 10), to = folderOf(included);
                if (to == from) continue;
                ++arrows;
                EXPECT_GT(floorOf(to), floorOf(from)) << file << " includes \"" << included << "\"";
            }
        }
    EXPECT_GT(arrows, 1000);
}
