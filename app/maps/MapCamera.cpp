#include "app/maps/MapCamera.h"

#include <algorithm>
#include <cmath>
#include <numbers>

static constexpr double pi = std::numbers::pi, earthRound = 40'075'016.7;   // metres, at the equator

QPointF MapCamera::onMap(double latitude, double longitude) {
    const double y = 0.5 - std::asinh(std::tan(latitude * pi / 180)) / (2 * pi);
    return {longitude / 360 + 0.5, std::clamp(y, 0., 1.)};
}

double MapCamera::latitudeOf(double y) { return std::atan(std::sinh((1 - 2 * y) * pi)) * 180 / pi; }

double MapCamera::worldWidth() const { return 256 * std::exp2(zoom); }

double MapCamera::metresPerPixel() const { return earthRound * std::cos(latitudeOf(middle.y()) * pi / 180) / worldWidth(); }

QPointF MapCamera::toView(QPointF place) const {
    const double east = place.x() - middle.x();
    return QPointF(east - std::round(east), place.y() - middle.y()) * worldWidth() + QPointF(size.width(), size.height()) / 2;
}

QPointF MapCamera::toPlace(QPointF point) const {
    return middle + (point - QPointF(size.width(), size.height()) / 2) / worldWidth();
}

QRectF MapCamera::shown() const { return {toPlace({0, 0}), size / worldWidth()}; }

void MapCamera::limit() {
    const double height = std::max(size.height(), 1.);
    zoom = std::clamp(zoom, std::log2(height / 256), 24.);
    middle.rx() -= std::floor(middle.x());
    const double half = std::min(0.5, height / 2 / worldWidth());
    middle.ry() = std::clamp(middle.y(), half, 1 - half);
}

void MapCamera::zoomAt(QPointF point, double steps) {
    const QPointF kept = toPlace(point);
    zoom += steps;
    limit();   // what holds the zoom back must not move the map
    middle += kept - toPlace(point);
    limit();
}

void MapCamera::moveBy(QPointF pixels) {
    middle -= pixels / worldWidth();
    limit();
}

void MapCamera::fit(const QRectF& area, double margin, double largestZoom) {
    const double wide = std::max(size.width() - 2 * margin, size.width() / 3), high = std::max(size.height() - 2 * margin, size.height() / 3);
    middle = area.center();
    zoom = std::min(largestZoom, std::log2(std::min(wide / std::max(area.width(), 1e-12), high / std::max(area.height(), 1e-12)) / 256));
    limit();
}
