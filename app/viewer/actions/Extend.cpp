// Back to the capture, whose next recording adds to this scan.
#include "app/viewer/actions/Action.h"

#include "app/recording/CaptureContext.h"
#include "app/recording/CaptureController.h"
#include "app/shell/Text.h"
#include "platform/ar/WorldMap.h"

static bool extendable(const Viewer& viewer) {
    return viewer.hasMesh() && capture::CaptureContext::viewController && ar::readWorldMap(viewer.currentScan()->url / "world_map.arkit");
}

static void extendScanTapped(Viewer& viewer) {
    auto* capture = capture::CaptureContext::viewController;
    if (!capture) return;
    capture->endProjectCapture();
    if (auto extended = capture->setMergeWithScan(viewer.currentScan()); !extended)
        return Shell::get().alert("Alert", text(extended.reason()));
    Shell::get().dismiss(viewer.layer());
}

extern const std::vector<ViewerAction> extendActions{
    {.section = "Capture", .displayName = "Extend Scan", .thumbName = "frame-corners", .toolDetail = "Record more of the same place",
     .run = extendScanTapped, .offered = extendable},
};
