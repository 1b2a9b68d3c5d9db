#pragma once

#include "app/maps/MapCamera.h"

#include <QByteArray>
#include <QImage>
#include <QRectF>

#include <cstdint>
#include <vector>

class QPainter;

/// A picture of a part of the ground, from a server.
struct MapTile {
    QImage image;
    QRectF area;   ///< on the map, in the view's own turn around the earth
};

/// The ground of a map as it is drawn without any service: land, borders and towns, and close up a grid.
class WorldMap {
public:
    /// Read at the first call. For any thread.
    static const WorldMap& get();
    explicit WorldMap(const QByteArray& packed);

    /// The ground of `camera`'s whole view, below the tiles. `scale` is the screen's.
    QImage draw(const MapCamera& camera, const std::vector<MapTile>& tiles, bool dark, double scale) const;
    /// Metres between two lines of the grid; 0 where none is drawn.
    static double gridWidth(const MapCamera& camera);

private:
    using Line = std::vector<QPointF>;
    struct Shape {
        Line points;
        QRectF box;
    };
    void drawLand(QPainter& painter, const MapCamera& camera, bool dark) const;
    void drawTowns(QPainter& painter, const MapCamera& camera, const std::vector<MapTile>& tiles, bool dark) const;

    std::vector<Shape> land_, borders_;
    Line places_;                   ///< of the towns, the largest first
    std::vector<int32_t> people_;
    std::vector<const char*> names_;
    QByteArray content_;
};
