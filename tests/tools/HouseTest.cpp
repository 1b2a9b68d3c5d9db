#include <algorithm>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <set>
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

// Scans come from anyone. Files are read through OutputFile.h, which asks the fence; what opens a file by its name, starts a
// program, deletes a folder or reads text as markup does not. Who adds a file or a library here has made sure that nothing foreign
// gets there, or only in one format that names no other files.
TEST(House, HasNoOtherDoors) {
    const struct { std::vector<std::string> words, files; } doors[] = {
        {{"O_RDONLY", "O_RDWR", "O_WRONLY"},
         {"core/base/OutputFile.cpp", "core/base/FolderLock.h", "app/recording/Journal.cpp", "app/storage/JournalState.cpp",
          "app/storage/ScanRun.cpp", "app/refine/ScanPoints.cpp", "platform/net/Browser.cpp"}},
        {{"fopen("}, {"core/sfm/Reconstruction.cpp"}},   // its log, in a folder that the run has made
        {{"freopen(", "gzopen", "fstream", "<QFile>", "QPixmap", "QIcon", "QMovie", "QtMultimedia", "unzOpen", "LoadASCIIFromFile",
          "LoadBinaryFromFile", "imgcodecs", "FileStorage", "OpenMesh/Core/IO", "png_image_begin_read_from_file"}, {}},
        {{"QImageReader"}, {"app/maps/MapTiles.cpp"}},
        {{"open3d/io"}, {"core/geometry/SimpleCloud.cpp"}},
        {{"videoio"}, {"core/video/module/VideoModule.cpp"}},
        {{"readNet"}, {"core/ml/Network.cpp"}},
        {{"zipOpen"}, {"core/exporters/ZipArchive.cpp"}},
        {{"curl_mime_filedata"}, {"platform/net/Http.cpp"}},
        {{"fromLocalFile", "\"file:"}, {"app/library/FileChooser.cpp", "app/share/ExportListScreen.cpp", "app/share/ShareFiles.cpp"}},
        {{"::copy_file(", "fs::copy(", "filesystem::copy("}, {"core/base/OutputFile.cpp", "core/mvicp/CaptureVideo.cpp"}},
        {{"remove_all("},
         {"core/base/OutputFile.cpp", "app/storage/FolderCopy.cpp", "app/storage/JournalState.cpp", "app/storage/Project.cpp"}},
        {{"runProgram(", "openUrl", "QProcess", "popen(", "std::system(", "execv", "execl", "posix_spawn"},
         {"platform/net/Browser.cpp", "platform/net/Browser.h", "platform/net/WebLogin.cpp", "app/share/ShareFiles.cpp",
          "app/shell/SettingsViewController.cpp", "app/refine/ScanPoints.cpp", "tools/main.cpp"}},
        {{"StyledText", "RichText", "MarkdownText", "AutoText"}, {"app/viewer/ProcessScanActionSheetView.qml"}},
    };
    // Of these it is known by which words they open files.
    const std::set<std::string> libraries{"Eigen", "OpenMesh", "ZXing", "arpa", "ceres", "curl", "epoxy", "libsecret", "minizip",
                                          "nlohmann", "open3d", "opencv2", "sys", "tbb", "unicode"};
    int used = 0;
    for (const char* top : {"app", "core", "platform", "tools"})
        for (const auto& entry : fs::recursive_directory_iterator(fs::path(SOURCES) / top)) {
            const std::string ending = entry.path().extension(), file = entry.path().lexically_relative(SOURCES);
            if ((ending != ".h" && ending != ".cpp" && ending != ".qml") || file.starts_with("tools/training/")) continue;
            std::ifstream lines(entry.path());
            for (std::string line; std::getline(lines, line);) {
                if (const size_t slash = line.find('/'); line.starts_with("#include <") && slash < line.find('>')) {
                    EXPECT_TRUE(libraries.contains(line.substr(10, slash - 10))) << file << " has " << line;
                }
                for (const auto& [words, files] : doors)
                    for (const std::string& word : words) {
                        if (line.find(word) == line.npos) continue;
                        ++used;
                        EXPECT_TRUE(std::ranges::count(files, file)) << file << " has " << word;
                    }
            }
        }
    EXPECT_GT(used, 30);
}
