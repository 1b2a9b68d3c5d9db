#include "app/maps/ScanMapPage.h"

#include "app/export/ExportTo.h"
#include "app/export/ScanSnapshot.h"
#include "app/maps/MapCamera.h"
#include "app/maps/MapTiles.h"
#include "app/storage/AppSettings.h"
#include "core/base/OutputFile.h"
#include "platform/preferences/Folders.h"
#include "platform/queues/MainQueue.h"

#include <Eigen/LU>
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <nlohmann/json.hpp>

namespace fs = std::filesystem;
using nlohmann::json;

namespace {
std::string base64(std::string_view bytes) {
    constexpr char digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::string text((bytes.size() + 2) / 3 * 4, '=');
    auto byte = [&](size_t i) { return i < bytes.size() ? unsigned(uint8_t(bytes[i])) : 0u; };
    for (size_t i = 0, to = 0; i < bytes.size(); i += 3, to += 4) {
        const unsigned three = byte(i) << 16 | byte(i + 1) << 8 | byte(i + 2);
        text[to] = digits[three >> 18], text[to + 1] = digits[three >> 12 & 63];
        if (i + 1 < bytes.size()) text[to + 2] = digits[three >> 6 & 63];
        if (i + 2 < bytes.size()) text[to + 3] = digits[three & 63];
    }
    return text;
}

/// JSON that can stand in a page: no text in it ends the script around it.
std::string forPage(const json& document) {
    std::string text = document.dump(-1, ' ', false, json::error_handler_t::replace), safe;
    for (const char c : text) c == '<' ? safe += "\\u003c" : safe += c;
    return safe;
}

/// Beyond 180 degrees where the way crosses the date line: it would else go around the earth.
double longitudeNear(const ScanOnEarth& found, const GeodeticPosition& place) {
    return found.place.longitude + std::remainder(place.longitude - found.place.longitude, 360);
}

json lineOf(const ScanOnEarth& found) {
    json line = json::array();
    for (const GeodeticPosition& place : found.tracks.path) line.push_back({longitudeNear(found, place), place.latitude});
    return line;
}

/// The pictures of the ground that the user's tile server has for the way and 40 m around, coarser ones for a long way. One that doesn't come leaves the
/// page's grid bare.
json tilesAround(const ScanOnEarth& found, const Job& job) {
    json tiles = json::array();
    if (AppSettings::mapTileAddress.get().empty()) return tiles;
    constexpr int most = 8;   // a side
    QRectF area(MapCamera::onMap(found.place.latitude, found.place.longitude), QSizeF());
    for (const GeodeticPosition& place : found.tracks.path) {
        const QPointF point = MapCamera::onMap(place.latitude, longitudeNear(found, place));
        area = QRectF(QPointF(std::min(area.left(), point.x()), std::min(area.top(), point.y())), QPointF(std::max(area.right(), point.x()), std::max(area.bottom(), point.y())));
    }
    const double around = 40 / (40'075'017 * std::cos(found.place.latitude * M_PI / 180));
    area.adjust(-around, -around, around, around);
    int zoom = MapTiles::largestZoom;
    auto tileAt = [&](double place) { return int(std::floor(std::ldexp(place, zoom))); };
    while (zoom > 0 && std::max(tileAt(area.right()) - tileAt(area.left()), tileAt(area.bottom()) - tileAt(area.top())) >= most) --zoom;
    const int side = 1 << zoom, left = tileAt(area.left()), right = tileAt(area.right());
    const int top = std::max(tileAt(area.top()), 0), bottom = std::min(tileAt(area.bottom()), side - 1);
    int missing = 0;   // one after the other: a server that is down isn't waited for each time
    std::string trouble;
    const Job timed({}, {}, [job, until = monotonicTime() + 20] { return job.cancelled() || monotonicTime() > until; });
    for (int y = top; y <= bottom; ++y)
        for (int x = left; x <= right && missing < 3 && !timed.cancelled(); ++x) {
            const auto bytes = MapTiles::read(zoom, (x % side + side) % side, y, timed.separate());
            missing = bytes ? 0 : missing + 1;
            if (!bytes) {
                trouble = timed.cancelled() ? "The map's server is too slow" : bytes.reason();
                continue;
            }
            tiles.push_back({{"z", zoom}, {"x", x}, {"y", y},
                             {"picture", std::string(bytes->starts_with("\x89PNG") ? "data:image/png;base64," : "data:image/jpeg;base64,") + base64(*bytes)}});
        }
    if (tiles.empty() && !trouble.empty() && !job.cancelled()) job.note("The page has a grid in place of the map's pictures: " + trouble);
    return tiles;
}

std::string sixDecimals(double value) {
    char text[400];
    std::snprintf(text, sizeof text, "%f", value);
    return text;
}
}

