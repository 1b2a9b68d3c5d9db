// Back to an earlier model.
#include "app/viewer/actions/Runs.h"

#include "app/shell/Text.h"

static void goBack(Viewer& viewer, const QString& action, const QString& question, ModelChange kind, Result<void> (Scan::*change)()) {
    // The lost edits are looked up when the question is made, before the user answers. `kind` only
    // decides which edits the message names, so it has to match what `change` deletes.
    confirm({{true, action + "?", question + text(lostEdits(*viewer.currentScan(), kind).sentences("\n")), action}}, [=, &viewer] {
        // The member function runs on a copy of the scan, which is why the callback reads the info
        // of the viewer's own scan again before it loads the model.
        viewer.work(action, [scan = std::make_shared<Scan>(*viewer.currentScan()), change] { return ((*scan).*change)(); },
            [&viewer](const Result<void>& done) {
            // A failure ends here: neither the info nor the shown model is loaded again.
            if (!done) return Shell::get().alert("Alert", text(done.reason()));
            viewer.currentScan()->loadScanInfo();
            viewer.loadScan();
        });
    });
}

static void revertMesh(Viewer& viewer) {
    goBack(viewer, "Revert Mesh", "The scan goes back to the mesh as it was captured. Refined and textured models are deleted.",
        ModelChange::Revert, &Scan::revertToOriginalMesh);
}

static void deleteTexturedMesh(Viewer& viewer) {
    goBack(viewer, "Delete Texture", "The textured model is deleted; the mesh without texture stays.",
        ModelChange::DeleteTexture, &Scan::deleteTexturedMesh);
}

extern const std::vector<ViewerAction> revertActions{
    {.section = "Process", .displayName = "Revert Mesh", .thumbName = "clock-counter-clockwise",
     .toolDetail = "Back to the mesh as captured", .run = revertMesh},
    {.section = "Process", .displayName = "Delete Texture", .thumbName = "eraser", .toolDetail = "Back to the mesh without colors",
     .requiresTexture = true, .run = deleteTexturedMesh},
};
