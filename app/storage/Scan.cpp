#include "app/storage/Scan.h"

#include "app/storage/AppSettings.h"
#include "app/storage/DateText.h"
#include "app/storage/FileExchange.h"
#include "app/storage/FolderCopy.h"
#include "app/storage/JournalState.h"
#include "app/storage/RecordMerge.h"
#include "core/base/CharacterText.h"
#include "core/base/Fence.h"
#include "core/base/Json.h"
#include "core/base/Log.h"
#include "core/base/NumberText.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/exporters/MeshToCloud.h"
#include "core/geometry/FrameLoader.h"
#include "platform/preferences/Folders.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <ctime>
#include <map>
#include <sys/stat.h>

namespace fs = std::filesystem;
using nlohmann::json;

namespace {
constexpr const char *recordName = "info.json", *texturedModel = "textured_output.obj", *refinedMesh = "export_refined.obj";

bool present(const fs::path& path) {
    std::error_code error;
    return fs::exists(path, error);
}

std::optional<fs::path> firstPresent(const fs::path& folder, std::initializer_list<const char*> names) {
    for (const char* name : names) if (present(folder / name)) return folder / name;
    return {};
}

/// The names in a folder that contain both texts; nothing when it can't be listed.
std::optional<std::vector<std::string>> namesWith(const fs::path& folder, std::string_view prefix, std::string_view suffix) {
    std::vector<std::string> names;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        std::string name = entry->path().filename();
        if (name.find(prefix) != std::string::npos && name.find(suffix) != std::string::npos) names.push_back(std::move(name));
    }
    if (error) return {};
    return names;
}

std::string withImageEnding(std::string name) {
    for (size_t at; (at = name.find(".json")) != std::string::npos;) name.replace(at, 5, ".jpg");
    return name;
}

std::string localTime(const char* format) {
    std::time_t now = std::time(nullptr);
    std::tm parts{};
    localtime_r(&now, &parts);
    char text[64];
    return {text, std::strftime(text, sizeof text, format, &parts)};
}

/// `otherwise` for titles that make no name, or a hidden one.
std::string safeFileName(const std::string& title, const std::string& otherwise) {
    constexpr size_t longest = 239;   // file systems take names of 255 bytes; the time and the extension need some of them
    const std::string name(withinBytes(whitespaceToUnderscores(sanitizedFileName(title)), longest));
    return name.empty() || name[0] == '.' ? otherwise : name;
}

/// Shortest form that reads back, always with a decimal point or an exponent.
std::string coordinateText(double value) {
    char text[400];
    auto format = value != 0 && std::abs(value) < 1e-4 ? std::chars_format::scientific : std::chars_format::fixed;
    std::string number(text, std::to_chars(text, text + sizeof text, value, format).ptr);
    return number.find_first_of(".e") == std::string::npos ? number + ".0" : number;
}
}

std::shared_ptr<Scan> Scan::init(const fs::path& path) {
    const auto marks = {"export.obj", "export_refined.obj", "depth_00000.png", "points.ply"};
    if (std::ranges::any_of(marks, [&](const char* name) { return isThereOrReplaced(path, name); })) settleExchange(path);
    if (!firstPresent(path, marks) && !hasJournal(path)) return nullptr;
    // Else deleting or exporting this "scan" would take along all that was captured for the project.
    if (present(path / "project.json")) return nullptr;
    if (auto fenced = fence(path); !fenced) {
        logLine(fenced.reason());
        return nullptr;
    }
    std::error_code error;
    fs::path folder = fs::absolute(path, error).lexically_normal();
    if (!folder.has_filename()) folder = folder.parent_path();  // "name/"
    auto created = dateOfName(folder.filename());
    if (!created) created = fileDate(path, FileDateKey::creationDate);
    std::shared_ptr<Scan> scan(new Scan(folder, created.value_or(std::chrono::system_clock::now())));
    scan->loadScanInfo();
    return scan;
}