Result<ScanOnEarth> ScanOnEarth::find(const Scan& scan) {
    ScanOnEarth found;
    found.place = get_arkit_to_gps_alignment(scan.url.c_str(), &found.tracks);
    if (found.place.success) return found;
    const auto frames = scan.loadCameraFrames({}, false);
    if (std::none_of(frames.begin(), frames.end(), [](const CameraFrame& frame) { return frame.hasGPS; }))
        return Failure{"This scan has no GPS information\nScans get it while \"GPS Tag Scans\" is on in the settings."};
    return Failure{"The GPS signal was too weak to find the place\nTake a longer scan outdoors."};
}

std::string ScanOnEarth::accuracyText() const {
    char text[64];
    std::snprintf(text, sizeof text, "GPS Accuracy: < %.0f meters", place.meanAccuracy);
    return text + std::string(place.isDirectionCertain ? "" : " · Direction uncertain");
}

Result<void> writeScanMapPage(const Scan& original, const ScanOnEarth& found, const fs::path& page, const Job& job) try {
    const TemporaryFolder work;
    const ExportOptions options{.textureEnabled = true, .zipFilesEnabled = false, .modelName = "model", .appendDateToName = false};
    const auto snapshot = ScanSnapshot::take(original, ScanSnapshot::Models);   // an edit moves the model and tells by how much
    if (!snapshot) return snapshot.failure();
    const Scan& scan = snapshot->scan();
    const Eigen::Matrix4f capturedFromModel = scan.shownFromCaptured().inverse();
    const auto files = exportTo(scan, exportFormat(ExportType::GLB), options, work.path(), job.part(0, 0.8f));
    if (!files) return Failure{files.cancelled() ? files.reason() : "Could not export model: " + files.reason()};
    const auto model = MappedFile::open(files->at(0));
    if (!model) return model.failure();

    json tiles = tilesAround(found, job);
    const std::string credit = tiles.empty() ? std::string() : AppSettings::mapTileCredit.get();
    const json document{{"title", scan.scanInfo && scan.scanInfo->title ? *scan.scanInfo->title : "Scan Map"},
                        {"info", found.accuracyText()},
                        {"path", lineOf(found)},
                        {"capturedFromModel", std::vector<float>(capturedFromModel.data(), capturedFromModel.data() + 16)},
                        {"tiles", std::move(tiles)},
                        {"credit", credit}};

    const fs::path parts = resourcesFolder() / "mapbox-data";
    const auto frame = readFile(parts / "index_template.html"), libraries = readFile(parts / "libraries.js");
    const auto licences = readFile(parts / "libraries.LICENSES.txt");
    for (const auto* part : {&frame, &libraries, &licences})
        if (!*part) return part->failure();
    const std::pair<std::string_view, std::string> values[] = {
        {"%%MODEL_LAT%%", sixDecimals(found.place.latitude)}, {"%%MODEL_LONG%%", sixDecimals(found.place.longitude)},
        {"%%MODEL_ALT%%", sixDecimals(0)}, {"%%MODEL_ROTATION%%", sixDecimals(found.place.heading)},
        {"%%SCAN%%", forPage(document)}, {"%%MODEL%%", base64(model->text())}, {"%%LIBRARIES%%", *libraries},
        {"%%LICENCES%%", *licences}};

    // Each value once through: what stands in one is never taken for a placeholder.
    OutputFile file(page);
    const std::string_view text = *frame;
    for (size_t at = 0; at < text.size();) {
        const size_t mark = std::min(text.find("%%", at), text.size());
        file.write(text.substr(at, mark - at));
        at = mark;
        if (at == text.size()) break;
        const auto value = std::find_if(std::begin(values), std::end(values), [&](const auto& one) { return text.substr(at).starts_with(one.first); });
        if (value == std::end(values)) file.write(text.substr(at, 2)), at += 2;
        else file.write(value->second), at += value->first.size();
    }
    if (!job.report(0.95f)) return Failure::cancelled();
    return file.commit();
} catch (const std::exception& error) {
    return Failure{error.what()};
}

static fs::path pagesFolder() { return cacheFolder() / "maps"; }

void removeOldScanMapPages() {
    const auto yesterday = fs::file_time_type::clock::now() - std::chrono::hours(24);
    std::error_code error;
    for (fs::directory_iterator entry(pagesFolder(), error), end; !error && entry != end; entry.increment(error)) {
        std::error_code ignored;
        const auto written = entry->last_write_time(ignored);
        if (!ignored && entry->path().extension() == ".html" && written < yesterday) fs::remove(entry->path(), ignored);
    }
}

Result<fs::path> newScanMapPage(const Scan& scan) {
    removeOldScanMapPages();
    std::error_code error;
    fs::create_directories(pagesFolder(), error);
    if (error) return Failure{"Can't make the folder \"" + pagesFolder().string() + "\": " + error.message()};
    char name[32];
    std::snprintf(name, sizeof name, "%016zx.html", std::hash<std::string>()(scan.url));
    return pagesFolder() / name;
}
