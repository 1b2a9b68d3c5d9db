// Runs that make a new model of what was captured: presets, refining, points.
#include "app/viewer/actions/Runs.h"

#include "app/refine/OptimizePoses.h"
#include "app/refine/RunInScene.h"
#include "app/refine/ScanPoints.h"
#include "app/refine/ScanProcess.h"
#include "app/refine/TrueDepthScanProcess.h"
#include "app/shell/Events.h"
#include "app/viewer/MVICPArgsView.h"
#include "app/viewer/ProcessScanActionSheet.h"

namespace {
// --- presets ---

void runScanProcess(Viewer& viewer, std::shared_ptr<const ScanProcess> preset, const ScanSize& size) {
    // The question is put only if the preset says that it can't process this size. It is a
    // warning, and the user may go on.
    const Question large{!preset->canProcess(size), "Large Scan", "Scan may be too large to process.\nContinue anyway?", "Try Anyway"};
    // Runs when the process begins, so someone who declines the question still has the sheet and
    // can pick another preset. The cast makes sure that nothing but this sheet is dismissed.
    auto closeSheet = [] { if (dynamic_cast<ProcessScanActionSheet*>(Shell::get().top())) Shell::get().dismiss(); };
    confirm({large}, [=, &viewer] {
        runProcess(viewer, {.title = "Processing…", .detail = estimateText(preset->estimatedDuration(size)), .process = preset,
                            .begins = closeSheet});
    });
}

/// Finds the places of a front-camera scan's frames and makes its model.
void runTrueDepthProcess(Viewer& viewer, const MVICPArgs& args) {
    // Keeps the process and the view of its progress together, because the process refers to that
    // view by a plain pointer.
    struct Shown { TrueDepthScanProcess process; std::unique_ptr<RunInScene> inScene; };
    auto shown = std::make_shared<Shown>(Shown{TrueDepthScanProcess(args), nullptr});
    // Points at the process but counts as an owner of the whole struct. As long as anyone holds
    // the process, the observer inside the same struct lives as well.
    std::shared_ptr<TrueDepthScanProcess> process(shown, &shown->process);
    process->title = "True Depth Process";
    // Called when the run begins, not here. Until then the stage stays as it is, and it stays so
    // for good if the run never starts.
    auto show = [=, &viewer] {
        if (!args.show_debug_3d) return;
        // The stage is emptied before the view is made, so that what the run draws into the scene
        // isn't cleared away again.
        viewer.clearStage();
        shown->inScene = std::make_unique<RunInScene>(*viewer.sceneView.scene);
        // Set last, once the view exists. The process doesn't own it; the struct does.
        process->observer = shown->inScene.get();
    };
    runProcess(viewer, {.title = "Processing…", .detail = estimateText(process->estimatedDuration(viewer.scanSize())),
                        .process = process, .begins = show, .newPlaces = !hasOptimizedPoses(*viewer.currentScan())});
}

// --- points ---

void convertToMesh(Viewer& viewer) {
    // A new mesh takes the place of the texture, so its loss has to be accepted first.
    confirm({textureGoes(viewer, ModelChange::Revert)}, [&viewer] {
        runOnScan(viewer, "Converting…", "Please Wait", Viewer::UntexturedModel,
            [](Scan& scan, const Job& job) { return makeMeshOfPoints(scan, job); });
    });
}

/// Makes points of the depth images and shows them.
void convertToPointCloud(Viewer& viewer) {
    runOnScan(viewer, "Converting…", "Please Wait", Viewer::PointCloudModel,
        [](Scan& scan, const Job& job) -> Result<SaveAnchorReturnInfo> {
        // The points come with a result of another type than runOnScan expects. A failure is
        // passed on with its reason; after success there is nothing to report, and an empty value
        // stands for it.
        const auto made = makePointsOfDepth(scan, job);
        if (!made) return made.failure();
        return SaveAnchorReturnInfo();
    });
}

// --- refining ---

void refineMesh(Viewer& viewer, float millimetres) {
    logEvent("refine_mesh");
    // Starts from the user's settings and then fixes four values for this action. Whatever the
    // settings say about these four has no effect here; the others still apply.
    auto process = std::make_shared<RefineScanProcess>(RefineScanProcess::withSettings());
    process->voxelSizeMM = millimetres;
    process->smoothingIterations = 0;
    process->simplificationFraction = 1;
    process->autoSetSimplifySettings = false;
    // The fields are given without names, so they have to keep the order of the struct: title,
    // detail, model to show, process.
    runProcess(viewer, {"Refining…", QString("Voxel Size: %1 mm").arg(double(millimetres)), Viewer::UntexturedRefinedModel, process});
}

void refineMeshTapped(Viewer& viewer) {
    QList<Action> choices;
    // The first entry is written out as a std::pair to settle the type for the others in braces.
    // The numbers are integers and become floats when the button's closure is made.
    for (auto [title, millimetres] : {std::pair{"High: 4 mm", 4}, {"High: 6 mm", 6}, {"Medium: 8 mm", 8}, {"Medium: 10 mm", 10},
                                      {"Medium: 12 mm", 12}, {"Medium: 14 mm", 14}, {"Low: 20 mm", 20}})
        choices << Action{.text = title, .run = [&viewer, millimetres = float(millimetres)] { refineMesh(viewer, millimetres); }};
    // Cancel is appended last, after all the sizes.
    Shell::get().alert("Refine Mesh", "Smaller voxels take longer and make larger files.", choices << cancelAction);
}
}

