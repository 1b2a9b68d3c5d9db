#include "app/maps/MapContent.h"

#include "app/maps/MapCamera.h"

#include <algorithm>
#include <cmath>
#include <utility>

void MapContent::setPins(std::vector<MapPin> pins, const QString& openText) {
    select(-1);
    pins_ = std::move(pins);
    openText_ = openText;
    Q_EMIT changed();
    Q_EMIT areaChanged();
}

void MapContent::select(int pin) {
    if (pin < 0 || size_t(pin) >= pins_.size() || !pins_[size_t(pin)].open) pin = -1;
    if (std::exchange(selected_, pin) != pin) Q_EMIT selectedChanged();
}

void MapContent::setPicture(MapPicture picture) {
    picture_ = std::move(picture);
    Q_EMIT changed();
    Q_EMIT areaChanged();
}

void MapContent::setRoute(const std::vector<GeodeticPosition>& places) {
    route_.clear();
    for (const GeodeticPosition& place : places) route_.push_back(MapCamera::onMap(place.latitude, place.longitude));
    Q_EMIT changed();
}

void MapContent::setRegion(double latitude, double longitude, double spanDegrees) {
    const QPointF corner = MapCamera::onMap(latitude + spanDegrees / 2, longitude - spanDegrees / 2);
    region_ = QRectF(corner, MapCamera::onMap(latitude - spanDegrees / 2, longitude + spanDegrees / 2));
    Q_EMIT areaChanged();
}

QRectF MapContent::pictureArea() const {
    if (picture_.image.isNull() || !(picture_.metresPerPixel > 0)) return {};
    MapCamera camera{.middle = MapCamera::onMap(picture_.latitude, picture_.longitude), .zoom = 0, .size = picture_.image.size()};
    camera.zoom = std::log2(camera.metresPerPixel() / picture_.metresPerPixel);
    return camera.shown();
}

QRectF MapContent::area() const {
    if (!region_.isEmpty()) return region_;
    const QRectF picture = pictureArea();
    std::vector<QPointF> places;
    for (const MapPin& pin : pins_) places.push_back(MapCamera::onMap(pin.latitude, pin.longitude));
    if (!picture.isEmpty()) places.insert(places.end(), {picture.topLeft(), picture.bottomRight()});
    places.insert(places.end(), route_.begin(), route_.end());
    if (places.empty()) return {};

    // The shortest way around the earth: it leaves out the widest gap between neighbours.
    std::sort(places.begin(), places.end(), [](QPointF a, QPointF b) { return a.x() < b.x(); });
    double west = places.front().x(), widest = west + 1 - places.back().x();
    for (size_t i = 1; i < places.size(); ++i)
        if (const double gap = places[i].x() - places[i - 1].x(); gap > widest) widest = gap, west = places[i].x();
    const auto [north, south] = std::minmax_element(places.begin(), places.end(), [](QPointF a, QPointF b) { return a.y() < b.y(); });
    return {west, north->y(), std::max(1 - widest, 1e-12), std::max(south->y() - north->y(), 1e-12)};
}
