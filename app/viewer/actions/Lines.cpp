// Draws the straight edges that the photos show over the model.
#include "app/viewer/actions/Action.h"

#include "app/refine/FindLines.h"
#include "app/shell/Background.h"
#include "app/shell/Text.h"

using namespace view3d;

// Makes one thin line for each edge found, all under a single node, so that the overlay can be
// shown and hidden as a whole. An empty list gives a node without children.
static NodePtr nodeOf(const std::vector<ml::Line3d>& lines) {
    auto all = std::make_shared<Node>("lines");
    for (const ml::Line3d& line : lines) {
        auto node = std::make_shared<SKLine>(systemGreen, 0.004f);
        node->setStartPos(line.start);
        node->setEndPos(line.end);
        // The score serves as opacity, so doubtful edges look fainter: a score of 0.25 is drawn at
        // a quarter of full strength.
        node->setOpacity(line.score);
        all->addChild(node);
    }
    return all;
}

static void findLines(Viewer& viewer, bool merge) {
    // The job gets its own copy of the scan and can go on with it even when the viewer is closed.
    runWithHud("Finding Lines", [scan = *viewer.currentScan(), merge](const Job& job) { return findLines(scan, merge, job); },
               [viewer = QPointer(&viewer)](const Result<std::vector<ml::Line3d>>& lines) {
                   // A cancelled run ends here without a message, and lines of an earlier run stay
                   // on the model.
                   if (lines.cancelled()) return;
                   if (!lines) return Shell::get().alert("Alert", text(lines.reason()));
                   // There is no return here: the empty node is handed on under the name "lines"
                   // too, so the overlay matches the latest search.
                   if (lines->empty()) Shell::get().showBanner("No lines found");
                   if (viewer) viewer->showOverlay("lines", {.node = nodeOf(*lines)});
               });
    // The photographs under way take some seconds more. They leave nothing behind, so nobody waits for them.
    Hud* panel = Shell::get().hud();
    // Can only be done after runWithHud, which sets up the panel and its cancel action. That
    // action is copied into the new one before it is overwritten, and runs first: it stops the
    // job, and the panel then disappears at once.
    panel->onCancel = [stop = panel->onCancel] { stop(), Shell::get().hideHud(); };
}

extern const std::vector<ViewerAction> linesActions{
    {.section = "Measure", .displayName = "Line Detection", .thumbName = "line-segments",
     .toolDetail = "Straight edges that the photos show",
     .run = [](Viewer& viewer) { findLines(viewer, false); }, .offered = hasFrames},
    {.section = "Measure", .displayName = "Line Detection, Merged", .thumbName = "line-segment",
     .toolDetail = "The same, one line for each edge",
     .run = [](Viewer& viewer) { findLines(viewer, true); }, .offered = hasFrames},
    {.section = "Measure", .displayName = "Hide Lines", .thumbName = "eye-slash", .toolDetail = "Back to the model alone",
     .run = [](Viewer& viewer) { viewer.hideOverlay("lines"); },
     .offered = [](const Viewer& viewer) { return viewer.overlay("lines") != nullptr; }},
};