std::shared_ptr<Scan> Scan::create(const fs::path& parent, const fs::path& exact) {
    std::error_code error;
    fs::path folder = exact;
    if (exact.empty()) {
        // Another capture may take the same name between the look and the making.
        bool made = false;
        while (!made && !error) {
            auto free = uniqueNewScanURL(parent);
            if (!free) break;
            folder = *free;
            fs::create_directories(folder.parent_path(), error);
            if (!error) made = fs::create_directory(folder, error);
        }
        if (!made) folder.clear();
    } else if (!present(folder)) {
        fs::create_directories(folder, error);
    }
    if (folder.empty() || !fs::is_directory(folder, error)) {
        logLine("failed to create " + folder.string());
        return nullptr;
    }
    std::shared_ptr<Scan> scan(new Scan(fs::absolute(folder).lexically_normal(), std::chrono::system_clock::now()));
    if (!fence(scan->url)) return nullptr;
    scan->scanInfo.emplace();
    // What others write from now on, such as a title, stays; an earlier record is replaced.
    if (!present(scan->url / recordName)) scan->lastRecord_ = toJson(*scan->scanInfo).dump();
    return scan;
}

std::vector<std::shared_ptr<Scan>> Scan::loadAllScans() {
    auto folders = sortedContents(documentsFolder(), FileDateKey::creationDate, false);
    if (!folders) {
        logLine("failed_listdir");
        return {};
    }
    removeAbandoned(documentsFolder());
    std::vector<std::shared_ptr<Scan>> scans(folders->size());
    parallelFor(scans.size(), [&](size_t i) {
        try {
            scans[i] = init((*folders)[i]);
        } catch (const std::exception& error) {
            logLine("\"" + (*folders)[i].string() + "\" can't be opened: " + error.what());
        }
    }, 8);
    std::erase(scans, nullptr);
    std::stable_sort(scans.begin(), scans.end(), [](const auto& a, const auto& b) { return a->creationDate > b->creationDate; });
    return scans;
}

Result<fs::path> Scan::duplicate() const {
    if (journalState(url) != JournalState::None) return Failure{"The recording isn't finished yet"};
    return duplicateFolder(url, [&](const fs::path& now) { takeSnapshot(url, now); }, [&](const fs::path& copy, int number) -> Result<void> {
        if (auto own = forgetUpload(copy); !own) return own;
        if (!scanInfo || !scanInfo->title) return {};
        auto scan = init(copy);
        if (!scan || !scan->scanInfo) return {};
        scan->scanInfo->title = *scanInfo->title + " " + std::to_string(number);
        return scan->saveScanInfo();
    });
}

Result<void> Scan::remove() const {
    if (journalState(url) == JournalState::InUse) return Failure{"This scan is still being recorded or saved"};
    return removeFolder(url);
}

void Scan::loadScanInfo() {
    if (!present(url / recordName)) return;
    auto document = readJson(url / recordName);
    if (!document) {
        logLine("JSON decoder error: " + document.reason());
        return;
    }
    scanInfo = scanInfoFromJson(*document);
    lastRecord_ = toJson(*scanInfo).dump();
}

Result<void> Scan::prepareRecord() {
    if (scanInfo) return {};
    if (present(url / recordName)) return Failure{"The record of this scan is damaged: " + (url / recordName).string()};
    scanInfo = scanInfoFromJson({});   // a scan of another program
    return {};
}

Result<void> Scan::saveScanInfo() {
    if (!scanInfo) return {};
    const ScanLock lock(url);
    if (!cleaned_) removeAbandoned(url);
    cleaned_ = true;
    auto written = writeRecord(url / recordName);
    if (!written) return written.failure();
    lastRecord_ = std::move(*written);
    return {};
}

Result<std::string> Scan::writeRecord(const fs::path& file) const {
    json record = toJson(*scanInfo), document = record;
    auto onDisk = lastRecord_.empty() ? Result<json>(json()) : readJson(url / recordName);
    if (onDisk && onDisk->is_object()) {
        onDisk->update(toJson(scanInfoFromJson(*onDisk)));
        document = mergedRecord(json::parse(lastRecord_), record, std::move(*onDisk));
    }
    if (auto written = writeJson(file, document); !written) {
        logLine("Failed to save json: " + written.reason());
        return written.failure();
    }
    return record.dump();
}

