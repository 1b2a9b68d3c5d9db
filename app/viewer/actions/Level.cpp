// Turns the scan so that it stands upright on its floor.
#include "app/viewer/actions/Action.h"

#include "app/shell/Background.h"
#include "app/shell/Text.h"
#include "app/viewer/LevelFloorTool.h"

// Finds the floor in the background, lets the user adjust the level with a tool, and then writes
// the chosen move into the scan. The tool stays open while the run goes on, and the result decides
// how it ends: a failure leaves it open for another try, a scan that was level already cancels it,
// and a real move closes it and reloads the viewer. The run works on a copy of the scan, so
// without that reload the viewer would go on showing the old position.
static void moveLevel(Viewer& viewer, const ScanMove& level) {
    runWithHud("Leveling", [scan = std::make_shared<Scan>(*viewer.currentScan()), level](const Job&) { return levelScan(*scan, level); },
               [viewer = QPointer(&viewer)](const Result<bool>& moved) {
        if (!moved) return Shell::get().alert("Alert", text(moved.reason()));
        if (!viewer) return;
        // The cast isn't checked: it relies on no other tool being started, and this one not being
        // closed, before the run ends.
        auto& tool = *static_cast<LevelFloorTool*>(viewer->tool());   // the panel kept it open
        // False means success with nothing to change, so the tool is cancelled and nothing is
        // reloaded.
        if (!*moved) return tool.cancel(), Shell::get().showBanner("The scan is level already");
        tool.close();
        viewer->reload();
    }, /*cancellable*/ false);
}

static void showLevelFloorTool(Viewer& viewer) {
    if (!viewer.hasMesh()) return;
    viewer.work("Level Floor", [scan = *viewer.currentScan()] { return FloorLevel::find(scan); },
        [&viewer](const Result<FloorLevel>& floor) {
        if (!floor) return Shell::get().alert("Alert", text(floor.reason()));
        // The search took time. If another tool or toolbar was opened meanwhile, or the model has
        // gone, the late result is dropped instead of pushing in.
        if (viewer.tool() || viewer.toolbar() || !viewer.modelNode()) return;
        viewer.showModelAlone();   // a grid takes the ground's place
        // The callback is called with the level that the user settles on, and only then does
        // moveLevel touch the scan.
        viewer.startTool(std::make_unique<LevelFloorTool>(*floor, viewer.modelNode(), viewer.showsTexturedModel(),
                                                          [&viewer](const ScanMove& level) { moveLevel(viewer, level); }));
    });
}

extern const std::vector<ViewerAction> levelActions{
    {.section = "Measure", .displayName = "Level Floor", .thumbName = "align-bottom", .toolDetail = "Stand the scan upright on its floor",
     .run = showLevelFloorTool, .offered = hasMesh},
};
