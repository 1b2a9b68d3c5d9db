#include "app/maps/MapView.h"

#include "app/shell/Shell.h"

MapView::Prepared MapView::prepareMap(const Project& project, bool showScans) {
    Prepared prepared;
    for (const auto& scan : project.allScans()) {
        const auto place = scan->location();
        if (!place) continue;
        prepared.latitude = place->latitude, prepared.longitude = place->longitude;
        prepared.mapOpacity = 1;
        if (!showScans) prepared.pointsOfInterest.push_back({"Scan", place->latitude, place->longitude});
        break;
    }
    if (showScans && prepared.mapOpacity > 0)
        for (const auto& scan : project.mobileScans())
            if (const auto place = scan->location())
                prepared.pointsOfInterest.push_back({QString::fromStdString(scan->shownName()), place->latitude, place->longitude});
    return prepared;
}

void MapView::fill(MapContent& map, const Prepared& prepared) {
    std::vector<MapPin> pins;
    for (const AnnotatedItem& item : prepared.pointsOfInterest) pins.push_back({.title = item.name, .latitude = item.latitude, .longitude = item.longitude});
    map.setPins(std::move(pins));
    map.setRegion(prepared.latitude, prepared.longitude, prepared.span);
}

void MapView::appear() {
    work("", [folder = project_]() -> Result<Prepared> {
        const auto project = Project::init(folder);
        if (!project) return project.failure();
        return prepareMap(**project, true);
    }, [this](const Result<Prepared>& prepared) {
        if (!prepared) return Shell::get().alert("Alert", QString::fromStdString(prepared.reason()));
        fill(map_, *prepared);
    });
}
