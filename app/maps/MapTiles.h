#pragma once

#include "app/maps/WorldMap.h"
#include "core/base/Job.h"
#include "core/base/Result.h"

#include <QElapsedTimer>
#include <QHash>
#include <QObject>

#include <string>
#include <vector>

/// The pictures of the ground that the server of `mapTileAddress` offers. They are kept on disk, 100 MB at most.
class MapTiles : public QObject {
    Q_OBJECT
public:
    ~MapTiles() override { job_.cancel(); }

    /// A tile's picture as a file's bytes, from the disk or else from the server. For workers.
    /// A failure while there is no address, and when no picture comes.
    static Result<std::string> read(int zoom, int x, int y, const Job& job = {});
    static constexpr int largestZoom = 19;

    /// What there is for the whole view, coarse ones first; the rest is fetched, and `arrived` tells.
    std::vector<MapTile> cover(const MapCamera& camera);
    /// Tiles are on their way and have been coming lately.
    bool busy() const;

Q_SIGNALS:
    void arrived();

private:
    struct Key {
        int zoom, x, y;
        bool operator==(const Key&) const = default;
        friend size_t qHash(const Key& key, size_t seed = 0) { return qHashMulti(seed, key.zoom, key.x, key.y); }
    };
    struct Tile {
        enum { Asked, NotKept, Fetched, Here, Failed } state = Asked;
        QImage image;
        qint64 failedAt = 0;
    };
    void fetch();
    void take(const Key& key, const std::string& address, bool fetched, const Result<std::string>& bytes, const QImage& image);

    std::string address_;
    QHash<Key, Tile> tiles_;
    std::vector<Key> wanted_;   ///< in view, the middle first
    int fetching_ = 0;
    QElapsedTimer clock_, lately_;
    Job job_;
};
