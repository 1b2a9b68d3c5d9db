// Finds better places of the photos.
#include "app/viewer/actions/Runs.h"

#include "app/refine/OptimizePoses.h"
#include "app/refine/PhotoPoses.h"
#include "app/shell/Background.h"
#include "app/shell/Text.h"
#include "core/geometry/FrameLoader.h"

namespace {
// Tells the user why a run gave nothing and returns true then, so that a caller can leave at once.
// After false the report can be read.
template <class Report>
bool tellFailure(const Result<Report>& report) {
    // Cancelling is told in a passing banner, a real failure in an alert.
    if (report.cancelled()) Shell::get().showBanner("Canceled. The scan is as it was.");
    else if (!report) Shell::get().alert("Alert", text(report.reason()));
    return !report;
}

/// The front camera records none, so that there is nothing to begin from or to go back to.
bool hasRecordedPoses(const Viewer& viewer) { return viewer.hasFrames() && !viewer.isFrontCamera(); }
// Asked for both methods, the one by photographs too: a scan without any depth images is offered
// neither.
bool canOptimizePoses(const Viewer& viewer) { return hasRecordedPoses(viewer) && viewer.currentScan()->numDepthImages() > 0; }

void optimizePosesTapped(Viewer& viewer, PoseMethod method) {
    // The run sits in the callback, so that nothing is touched until the user has accepted the
    // loss of the texture.
    confirm({textureGoes(viewer, ModelChange::DeleteTexture)}, [=, &viewer] {
        // Noted before the run, which may take the texture away; asked afterwards, the scan could
        // no longer tell what had been on show.
        const bool textured = viewer.currentScan()->hasTexturedModel();
        runWithHud("Optimizing Poses",
            [scan = std::make_shared<Scan>(*viewer.currentScan()), method](const Job& job) {
                // Works on a copy of the scan. What it changes in the record doesn't reach the
                // viewer's own scan, which is why the record is read again below.
                return optimizePoses(*scan, method, true, {}, job);
            },
                   [viewer = QPointer(&viewer), textured, scan = *viewer.currentScan()](const Result<PoseReport>& report) {
                       if (tellFailure(report)) return;
                       Shell::get().alert("Poses Optimized", text(describe(*report) + "\n\n" + adviceOnMesh(scan)));
                       // Without a texture before the run, the model on screen is still the right
                       // one and nothing has to be loaded.
                       if (!viewer || !textured) return;
                       // The record comes first, so that the model is loaded by the new state and
                       // not by one that still speaks of a texture.
                       viewer->currentScan()->loadScanInfo();
                       viewer->loadScan(Viewer::UntexturedRefinedModel);
                   });
    });
}

void runZOLTapped(Viewer& viewer) {
    // Unlike optimizing, this asks nothing beforehand and loads no model afterwards; the scan is
    // only read through a copy.
    runWithHud("Finding Poses", [scan = *viewer.currentScan()](const Job& job) { return findPhotoPoses(scan, job); },
               [scan = *viewer.currentScan()](const Result<PhotoPoses>& report) {
        if (tellFailure(report)) return;
        // The way back is mentioned only when the report has no fit.
        const QString back = report->fit ? "" : " \"Remove Poses from Photos\" goes back to them.";
        // The ending depends on what the user will notice, asked in this order: poses that aren't
        // used change nothing; poses that are used still stand behind optimized ones if there are
        // any; only otherwise does the advice on the mesh apply.
        Shell::get().alert("Poses from Photos", text(describe(*report)) + back + "\n\n" +
                           (!report->used ? "The scan shows what it showed before."
                            : hasOptimizedPoses(scan) ? "The scan also has optimized poses, which take precedence until you remove them."
                                                      : text(adviceOnMesh(scan))));
    });
}

// Shared by both kinds of poses; they differ in the function that removes them and in the texts.
// The action's name is also the title of the work.
void removePoses(Viewer& viewer, const QString& action, Result<void> (*remove)(const Scan&), const QString& message) {
    const Scan scan = *viewer.currentScan();
    // The poses in use are noted while the callback is being built, which is before the removal
    // starts. Afterwards there would be nothing to compare with.
    viewer.work(action, [scan, remove] { return remove(scan); }, [scan, message, before = posesInUse(scan.url)](const Result<void>& removed) {
        // The advice on the mesh is added only if other poses are in use now. Removing poses from
        // photos while optimized ones take precedence changes nothing in use, so the plain message
        // is enough.
        if (removed) Shell::get().showBanner(posesInUse(scan.url) == before ? message : message + ". " + text(adviceOnMesh(scan)));
        else Shell::get().alert("Alert", text(removed.reason()));
    });
}
}

// Both ways back depend on whether such poses exist, not on whether they are the ones in use, so
// poses that others outrank can be removed too.
extern const std::vector<ViewerAction> posesActions{
    {.section = "Process", .displayName = "Optimize Poses", .thumbName = "crosshair", .toolDetail = "Mend double walls, by the photos",
     .run = [](Viewer& viewer) { optimizePosesTapped(viewer, PoseMethod::Photographs); }, .offered = canOptimizePoses},
    {.section = "Process", .displayName = "Optimize Poses by Depth", .thumbName = "stack", .toolDetail = "The same by the depth images",
     .run = [](Viewer& viewer) { optimizePosesTapped(viewer, PoseMethod::Depth); }, .offered = canOptimizePoses},
    {.section = "Process", .displayName = "Remove Optimized Poses", .thumbName = "arrow-counter-clockwise",
     .toolDetail = "Back to the recorded ones",
     .run = [](Viewer& viewer) {
         removePoses(viewer, "Remove Optimized Poses", removeOptimizedPoses, "The scan has no optimized poses any more");
     },
     .offered = [](const Viewer& viewer) { return !viewer.isFrontCamera() && hasOptimizedPoses(*viewer.currentScan()); }},
    {.section = "Process", .displayName = "Poses from Photos", .thumbName = "aperture",
     .toolDetail = "Where each photo was taken, by the photos alone",
     .run = runZOLTapped, .offered = hasRecordedPoses},
    {.section = "Process", .displayName = "Remove Poses from Photos", .thumbName = "arrow-counter-clockwise",
     .toolDetail = "Back to the recorded ones",
     .run = [](Viewer& viewer) { removePoses(viewer, "Remove Poses from Photos", removePhotoPoses, "The poses from photos are gone"); },
     .offered = [](const Viewer& viewer) { return hasPhotoPoses(*viewer.currentScan()); }},
};
