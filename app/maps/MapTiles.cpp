#include "app/maps/MapTiles.h"

#include "app/storage/AppSettings.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "platform/net/Http.h"
#include "platform/preferences/Folders.h"
#include "platform/queues/BackgroundQueue.h"
#include "platform/queues/MainQueue.h"

#include <QBuffer>
#include <QCoreApplication>
#include <QCryptographicHash>
#include <QImageReader>
#include <QPointer>
#include <QSet>

#include <algorithm>
#include <array>
#include <chrono>
#include <mutex>

namespace fs = std::filesystem;

namespace {
constexpr uint64_t mostOnDisk = 100'000'000;
constexpr auto freshness = std::chrono::hours(24 * 30);
constexpr int atOnce = 4;
constexpr double longest = 30;        // seconds for one tile: a server may trickle on for ever
constexpr qint64 patience = 30'000;   // ms until a tile that failed is asked for again

fs::path folder() { return cacheFolder() / "map-tiles"; }

fs::path fileOf(const std::string& address) {
    return folder() / QCryptographicHash::hash(QByteArray::fromStdString(address), QCryptographicHash::Sha1).toHex().toStdString();
}

std::string addressOf(std::string pattern, int zoom, int x, int y) {
    for (const auto& [name, value] : {std::pair("{z}", zoom), {"{x}", x}, {"{y}", y}})
        if (const size_t at = pattern.find(name); at != std::string::npos) pattern.replace(at, 3, std::to_string(value));
    return pattern;
}

/// Without all three, one picture would stand for the whole earth.
bool namesTiles(const std::string& pattern) {
    return pattern.find("{z}") != std::string::npos && pattern.find("{x}") != std::string::npos && pattern.find("{y}") != std::string::npos;
}

QImage pictureIn(const std::string& bytes) {
    QByteArray data = QByteArray::fromRawData(bytes.data(), qsizetype(bytes.size()));
    QBuffer buffer(&data);
    QImageReader reader(&buffer);
    const QSize size = reader.size();
    if (size.isEmpty() || size.width() > 1024 || size.height() > 1024) return {};
    return reader.read().convertToFormat(QImage::Format_ARGB32_Premultiplied);
}

/// Writes a file and lets the oldest ones go before all of them take too much room.
void keep(const fs::path& file, const std::string& bytes) {
    static std::mutex mutex;
    static uint64_t total = mostOnDisk;   // not counted yet
    std::lock_guard lock(mutex);
    std::error_code error;
    fs::create_directories(folder(), error);
    if (total + bytes.size() > mostOnDisk) {
        struct Kept { fs::file_time_type time; uint64_t size; fs::path path; };
        std::vector<Kept> all;
        total = 0;
        for (const auto& entry : fs::directory_iterator(folder(), error)) {
            const uint64_t size = entry.file_size(error);
            if (error) continue;
            all.push_back({entry.last_write_time(error), size, entry.path()});
            total += size;
        }
        std::sort(all.begin(), all.end(), [](const Kept& a, const Kept& b) { return a.time < b.time; });
        for (const Kept& oldest : all) {
            if (total + bytes.size() <= mostOnDisk * 9 / 10) break;
            if (fs::remove(oldest.path, error)) total -= oldest.size;
        }
    }
    if (writeFile(file, bytes)) total += bytes.size();
}

Result<std::string> keptTile(const std::string& address, bool evenOld) {
    const fs::path file = fileOf(address);
    std::error_code error;
    const auto time = fs::last_write_time(file, error);
    if (error || (!evenOld && fs::file_time_type::clock::now() - time > freshness)) return Failure{"Not kept"};
    return readFile(file);
}

Result<std::string> fetchedTile(const std::string& address, const Job& job) {
    const Job timed({}, {}, [job, until = monotonicTime() + longest] { return job.cancelled() || monotonicTime() > until; });
    auto answer = net::send({.address = address, .silence = 15, .largestAnswer = 2 << 20}, timed);
    if (!answer && !job.cancelled() && timed.cancelled()) answer = Failure{"The map's server is too slow"};
    Failure failure{answer ? "The map's server answers with status " + std::to_string(answer->status) : answer.reason()};
    if (answer && answer->ok()) {
        if (!pictureIn(answer->body).isNull()) {
            keep(fileOf(address), answer->body);
            return std::move(answer->body);
        }
        failure = Failure{"The map's server sends no pictures"};
    }
    if (auto old = keptTile(address, true)) return old;
    return failure;
}

/// Threads of their own: a silent server holds up nothing else.
SerialQueue& lane(int number) {
    static std::array<SerialQueue, atOnce + 1> lanes;
    return lanes[size_t(number)];
}
}

Result<std::string> MapTiles::read(int zoom, int x, int y, const Job& job) {
    const std::string pattern = AppSettings::mapTileAddress.get();
    if (pattern.empty()) return Failure{"No \"mapTileAddress\" is set"};
    if (!namesTiles(pattern)) return Failure{"\"mapTileAddress\" must hold {z}, {x} and {y}"};
    const std::string address = addressOf(pattern, zoom, x, y);
    if (auto kept = keptTile(address, false)) return kept;
    return fetchedTile(address, job);
}

