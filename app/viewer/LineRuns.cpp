// The viewer's runs that draw the straight edges of a scan over its model.
#include "app/viewer/MeshViewController.h"

#include "app/refine/FindLines.h"
#include "app/shell/Background.h"

using namespace view3d;

// The job works on its own copy of the scan, and the guarded pointer lets it finish after the
// viewer has gone.
void MeshViewController::findLines(bool merge) {
    runWithHud("Finding Lines", [scan = *currentScan_, merge](const Job& job) { return ::findLines(scan, merge, job); },
               [viewer = QPointer<MeshViewController>(this)](const Result<std::vector<ml::Line3d>>& lines) {
                   if (!lines && lines.reason() == "Cancelled") return;
                   if (!lines) return Shell::get().alert("Alert", QString::fromStdString(lines.reason()));
                   // An empty result still goes on to replace the lines of an earlier run.
                   if (lines->empty()) Shell::get().showBanner("No lines found");
                   if (!viewer) return;
                   viewer->removeLines();
                   viewer->lineNodes_ = std::make_shared<Node>("lines");
                   for (const ml::Line3d& line : *lines) {
                       auto node = std::make_shared<SKLine>(systemGreen, 0.004f);
                       node->setStartPos(line.start);
                       node->setEndPos(line.end);
                       // The score serves as opacity, so doubtful lines look fainter.
                       node->setOpacity(line.score);
                       viewer->lineNodes_->addChild(node);
                   }
                   // The lines are in the coordinates of the capture, while the model on show may
                   // have been moved.
                   viewer->lineNodes_->setTransform(viewer->shownFromCaptured());
                   viewer->sceneView.scene->root->addChild(viewer->lineNodes_);
                   Q_EMIT viewer->sceneChanged();
                   Q_EMIT viewer->changed();
               });
    // The photographs under way take some seconds more. They leave nothing behind, so nobody waits for them.
    Hud* panel = Shell::get().hud();
    // This wraps the handler that the run has just installed, so it must come after runWithHud().
    // The old handler is copied into the new one before it is replaced.
    panel->onCancel = [stop = panel->onCancel] { stop(), Shell::get().hideHud(); };
}

// Dropping the pointer makes a repeated call harmless and silent.
void MeshViewController::removeLines() {
    if (!lineNodes_) return;
    lineNodes_->removeFromParent();
    lineNodes_.reset();
    Q_EMIT sceneChanged();
    Q_EMIT changed();
}
