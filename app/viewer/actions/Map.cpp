// Where on earth the scan was made.
#include "app/viewer/actions/Action.h"

#include "app/maps/WKMapViewController.h"

// Opens a full-screen map for the scan, but only once it has a textured model; without one an
// alert says so. If the scan's record says that this model was edited, a warning comes first and
// its button opens the map.
static void presentScanMap(const std::shared_ptr<Scan>& scan) { Shell::get().present(new WKMapViewController(scan), Layer::FullScreen); }

/// Asks first when an edit may have moved the model.
static void viewOnMap(Viewer& viewer) {
    const auto& scan = viewer.currentScan();
    if (!scan->hasTexturedModel()) return Shell::get().alert("Alert", "Please texture/process scan first.");
    // A scan without a record can't tell of an edit, so it goes straight to the map. The pointer
    // is tested first because the next condition reads through it.
    if (!scan->scanInfo || scan->scanInfo->editStatusTexturedModel != ScanInfo::EditStatus::Edited) return presentScanMap(scan);
    // The button holds the scan by its shared pointer, so it can still be pressed after the viewer
    // has moved on.
    Shell::get().alert("Edited Model",
        "This model has been edited.\nIt may appear incorrectly on the map if it has been rotated or scaled.",
                       {{.text = "OK", .run = [scan] { presentScanMap(scan); }}});
}

extern const std::vector<ViewerAction> mapActions{
    {.section = "Capture", .displayName = "View on Map", .thumbName = "map-trifold", .toolDetail = "Where on earth it was made",
     .run = viewOnMap, .offered = hasFrames},
};
