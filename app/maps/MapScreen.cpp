/*
 * Fills maps with a pin for each scan, or each project, that has a location. The constructors
 * build the pins once and hand them to map_ with the text for the callout's button. Projects are
 * first reduced by located() to plain values, from which their pins are made.
 */
#include "app/maps/MapScreen.h"

#include "app/shell/CellText.h"
#include "app/shell/Text.h"
#include "core/base/Log.h"

namespace fs = std::filesystem;

// Closes an open callout and returns true; with none open it changes nothing and returns false.
bool MapScreen::back() {
    if (map_.selected() < 0) return false;
    map_.select(-1);
    return true;
}

ScansMapViewController::ScansMapViewController(const std::vector<std::shared_ptr<Scan>>& scans, const OpenFolder& open) : MapScreen("Scans Map") {
    std::vector<MapPin> pins;
    for (const auto& scan : scans) {
        const auto place = scan->location();
        // Scans without a place are left out, so a pin's index isn't the scan's.
        if (!place) continue;
        // The callback and folder are copied into the pin, which outlives the constructor's
        // arguments.
        pins.push_back({.title = text(scan->shownName()), .latitude = place->latitude, .longitude = place->longitude,
                        .picture = thumbnailAddress(scan->thumbnailURL().value_or(fs::path())), .open = [open, folder = scan->url] {
                            logLine(" Detail tapped ");
                            open(folder);
                        }});
    }
    map_.setPins(std::move(pins), "Open Scan");
}

std::vector<ProjectsMapViewController::Located> ProjectsMapViewController::located(const std::vector<std::shared_ptr<Project>>& projects) {
    std::vector<Located> found;
    for (const auto& project : projects) {
        for (const auto& scan : project->allScans()) {
            const auto place = scan->location();
            if (!place) continue;
            found.push_back({project->url, text(project->projectInfo.title.value_or("Untitled Project")),
                             thumbnailAddress(project->thumbnailURL().value_or(fs::path())), *place});
            // The first scan with a place stands for the project; a project without one gets no
            // entry.
            break;
        }
    }
    return found;
}

ProjectsMapViewController::ProjectsMapViewController(const std::vector<Located>& projects, const OpenFolder& open) : MapScreen("Projects Map") {
    std::vector<MapPin> pins;
    for (const Located& project : projects)
        pins.push_back({.title = project.title, .latitude = project.place.latitude, .longitude = project.place.longitude, .picture = project.thumbnail,
                        .open = [open, folder = project.project] { open(folder); }});
    map_.setPins(std::move(pins), "Open Project");
}
