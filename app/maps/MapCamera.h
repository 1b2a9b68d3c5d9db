#pragma once

#include <QRectF>
#include <QSizeF>

/// Which part of the earth a map shows, north up. Places on the map are those of the usual square map of the web:
/// x to the east from 180° west, y to the south from 85.05° north, both from 0 to 1.
struct MapCamera {
    QPointF middle{0.5, 0.4};
    double zoom = 2;              ///< the whole world is 256 · 2^zoom pixels wide
    QSizeF size{1, 1};            ///< of the view, pixels

    bool operator==(const MapCamera&) const = default;

    static QPointF onMap(double latitude, double longitude);
    static double latitudeOf(double y);

    double worldWidth() const;
    double metresPerPixel() const;   ///< at the view's middle
    /// Where a place appears; of its copies around the earth the one nearest to the middle.
    QPointF toView(QPointF place) const;
    QPointF toPlace(QPointF point) const;
    QRectF shown() const;            ///< may reach beyond 0 and 1 in x

    /// Keeps the poles out of sight and the middle on the earth.
    void limit();
    /// Scales by 2^steps and keeps what is at `point` there.
    void zoomAt(QPointF point, double steps);
    void moveBy(QPointF pixels);
    /// So that `area` fills the view up to `margin` pixels.
    void fit(const QRectF& area, double margin, double largestZoom);
};