// Front-camera scans go to a page of arguments, all others to the sheet of presets. The flag tells
// that the sheet came up by itself and not by a tap.
void processTapped(Viewer& viewer, bool wasAutoShown) {
    // The page begins with the second preset, so the list needs at least two. The viewer may be
    // closed while the page is open, which is why the answer checks it first.
    if (viewer.isFrontCamera())
        return MVICPArgsView::present(mvicpPresets()[1].args,
            [viewer = QPointer(&viewer)](const MVICPArgs& chosen) { if (viewer) runTrueDepthProcess(*viewer, chosen); });
    // A second call while the sheet is on top does nothing, so the sheet never lies over itself.
    if (dynamic_cast<ProcessScanActionSheet*>(Shell::get().top())) return;
    auto* sheet = new ProcessScanActionSheet(viewer.scanSize(),
        [&viewer](const auto& preset, const ScanSize& size) { runScanProcess(viewer, preset, size); });
    // Someone who didn't ask for the sheet is told that processing can wait.
    if (wasAutoShown) sheet->cancelTitle = "Process Later";
    Shell::get().present(sheet, Layer::Sheet);
    // The sheet is shown at once with the size known so far, and corrected when the measuring is
    // done. The closure is mutable because measure() changes its own copy of the size, which the
    // comma then returns.
    sheet->work("", [scan = *viewer.currentScan(), size = viewer.scanSize()]() mutable { return size.measure(scan), size; },
                [sheet](const ScanSize& size) { sheet->setSize(size); });
}

// What is offered follows from the data at hand: refining needs depth throughout and no front
// camera, points can be made from a single depth image, and a mesh of points is offered only while
// there is none.
extern const std::vector<ViewerAction> processActions{
    {.section = "Process", .displayName = "Process", .thumbName = "magic-wand", .toolDetail = "Refine and texture in one go",
     .run = [](Viewer& viewer) { processTapped(viewer, false); }, .place = ViewerAction::Main,
     .offered = [](const Viewer& viewer) { return viewer.hasFrames() || viewer.isFrontCamera(); }},
    {.section = "Process", .displayName = "Refine", .thumbName = "diamond", .toolDetail = "More detail from the depth images",
     .run = refineMeshTapped, .offered = [](const Viewer& viewer) { return viewer.scanSize().depthThroughout && !viewer.isFrontCamera(); }},
    {.section = "Process", .displayName = "Convert to Mesh", .thumbName = "polygon", .toolDetail = "A surface through the points",
     .run = convertToMesh, .offered = [](const Viewer& viewer) { return !viewer.hasMesh() && canMeshPoints(*viewer.currentScan()); }},
    {.section = "Process", .displayName = "Convert to Point Cloud", .thumbName = "dots-nine",
     .toolDetail = "All points of the depth images",
     .run = convertToPointCloud, .offered = [](const Viewer& viewer) { return viewer.scanSize().depthImages > 0; }},
};
