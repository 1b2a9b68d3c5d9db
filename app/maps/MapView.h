#pragma once

#include "app/maps/MapScreen.h"

/// Where a project's scans were made: a map of its own, or a small one at the head of the project's screen.
class MapView : public MapScreen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
public:
    struct AnnotatedItem {
        QString name;
        double latitude = 0, longitude = 0;
    };
    /// The region in view, degrees, and what is marked in it.
    struct Prepared {
        double latitude = 34.011286, longitude = -116.166868, span = 0.01;
        double mapOpacity = 0;   ///< 0 for a project without a place: there is nothing to be seen
        std::vector<AnnotatedItem> pointsOfInterest;
    };
    /// The middle is the first scan that has a place; marked is that place alone or, with `showScans`, each of the
    /// project's captures. Reads all scans; for workers.
    static Prepared prepareMap(const Project& project, bool showScans);
    static void fill(MapContent& map, const Prepared& prepared);

    explicit MapView(std::filesystem::path project) : MapScreen("Map View"), project_(std::move(project)) {}
    void appear() override;

private:
    const std::filesystem::path project_;
};