std::vector<MapTile> MapTiles::cover(const MapCamera& camera) {
    if (const std::string set = AppSettings::mapTileAddress.get(); set != address_) {
        address_ = set;
        tiles_.clear();
    }
    wanted_.clear();
    if (!namesTiles(address_)) return {};
    if (!clock_.isValid()) clock_.start(), lately_.start();

    const int zoom = std::clamp(int(std::lround(camera.zoom)), 0, largestZoom), side = 1 << zoom;
    const QRectF shown = camera.shown();
    std::vector<std::pair<Key, MapTile>> found;
    QSet<Key> used;
    auto add = [&](int level, int column, int row) {   // the column counts on around the earth
        const int count = 1 << level;
        const Key key{level, ((column % count) + count) % count, row};
        const auto known = tiles_.constFind(key);
        if (known == tiles_.constEnd() || known->state != Tile::Here) return false;
        if (const Key place{level, column, row}; !used.contains(place)) {
            used.insert(place);
            found.push_back({key, {known->image, QRectF(double(column) / count, double(row) / count, 1. / count, 1. / count)}});
        }
        return true;
    };
    const int top = std::max(0, int(std::floor(shown.top() * side))), bottom = std::min(side - 1, int(std::floor(shown.bottom() * side)));
    for (int row = top; row <= bottom; ++row) {
        for (int column = int(std::floor(shown.left() * side)); column <= int(std::floor(shown.right() * side)); ++column) {
            if (add(zoom, column, row)) continue;
            const Key key{zoom, ((column % side) + side) % side, row};
            if (std::find(wanted_.begin(), wanted_.end(), key) == wanted_.end()) wanted_.push_back(key);
            for (int up = 1; up <= std::min(zoom, 5); ++up) if (add(zoom - up, column >> up, row >> up)) break;
        }
    }
    std::stable_sort(found.begin(), found.end(), [](const auto& a, const auto& b) { return a.first.zoom < b.first.zoom; });
    std::vector<MapTile> cover;
    for (auto& [key, tile] : found) cover.push_back(std::move(tile));

    const QPointF middle = shown.center() * side - QPointF(0.5, 0.5);
    auto distance = [&](const Key& key) {
        const double east = (key.x - middle.x()) / side;
        return std::hypot((east - std::round(east)) * side, key.y - middle.y());
    };
    std::sort(wanted_.begin(), wanted_.end(), [&](const Key& a, const Key& b) { return distance(a) < distance(b); });
    if (tiles_.size() > 400) tiles_.removeIf([&](QHash<Key, Tile>::iterator tile) {
        return tile->state == Tile::Here && std::none_of(cover.begin(), cover.end(), [&](const MapTile& one) { return one.image.cacheKey() == tile->image.cacheKey(); });
    });
    fetch();
    return cover;
}

void MapTiles::fetch() {
    for (const Key& key : wanted_) {
        const std::string address = addressOf(address_, key.zoom, key.x, key.y);
        auto known = tiles_.find(key);
        if (known != tiles_.end() && known->state == Tile::Failed && clock_.elapsed() - known->failedAt > patience) known->state = Tile::NotKept;
        int on = atOnce;   // the disk's lane
        if (known == tiles_.end()) tiles_.insert(key, {});
        else if (known->state != Tile::NotKept || fetching_ == atOnce) continue;
        else {
            known->state = Tile::Fetched;
            ++fetching_;
            for (on = 0; on < atOnce - 1 && lane(on).pending(); ++on) {}
        }
        lane(on).async([=, job = job_, guard = QPointer(this)] {
            if (job.cancelled()) return;
            const auto bytes = on == atOnce ? keptTile(address, false) : fetchedTile(address, job);
            const QImage image = bytes ? pictureIn(*bytes) : QImage();
            if (job.cancelled()) return;
            QMetaObject::invokeMethod(qApp, [=] { if (guard) guard->take(key, address, on < atOnce, bytes, image); }, Qt::QueuedConnection);
        });
    }
}

void MapTiles::take(const Key& key, const std::string& address, bool fetched, const Result<std::string>& bytes, const QImage& image) {
    if (fetched) --fetching_;
    const auto known = tiles_.find(key);
    if (known == tiles_.end() || address != addressOf(address_, key.zoom, key.x, key.y)) return;
    lately_.restart();
    if (!image.isNull()) {
        known->state = Tile::Here;
        known->image = image;
        Q_EMIT arrived();
    } else if (fetched) {
        known->state = Tile::Failed;
        known->failedAt = clock_.elapsed();
        static std::string told;
        if (!bytes && std::exchange(told, bytes.reason()) != bytes.reason()) logLine(bytes.reason());
    } else {
        known->state = Tile::NotKept;
    }
    fetch();
}

bool MapTiles::busy() const {
    return lately_.isValid() && lately_.elapsed() < 2000 && std::any_of(wanted_.begin(), wanted_.end(), [&](const Key& key) {
        const auto known = tiles_.constFind(key);
        return known != tiles_.constEnd() && known->state != Tile::Failed && known->state != Tile::Here;
    });
}
