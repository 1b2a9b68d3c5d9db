#include "app/recording/Journal.h"

#include "app/recording/PointRing.h"
#include "app/storage/JournalState.h"
#include "core/base/Json.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/geometry/DepthImages.h"
#include "core/geometry/FrameRecord.h"
#include "core/geometry/MatrixCoding.h"
#include "platform/queues/MainQueue.h"

#include <cmath>
#include <cstring>
#include <fcntl.h>
#include <stdexcept>
#include <unistd.h>

namespace fs = std::filesystem;
using nlohmann::json;

namespace capture {
namespace {
constexpr int64_t reserveStep = 16 << 20;   // bytes; enough for an hour of lines
constexpr double syncEvery = 3;             // seconds

/// A point as it is stored: half the size, with the same colour.
struct StoredPoint {
    float position[3], normal[3], depth;
    uint8_t color[3], confidence;
};
static_assert(sizeof(StoredPoint) == 32);

StoredPoint stored(const ParticleUniforms& point) {
    StoredPoint stored{};
    std::copy_n(point.position, 3, stored.position), std::copy_n(point.normal, 3, stored.normal);
    for (int k = 0; k < 3; ++k) stored.color[k] = uint8_t(std::lround(point.color[k] * 255));
    stored.depth = point.depth, stored.confidence = uint8_t(point.confidence);
    return stored;
}

ParticleUniforms restored(const StoredPoint& stored) {
    ParticleUniforms point{};
    std::copy_n(stored.position, 3, point.position), std::copy_n(stored.normal, 3, point.normal);
    for (int k = 0; k < 3; ++k) point.color[k] = float(stored.color[k]) / 255;
    point.depth = stored.depth, point.confidence = float(stored.confidence);
    return point;
}

template <class Matrix, class Decode>
Matrix matrix(const json& line, const char* key, Decode decode) {
    return decode(line.at(key).get<std::vector<float>>()).value();
}

json header(const Recording& recording) {
    return {{"mode", int(recording.mode)}, {"voxelSize", recording.voxelSize}, {"mask", int(recording.mask)},
            {"purpose", int(recording.purpose)}, {"project", recording.project.string()},
            {"earlier", recording.earlier ? recording.earlier->url.string() : ""},
            {"depthOffset", int(recording.reading.offset)}, {"depthThroughCentres", recording.reading.throughCentres}};
}

// A journal may come from elsewhere, so what it tells is checked. These throw for what no recording has.

template <class Enum>
Enum known(const json& header, const char* key, Enum last) {
    const int value = header.at(key);
    if (value < 0 || value > int(last)) throw std::out_of_range(key);
    return Enum(value);
}

void checkCamera(const Eigen::Matrix4f& worldFromCamera, const Eigen::Matrix3f& intrinsics, ImageSize picture) {
    const bool fits = picture.width > 0 && picture.height > 0 && uint64_t(picture.width) * uint64_t(picture.height) <= limits::photographPixels;
    if (!fits || !isRigid(worldFromCamera) || !lensFlaw(intrinsics, picture).empty()) throw std::out_of_range("camera");
}

/// That a lens was made for, since it looks through its middle.
ImageSize pictureOf(const Eigen::Matrix3f& intrinsics) {
    const auto side = [](float middle) { return int(std::lround(std::clamp(2 * middle, 0.f, 65536.f))); };
    return {side(intrinsics(0, 2)), side(intrinsics(1, 2))};
}

/// False when the earlier scan can't be opened any more. `folder` is the journal's.
bool read(const json& header, const fs::path& folder, Recording& recording) {
    recording.mode = known(header, "mode", ScanMode::TrueDepth);
    recording.voxelSize = header.at("voxelSize").get<float>();
    if (!(recording.voxelSize >= 0.001f && recording.voxelSize <= 0.1f)) throw std::out_of_range("voxelSize");
    recording.mask = known(header, "mask", DepthMaskModeSegmentation);
    recording.purpose = known(header, "purpose", AppCaptureMode::captureNewProjectScan);
    recording.project = header.at("project").get<std::string>();
    recording.reading = {known(header, "depthOffset", ar::Offset::Fading), header.at("depthThroughCentres").get<bool>()};
    if (header.at("earlier").get<std::string>().empty()) return true;
    // Never by the name that is told, which could be that of any scan of the user's.
    if (!fs::is_symlink(folder / earlierFolder)) recording.earlier = Scan::init(folder / earlierFolder);
    return recording.earlier != nullptr;
}
}

// ---- writing

Journal::Journal(const Recording& recording) : folder_(recording.scan->url / journalFolder) {
    std::error_code error;
    fs::create_directory(folder_, error);
    file_ = ::open(journalFile(recording.scan->url).c_str(), O_RDWR | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0666);
    if (file_ < 0) logFormat("[capture] no journal: %s", std::strerror(errno));
    else lockJournal(file_);
    write(json{{"recording", header(recording)}}.dump());
}

Journal::~Journal() {
    if (points_ >= 0) ::close(points_);
    if (file_ >= 0) ::close(file_);
}

void Journal::write(const std::string& line) {
    if (file_ < 0) return;
    const std::string bytes = line + "\n";
    // Where a file system can't reserve, the lines take their chance.
    if (length_ + int64_t(bytes.size()) > reserved_ - reserveStep / 4 &&
        ::fallocate(file_, FALLOC_FL_KEEP_SIZE, reserved_, reserveStep) == 0) reserved_ += reserveStep;
    // A line that doesn't fit is written over by the next.
    if (pwrite(file_, bytes.data(), bytes.size(), length_) == ssize_t(bytes.size())) length_ += int64_t(bytes.size());
    else logFormat("[capture] a line of the journal is lost: %s", std::strerror(errno));
    syncNowAndThen();
}

void Journal::syncNowAndThen() {
    // All of the disk, since a line that is safe would else name pictures that aren't.
    if (monotonicTime() - lastSync_ < syncEvery || syncQueue_.pending()) return;
    lastSync_ = monotonicTime();
    syncQueue_.async([folder = folder_] { syncToDisk(folder); });
}

void Journal::add(const ar::WorldMap& map) {
    write(json{{"worldMap", {{"place", map.place}, {"placeFromWorld", toArray(map.placeFromWorld)}}}}.dump(-1, ' ', false, json::error_handler_t::replace));
}

void Journal::add(const CameraFrame& frame) { write(json{{"frame", toJson(frame)}}.dump()); }

Result<void> Journal::add(const Depth& depth) {
    if (file_ < 0) return {};
    const std::string name = frameFileName("depth", depths_++, "png");
    if (auto written = writePng(folder_ / name, convertDepthTo16(depth.metres)); !written) return written;
    write(json{{"depth", {{"file", name}, {"worldFromCamera", toArray(depth.worldFromCamera)}, {"intrinsics", toArray(depth.intrinsics)},
                          {"width", depth.image.width}, {"height", depth.image.height}}}}.dump());
    return {};
}

void Journal::add(std::span<const ParticleUniforms> points) {
    if (file_ < 0) return;
    if (points_ < 0) points_ = ::open((folder_ / "points").c_str(), O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW | O_CLOEXEC, 0666);
    std::vector<StoredPoint> records;
    for (const ParticleUniforms& point : points) records.push_back(stored(point));
    const size_t size = records.size() * sizeof(StoredPoint);
    const off_t before = lseek(points_, 0, SEEK_END);
    if (::write(points_, records.data(), size) != ssize_t(size) && (before < 0 || ftruncate(points_, before) != 0))
        logLine("[capture] the journal's points are damaged");
    syncNowAndThen();
}

// ---- reading

Result<std::shared_ptr<Journal>> Journal::takeOver(const fs::path& scanFolder) {
    if (!hasJournal(scanFolder)) return Failure{"There is no recording to finish in \"" + scanFolder.string() + "\""};
    std::shared_ptr<Journal> journal(new Journal(scanFolder / journalFolder));
    journal->file_ = ::open(journalFile(scanFolder).c_str(), O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (journal->file_ < 0) return Failure{"The recording in \"" + scanFolder.string() + "\" can't be read: " + std::strerror(errno)};
    if (!lockJournal(journal->file_)) return Failure{"This scan is still being recorded or saved"};
    return journal;
}

Result<Journal::Content> Journal::read() const {
    const fs::path path = folder_ / "journal";
    auto text = readFile(path);
    if (!text) return text.failure();
    Content content;
    bool begun = false;
    // Whatever follows the last line end was torn off.
    for (size_t begin = 0, end; (end = text->find('\n', begin)) != std::string::npos; begin = end + 1) {
        const auto line = parseJson(std::string_view(*text).substr(begin, end - begin));
        if (!line || !line->is_object()) continue;
        try {
            if (begin == 0 && line->contains("recording")) {
                content.earlierIsGone = !capture::read(line->at("recording"), folder_, content.recording);
                begun = true;
            } else if (line->contains("frame")) {
                const CameraFrame frame = cameraFrameFromJson(line->at("frame"));
                checkCamera(frame.cameraPoseARFrame, frame.intrinsics, pictureOf(frame.intrinsics));
                content.recording.frames.push_back(frame);
            } else if (line->contains("worldMap")) {
                const json& map = line->at("worldMap");
                content.recording.worldMap = {map.at("place"), matrix<Eigen::Matrix4f>(map, "placeFromWorld", matrix4FromArray)};
            } else if (line->contains("depth")) {
                const json& depth = line->at("depth");
                const fs::path name = fs::path(depth.at("file").get<std::string>()).filename();
                const Depth seen{{}, matrix<Eigen::Matrix4f>(depth, "worldFromCamera", matrix4FromArray),
                                 matrix<Eigen::Matrix3f>(depth, "intrinsics", matrix3FromArray), {depth.at("width"), depth.at("height")}};
                checkCamera(seen.worldFromCamera, seen.intrinsics, seen.image);
                content.depths.push_back({folder_ / name, seen});
            }
        } catch (const std::exception&) {   // a power cut may leave anything
            logFormat("[capture] a line of the journal in \"%s\" is damaged", folder_.c_str());
        }
    }
    // The first line is written before any picture.
    auto hasPicture = [&](const char* kind, const char* extension) {
        std::error_code ignored;
        return fs::exists(folder_.parent_path() / frameFileName(kind, 0, extension), ignored);
    };
    if (!begun && (text->find('\n') != std::string::npos || hasPicture("frame", "jpg") || hasPicture("depth", "png")))
        return Failure{"The journal \"" + path.string() + "\" is damaged"};

    if (auto points = readFile(folder_ / "points")) {
        const size_t all = points->size() / sizeof(StoredPoint), kept = std::min(all, size_t(PointRing::capacity));
        for (size_t i = all - kept; i < all; ++i) {
            StoredPoint point;
            std::memcpy(&point, points->data() + i * sizeof point, sizeof point);
            content.points.push_back(restored(point));
        }
    }
    return content;
}

Result<Journal::Depth> Journal::DepthFile::read() const {
    auto stored = readImage16(path);
    if (!stored) return stored.failure();
    Depth depth = seen;
    depth.metres = PixelsF(stored->width, stored->height);
    for (size_t i = 0; i < stored->data.size(); ++i) depth.metres.data[i] = float(stored->data[i]) / 1000;
    return depth;
}

}
