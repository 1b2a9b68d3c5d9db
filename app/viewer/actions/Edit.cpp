// The editor of the textured model.
#include "app/viewer/actions/Action.h"

#include "app/editor/ObjEditorViewController.h"
#include "app/shell/Events.h"

static void editTapped(Viewer& viewer) {
    if (!viewer.currentScan()->hasTexturedModel()) return Shell::get().alert("Alert", "Please process scan before editing");
    logEvent("edit_tapped");
    viewer.layer()->push(new ObjEditorViewController(viewer.currentScan()));
}

extern const std::vector<ViewerAction> editActions{
    {.section = "Process", .displayName = "Edit", .thumbName = "crop", .toolDetail = "Crop, move and turn the model",
     .run = editTapped, .place = ViewerAction::Bar, .offered = hasMesh},
};
