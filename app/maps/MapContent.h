#pragma once

#include "app/maps/MapPin.h"
#include "core/geometry/GpsAlignment.h"

#include <QImage>
#include <QObject>
#include <QQmlEngine>
#include <QRectF>

#include <vector>

/// A picture that lies on the ground in its true size, north up; clear where the ground is to be seen.
struct MapPicture {
    QImage image;
    double latitude = 0, longitude = 0;   ///< of its middle, degrees
    double metresPerPixel = 0;
};

// What a map shows. A screen owns one and hands it to its view:
//
//   Q_PROPERTY(MapContent* map READ map CONSTANT)       MapArea {
//   MapContent* map() { return &map_; }                     anchors.fill: parent
//   map_.setPicture({image, latitude, longitude, 0.01});    content: page.screen.map
//   map_.setRoute(way);                                 }
class MapContent : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QString openText READ openText NOTIFY changed)
    Q_PROPERTY(int selected READ selected WRITE select NOTIFY selectedChanged)
public:
    /// `openText` is on the button of each pin's callout.
    void setPins(std::vector<MapPin> pins, const QString& openText = {});
    void setPicture(MapPicture picture);
    /// An empty one takes it away.
    void setRoute(const std::vector<GeodeticPosition>& places);
    /// What the map shows at first and by "Fit all", in place of everything on it: a middle and the degrees around it.
    void setRegion(double latitude, double longitude, double spanDegrees);

    /// The pin whose callout is open; -1 when none is.
    int selected() const { return selected_; }
    void select(int pin);
    const MapPin* selectedPin() const { return selected_ < 0 ? nullptr : &pins_[size_t(selected_)]; }

    const std::vector<MapPin>& pins() const { return pins_; }
    const QString& openText() const { return openText_; }
    const MapPicture& picture() const { return picture_; }
    const std::vector<QPointF>& route() const { return route_; }   ///< places on the map, see MapCamera
    QRectF pictureArea() const;
    /// What "Fit all" shows; empty while there is nothing.
    QRectF area() const;

Q_SIGNALS:
    void changed();
    void selectedChanged();
    void areaChanged();   ///< the map shows everything again

private:
    std::vector<MapPin> pins_;
    QString openText_;
    int selected_ = -1;
    MapPicture picture_;
    std::vector<QPointF> route_;
    QRectF region_;
};