std::string Scan::shownName() const { return scanInfo && scanInfo->title ? *scanInfo->title : relativeDate(creationDate); }

bool Scan::textureFits() const { return !(scanInfo && scanInfo->refinedSinceTextured && present(url / refinedMesh)); }

std::optional<fs::path> Scan::meshURL() const {
    if (textureFits() && present(url / texturedModel)) return url / texturedModel;
    return untexturedMeshURL();
}

bool Scan::hasTexturedModel() const { return textureFits() && hasTextureFiles(); }

fs::path Scan::textureURL() const { return hasTexturedModel() ? url / "textured_output.jpg" : fs::path(); }

Eigen::Matrix4f Scan::shownFromCaptured() const {
    return scanInfo && meshURL() == url / texturedModel ? scanInfo->editedFromCaptured() : Eigen::Matrix4f::Identity();
}

Result<void> Scan::needTexture() const {
    if (hasTexturedModel()) return {};
    return Failure{hasTextureFiles() ? "The texture fits the mesh before refining; texture the scan again" : "Model has not been textured yet"};
}

std::optional<fs::path> Scan::untexturedMeshURL() const { return firstPresent(url, {refinedMesh, "export.obj"}); }

bool Scan::hasTextureFiles() const { return present(url / "textured_output.jpg") && present(url / texturedModel); }

std::optional<fs::path> Scan::thumbnailURL() const { return firstPresent(url, {"thumb_00000.jpg", "frame_00000.jpg"}); }

size_t Scan::countFiles(std::string_view prefix, std::string_view suffix) const {
    auto names = namesWith(url, prefix, suffix);
    return names ? names->size() : 0;
}

std::vector<fs::path> Scan::frameImageURLs() const {
    auto names = namesWith(url, "frame_", ".jpg").value_or(std::vector<std::string>());
    std::sort(names.begin(), names.end());
    std::vector<fs::path> paths;
    for (const std::string& name : names) paths.push_back(url / name);
    return paths;
}

bool Scan::hasDepthForAllFrames() const {
    constexpr size_t longestGap = 4;   // frames
    auto depths = namesWith(url, "depth_", ".png"), records = namesWith(url, "frame_", ".json");
    if (!depths || !records || records->empty()) return false;
    std::sort(depths->begin(), depths->end());
    std::sort(records->begin(), records->end());
    size_t lost = 0, gap = 0;
    for (const std::string& record : *records) {
        const std::string depth = "depth_" + record.substr(record.find("frame_") + 6, record.rfind(".json") - record.find("frame_") - 6) + ".png";
        if (std::binary_search(depths->begin(), depths->end(), depth)) gap = 0;
        else if (++lost; ++gap > longestGap) return false;
    }
    return lost * 20 <= records->size();
}

bool Scan::hasOnlyImages() const {
    return !untexturedMeshURL() && !present(url / texturedModel) && !present(url / "points.ply") && !hasJournal(url) && !countFiles("frame_", ".json") && !countFiles("calib_", ".json");
}

bool Scan::hasDepthOffset() const {
    return AppSettings::useWeirdDepthOffset.get() && !(scanInfo && scanInfo->captureMode == ScanMode::TrueDepth);
}

std::optional<GeoLocation> Scan::location() const {
    if (!scanInfo || !scanInfo->gpsLatitude || !scanInfo->gpsLongitude || !scanInfo->gpsAltitude) return {};
    return GeoLocation{.latitude = *scanInfo->gpsLatitude, .longitude = *scanInfo->gpsLongitude,
                       .altitude = *scanInfo->gpsAltitude, .time = creationDate};
}

std::optional<std::string> Scan::gpsCoordinateString() const {
    if (!scanInfo || !scanInfo->gpsLatitude || !scanInfo->gpsLongitude) return {};
    return coordinateText(*scanInfo->gpsLatitude) + "," + coordinateText(*scanInfo->gpsLongitude);
}

