// The model in other programs, and in the room around the user.
#include "app/viewer/actions/Action.h"

#include "app/ar/VirtualObjectsViewController.h"
#include "app/export/ExportTo.h"
#include "app/share/ExportViewController.h"
#include "app/shell/Background.h"
#include "app/shell/Text.h"

static void shareTapped(Viewer& viewer) { Shell::get().present(new ExportViewController(viewer.currentScan())); }

/// Shows the scan where it would stand. Its folder then has a USDZ package too, for devices that show such files.
static void quickLookTapped(Viewer& viewer) {
    runWithHud("", [scan = viewer.currentScan()](const Job& job) { return keepUSDZ(*scan, job); }, [scan = viewer.currentScan()](const Result<void>& kept) {
        if (kept.cancelled()) return;
        if (!kept) return Shell::get().alert("Alert", "There was an error: " + text(kept.reason()));
        Shell::get().present(new VirtualObjectsViewController(scan), Layer::FullScreen);
    });
}

extern const std::vector<ViewerAction> shareActions{
    {.section = "Scan", .displayName = "Share", .thumbName = "export", .toolDetail = "Save the model in another format",
     .run = shareTapped, .place = ViewerAction::Top, .offered = hasModel},
    {.section = "Scan", .displayName = "AR", .thumbName = "cube-focus", .toolDetail = "See the scan where it would stand",
     .run = quickLookTapped, .place = ViewerAction::Top, .offered = hasMesh},
};
