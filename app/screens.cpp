/*
 * Opens the app's screens, either by a name from a table or through two functions that choose
 * between variants. Each table entry pairs a name with a function that builds a screen and hands
 * it to the Shell, which pushes it or presents it as a layer. Some entries take a detour through
 * openPlacing() or openFirstScreen(), so that the choice made there holds for them too.
 */
#include "app/screens.h"

#include "app/ar/VirtualObjectsViewController.h"
#include "app/editor/ObjEditorViewController.h"
#include "app/library/Interrupted.h"
#include "app/library/ProjectDetailScreen.h"
#include "app/library/ProjectsViewController.h"
#include "app/library/ScansViewController.h"
#include "app/maps/WKMapViewController.h"
#include "app/maps/MapScreen.h"
#include "app/capture/CaptureScreen.h"
#include "app/scene/SceneViewController.h"
#include "app/share/ExportViewController.h"
#include "app/share/PointCloudExportController.h"
#include "app/shell/ControlsScreen.h"
#include "app/shell/SettingsViewController.h"
#include "app/shell/Shell.h"
#include "app/shell/UnsupportedDeviceScreen.h"
#include "app/survey/SurveyView.h"
#include "app/viewer/MVICPArgsView.h"
#include "app/viewer/MeshViewController.h"
#include "app/viewer/ScanImagesViewController.h"
#include "core/base/Log.h"

// Built on the first call and kept until the program ends, so the reference stays valid. The flag
// is true for the entries that hand the scan on unchecked and so must be given one. The others
// ignore it, except "ar", whose openPlacing() copes with null.
const std::vector<NamedScreen>& namedScreens() {
    static const std::vector<NamedScreen> all{
        {"capture", false, [](const std::shared_ptr<Scan>&) { openFirstScreen(true); }},
        {"ar", false, [](const std::shared_ptr<Scan>& scan) { openPlacing(scan); }},
        {"library", false, [](const std::shared_ptr<Scan>&) { Shell::get().push(new ScansViewController); }},
        {"composer", false, [](const std::shared_ptr<Scan>&) {   // of the newest project
            const auto projects = Project::loadAllProjects();
            // Without a project nothing opens.
            if (!projects.empty()) Shell::get().push(new SceneViewController(projects.front()));
        }},
        {"scans-map", false, [](const std::shared_ptr<Scan>&) {
            Shell::get().present(new ScansMapViewController(Scan::loadAllScans(), openScanFolder), Layer::FullScreen);
        }},
        {"projects-map", false, [](const std::shared_ptr<Scan>&) {
            const auto projects = ProjectsMapViewController::located(Project::loadAllProjects());
            Shell::get().present(new ProjectsMapViewController(projects, openProjectFolder), Layer::FullScreen);
        }},
        {"projects", false, [](const std::shared_ptr<Scan>&) { Shell::get().push(new ProjectsViewController); }},
        {"viewer", true, [](const std::shared_ptr<Scan>& scan) {
            Shell::get().push(new MeshViewController(scan));
        }},
        {"editor", true, [](const std::shared_ptr<Scan>& scan) { Shell::get().push(new ObjEditorViewController(scan)); }},
        {"images", true, [](const std::shared_ptr<Scan>& scan) { Shell::get().push(new ScanImagesViewController(scan)); }},
        {"tracks", true, [](const std::shared_ptr<Scan>& scan) {
            auto* viewer = new MeshViewController(scan);
            Shell::get().push(viewer);
            // Comes after the push, so that the action runs on a viewer the Shell already has. It
            // is picked by its text, which must therefore match the one the viewer uses.
            viewer->performMeshAction("Keypoint Tracks");
        }},
        {"barcode", true, [](const std::shared_ptr<Scan>& scan) {
            auto* viewer = new MeshViewController(scan);
            Shell::get().push(viewer);
            // Same order and same matching by text as for "tracks".
            viewer->performMeshAction("Barcode");
        }},
        {"scan-map", true, [](const std::shared_ptr<Scan>& scan) { Shell::get().present(new WKMapViewController(scan), Layer::FullScreen); }},
        {"share", true, [](const std::shared_ptr<Scan>& scan) { Shell::get().present(new ExportViewController(scan)); }},
        {"point-clouds", true, [](const std::shared_ptr<Scan>& scan) { Shell::get().present(new PointCloudExportController(scan)); }},
        {"scan-server", true, [](const std::shared_ptr<Scan>& scan) {
            auto* screen = new ExportViewController(scan);
            Shell::get().present(screen);
            // The upload options belong to the export screen, so that one is presented first.
            screen->showServerUploadOptions();
        }},
        {"settings", false, [](const std::shared_ptr<Scan>&) { Shell::get().present(new SettingsViewController); }},
        {"mvicp", false, [](const std::shared_ptr<Scan>&) { MVICPArgsView::present(mvicpPresets()[1].args, {}); }},
        {"controls", false, [](const std::shared_ptr<Scan>&) { Shell::get().push(new ControlsScreen); }},
        {"survey", false, [](const std::shared_ptr<Scan>&) { Shell::get().present(new SurveyView(defaultSurvey()), Layer::FullScreen); }},
        {"unsupported", false, [](const std::shared_ptr<Scan>&) { openFirstScreen(false); }},
    };
    return all;
}

void openPlacing(const std::shared_ptr<Scan>& scan, const capture::Sensor& sensor) {
    // A null scan is allowed and selects the constructor that takes the sensor alone.
    Shell::get().push(scan ? new VirtualObjectsViewController(scan, sensor) : new VirtualObjectsViewController(sensor));
}

// Does the start-up work and then pushes the first screen. The table's "capture" and "unsupported"
// entries come through here as well, so they also write the log line and clear old map pages. The
// sensor matters only when sensorReconstructs is true; the other screen doesn't get it.
void openFirstScreen(bool sensorReconstructs, const capture::Sensor& sensor) {
    logLine("LOG, APP_STARTED ");
    // Done before a screen is pushed, so the old pages are cleared before the new screen is built.
    removeOldScanMapPages();
    if (sensorReconstructs) Shell::get().push(new CaptureScreen(sensor));
    else Shell::get().push(new UnsupportedDeviceScreen);
}
