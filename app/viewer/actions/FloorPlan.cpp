// Has a service find the walls, and draws them on the floor of the model that they shine through.
#include "app/viewer/actions/Action.h"

#include "app/refine/FloorPlan.h"
#include "app/share/Service.h"
#include "app/shell/Background.h"
#include "app/shell/Events.h"
#include "app/shell/SettingsViewController.h"
#include "app/shell/Text.h"

#include <Eigen/LU>

using namespace view3d;

/// The panel of the run tells what is being done now.
static void nameStep(const char* title) {
    // Queued, because findFloorPlan is handed this function inside a background run, while the
    // panel belongs to the thread of qApp. Only the pointer is kept until the queued call runs, so
    // a title must live that long, as a string literal does.
    QMetaObject::invokeMethod(qApp, [title] {
        Hud* hud = Shell::get().hud();
        // The call may arrive when the panel has already gone. The step is then dropped.
        if (!hud) return;
        hud->title = title;
        Q_EMIT hud->changed();
    }, Qt::QueuedConnection);
}

/// Walls, then corners.
static NodePtr nodeOf(const FloorPlan& plan) {
    auto all = std::make_shared<Node>("floor plan");
    // A wall is a pair of indices into the corners, not of points: the pair (0, 3) draws a line
    // from corners[0] to corners[3]. Both indices have to be below the number of corners.
    for (const auto& [start, end] : plan.walls) {
        auto wall = std::make_shared<SKLine>(systemBlue, 0.022f);
        wall->setStartPos(plan.corners[start]);
        wall->setEndPos(plan.corners[end]);
        all->addChild(wall);
    }
    // One geometry serves all the balls; each node only adds its own place and color.
    const GeometryPtr ball = sphereGeometry(0.044f);
    for (const Eigen::Vector3f& corner : plan.corners) {
        auto node = std::make_shared<Node>("corner");
        node->setGeometry(ball);
        node->changeMaterial([](Material& material) { material.color = systemTeal; });
        node->setPosition(corner);
        all->addChild(node);
    }
    return all;
}

static void autoFloorPlan(Viewer& viewer) {
    const auto address = needed(floorPlanAddress);
    // Without an address nothing is started, and an earlier plan stays where it is. The alert
    // leads to the settings page where the address is entered.
    if (!address)
        return Shell::get().alert("Alert", "Enter the address of the floor plan service first: in the settings, under \"Maps and Floor Plans\".",
                                  {{.text = "Settings", .run = [] { Shell::get().present(new SettingsAdvancedViewController("Floor Plan Service")); }}, {.text = "Cancel", .role = ::Action::Cancel}});
    logEvent("auto_floor_plan");
    // The earlier plan goes before the run starts, so that after a failed or cancelled run none is
    // left that could pass for the new result.
    viewer.hideOverlay("floor plan");
    // The plan comes back in the axes of the shown model, but the overlay is placed in the
    // captured ones, hence the inverse. It is taken at the same moment as the copy of the scan
    // that the service works on, so the two fit together however long the run takes.
    const Eigen::Matrix4f capturedFromModel = viewer.currentScan()->shownFromCaptured().inverse();
    runWithHud("Exporting Cloud",
               [scan = *viewer.currentScan(), address = *address](const Job& job) {
                   return findFloorPlan(scan, {.address = address}, job, nameStep);
               },
               [viewer = QPointer(&viewer), capturedFromModel](const Result<FloorPlan>& plan) {
                   // Asked before the failure, so that someone who cancels gets no alert.
                   if (plan.cancelled()) return;
                   if (!plan) return Shell::get().alert("Alert", text(plan.reason()));
                   // Corners without a wall count as nothing found, and no overlay is made of
                   // them.
                   if (plan->walls.empty()) return Shell::get().showBanner("No walls found");
                   // The QPointer is null if the viewer was closed during the run. The messages
                   // above don't need a viewer, so they come first.
                   if (!viewer) return;
                   const NodePtr walls = nodeOf(*plan);
                   walls->setTransform(capturedFromModel);
                   viewer->showOverlay("floor plan", {.node = walls, .modelOpacity = 0.2f});
               });
}

extern const std::vector<ViewerAction> floorPlanActions{
    {.section = "Measure", .displayName = "Auto Floor Plan", .thumbName = "blueprint", .toolDetail = "A service finds the walls of a room",
     .run = autoFloorPlan, .offered = hasMesh},
    {.section = "Measure", .displayName = "Hide Floor Plan", .thumbName = "eye-slash", .toolDetail = "Back to the model alone",
     .run = [](Viewer& viewer) { viewer.hideOverlay("floor plan"); },
     .offered = [](const Viewer& viewer) { return viewer.overlay("floor plan") != nullptr; }},
};