fs::path Scan::usdzURL() const {
    return url / ((scanInfo && scanInfo->title ? safeFileName(*scanInfo->title, "model") : "model") + ".usdz");
}

std::string Scan::exportFileName(std::optional<std::string> extension, const std::string& defaultName, bool appendTime,
                                 bool forceDefault) const {
    std::string name = scanInfo && scanInfo->title && !forceDefault ? safeFileName(*scanInfo->title, defaultName) : defaultName;
    if (appendTime) name += localTime("_%H_%M_%S");
    if (!extension || extension->empty()) return name;
    std::transform(extension->begin(), extension->end(), extension->begin(),
                   [](unsigned char c) { return char(std::tolower(c)); });
    return name + "." + *extension;
}

std::vector<CameraFrame> Scan::loadCameraFrames(const fs::path& folder, bool requireImages) const {
    std::error_code error;
    const PoseSource source = folder.empty() ? posesInUse(url) : PoseSource::Recorded;
    const fs::path from = !folder.empty() ? folder : source == PoseSource::Optimized ? url / "optimized_poses" : url;
    std::map<std::string, Eigen::Matrix4f> found;   // by the record's name; these poses have no records of their own
    if (source == PoseSource::Photographs) try {
        for (const FrameData& frame : LoadWithPosesInUse(url))
            found[fs::path(frame.jsonPath).filename()] = flipCameraAxes(frame.camera.imagePose);
    } catch (const std::runtime_error& failure) {
        logLine(failure.what());   // there is no photograph
    }

    std::vector<std::string> names;
    for (fs::directory_iterator entry(from, error), end; !error && entry != end; entry.increment(error)) {
        std::string name = entry->path().filename();
        if (name[0] != '.' && name.find("frame_") != std::string::npos && name.find(".json") != std::string::npos)
            names.push_back(std::move(name));
    }
    if (error) return {};
    std::sort(names.begin(), names.end());

    std::vector<std::optional<CameraFrame>> slots(names.size());
    parallelFor(names.size(), [&](size_t i) {
        const auto record = readJson(from / names[i]);
        if (!record || !record->is_object()) return;
        CameraFrame frame = cameraFrameFromJson(*record);
        if (const auto pose = found.find(names[i]); pose != found.end()) frame.cameraPoseARFrame = pose->second;
        std::error_code ignored;
        for (const fs::path& place : {from, url}) {
            fs::path image = place / withImageEnding(names[i]);
            if (frame.imageUrl.empty() && fs::exists(image, ignored)) frame.imageUrl = image;
        }
        if (!requireImages || !frame.imageUrl.empty()) slots[i] = std::move(frame);
    }, 16);
    std::vector<CameraFrame> frames;
    for (auto& frame : slots) if (frame) frames.push_back(std::move(*frame));
    return frames;
}

Result<void> Scan::exportPointCloud(const fs::path& output, float voxelSize) const {
    const auto mesh = meshURL();
    if (!mesh) return Failure{"No valid model found"};
    return convert_mesh_to_cloud(*mesh, textureURL(), output, voxelSize, {.colorsCommaSeparated = true});
}

std::optional<fs::path> uniqueNewScanURL(const fs::path& parent) {
    fs::path name = (parent.empty() ? documentsFolder() : parent) / localTime("%Y_%m_%d_%H_%M_%S");
    for (int i = 0; i <= 100; ++i) {
        fs::path candidate = i ? fs::path(name.string() + std::to_string(i)) : name;
        std::error_code error;
        if (!fs::exists(fs::symlink_status(candidate, error))) return candidate;
    }
    return {};
}

const Pixels8& emptyThumbnailImage() {
    static const Pixels8 image = [] {
        auto read = readImage(resourcesFolder() / "empty_thumb.png");
        return read ? std::move(*read) : Pixels8(240, 240, 3, 128);
    }();
    return image;
}
