// The viewer's run that has a service find a scan's walls, and draws them over the model.
#include "app/viewer/MeshViewController.h"

#include "app/refine/FloorPlan.h"
#include "app/share/Service.h"
#include "app/shell/Background.h"
#include "app/shell/Events.h"

using namespace view3d;

/// The panel of the run tells what is being done now.
static void nameStep(const char* title) {
    // Queued to the application object's thread. Only the pointer is captured, so the title has to
    // outlive the call, as a literal does; the run may be over by then, and without a panel
    // nothing is done.
    QMetaObject::invokeMethod(qApp, [title] {
        Hud* hud = Shell::get().hud();
        if (!hud) return;
        hud->title = title;
        Q_EMIT hud->changed();
    }, Qt::QueuedConnection);
}

void MeshViewController::autoFloorPlan() {
    const auto address = needed(floorPlanAddress);
    if (!address) return Shell::get().alert("Alert", QString::fromStdString(address.reason()));
    logEvent("auto_floor_plan");
    // From here on no plan is drawn, so a cancelled or failed run leaves the scene without one. A
    // missing address returns earlier and keeps the old plan.
    removeFloorPlan();
    // The job works on its own copies of the scan and the address, not on the viewer's members.
    runWithHud("Exporting Cloud", [scan = *currentScan_, address = *address](const Job& job) { return findFloorPlan(scan, {.address = address}, job, nameStep); },
               [viewer = QPointer<MeshViewController>(this)](const Result<FloorPlan>& plan) {
                   if (!plan && plan.reason() == "Cancelled") return;
                   if (!plan) return Shell::get().alert("Alert", QString::fromStdString(plan.reason()));
                   if (plan->walls.empty()) return Shell::get().showBanner("No walls found");
                   // Messages are shown even when the viewer has gone; only the drawing needs it.
                   if (viewer) viewer->showFloorPlanGraph(*plan);
               });
}

void MeshViewController::showFloorPlanGraph(const FloorPlan& plan) {
    if (!modelNode_) return;
    // Replaces the member without taking an earlier node out of the scene, so removeFloorPlan()
    // has to come first.
    floorPlanNode_ = std::make_shared<Node>("floor plan");
    // A wall is a pair of indices into the corners: {0, 1} runs from the first corner to the
    // second.
    for (const auto& [start, end] : plan.walls) {
        auto wall = std::make_shared<SKLine>(systemBlue, 0.022f);
        wall->setStartPos(plan.corners[start]);
        wall->setEndPos(plan.corners[end]);
        floorPlanNode_->addChild(wall);
    }
    const GeometryPtr ball = sphereGeometry(0.044f);
    for (const Eigen::Vector3f& corner : plan.corners) {
        auto node = std::make_shared<Node>("corner");
        node->setGeometry(ball);
        node->changeMaterial([](Material& material) { material.color = systemTeal; });
        node->setPosition(corner);
        floorPlanNode_->addChild(node);
    }
    sceneView.scene->root->addChild(floorPlanNode_);
    modelNode_->setOpacity(0.2f);
    Q_EMIT sceneChanged();
    Q_EMIT changed();
}

void MeshViewController::removeFloorPlan() {
    if (!floorPlanNode_) return;
    floorPlanNode_->removeFromParent();
    floorPlanNode_.reset();
    // A foot that is still shown keeps the model at half opacity; otherwise it becomes solid
    // again.
    modelNode_->setOpacity(footNode_ ? 0.5f : 1);
    Q_EMIT sceneChanged();
    Q_EMIT changed();
}
