#include "app/maps/MapScreen.h"

#include "app/library/CellText.h"
#include "app/library/Interrupted.h"
#include "app/library/ProjectDetailScreen.h"
#include "app/shell/Shell.h"
#include "app/shell/Text.h"
#include "app/viewer/MeshViewController.h"
#include "core/base/Log.h"

namespace fs = std::filesystem;

bool MapScreen::back() {
    if (map_.selected() < 0) return false;
    map_.select(-1);
    return true;
}

static void openScan(const fs::path& folder) {
    logLine(" Detail tapped ");
    const auto scan = Scan::init(folder);
    if (!scan) return Shell::get().alert("Alert", "This scan doesn't exist any more");
    whenFinished(scan, [](const std::shared_ptr<Scan>& whole) { Shell::get().push(new MeshViewController(whole)); });
}

ScansMapViewController::ScansMapViewController(const std::vector<std::shared_ptr<Scan>>& scans) : MapScreen("Scans Map") {
    std::vector<MapPin> pins;
    for (const auto& scan : scans) {
        const auto place = scan->location();
        if (!place) continue;
        pins.push_back({.title = text(scan->scanInfo->title.value_or("Untitled Scan")), .latitude = place->latitude, .longitude = place->longitude,
                        .picture = thumbnailAddress(scan->thumbnailURL().value_or(fs::path())), .open = [folder = scan->url] { openScan(folder); }});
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
            break;
        }
    }
    return found;
}

ProjectsMapViewController::ProjectsMapViewController(const std::vector<Located>& projects) : MapScreen("Projects Map") {
    std::vector<MapPin> pins;
    for (const Located& project : projects)
        pins.push_back({.title = project.title, .latitude = project.place.latitude, .longitude = project.place.longitude, .picture = project.thumbnail,
                        .open = [folder = project.project] {
                            std::error_code error;
                            if (!fs::exists(folder, error)) return Shell::get().alert("Alert", "This project doesn't exist any more");
                            Shell::get().push(new ProjectDetailScreen(folder));
                        }});
    map_.setPins(std::move(pins), "Open Project");
}
