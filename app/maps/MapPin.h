#pragma once

#include <QString>
#include <QUrl>

#include <functional>

/// A place that a map marks, with what its callout shows.
struct MapPin {
    QString title;
    double latitude = 0, longitude = 0;   ///< degrees
    QUrl picture = {};                    ///< for an Image
    std::function<void()> open = {};      ///< by the callout's button; a pin without it has no callout
};
