// Runs that make a new model of what was captured: presets, refining, points.
#include "app/viewer/actions/Runs.h"

#include "app/refine/RunInScene.h"
#include "app/refine/ScanPoints.h"
#include "app/refine/ScanProcess.h"
#include "app/refine/TrueDepthScanProcess.h"
#include "app/shell/Events.h"
#include "app/viewer/MVICPArgsView.h"
#include "app/viewer/ProcessScanActionSheet.h"

namespace {
Question editsGo(const Viewer& viewer, const ScanProcess& process) {
    return {process.losesEdits(*viewer.currentScan()), "Process Again?",
        "Processing again will destroy any edits / operations performed on the model.", "Yes", "No"};
}

// --- presets ---

void runScanProcess(Viewer& viewer, std::shared_ptr<const ScanProcess> preset, const ScanSize& size) {
    confirm({editsGo(viewer, *preset),
        {!preset->canProcess(size), "Large Scan", "Scan may be too large to process.\nContinue anyway?", "Try Anyway"}}, [=, &viewer] {
        Shell::get().dismiss();  // the sheet
        runOnScan(viewer, "Processing...", estimateText(preset->estimatedDuration(size)), Viewer::BestModel,
                  [preset](Scan& scan, const Job& job) { return preset->run(scan, job, Edits::MayGo); });
    });
}

/// Finds the places of a front-camera scan's frames and makes its model.
void runTrueDepthProcess(Viewer& viewer, const MVICPArgs& args) {
    TrueDepthScanProcess process(args);
    process.title = "True Depth Process";
    confirm({editsGo(viewer, process)}, [=, &viewer] {
        viewer.lookAnew();   // the new model has coordinates of its own
        std::shared_ptr<RunInScene> shown;
        if (args.show_debug_3d) viewer.clearStage(), shown = std::make_shared<RunInScene>(*viewer.sceneView.scene);
        runOnScan(viewer, "Processing...", estimateText(process.estimatedDuration(viewer.scanSize())), Viewer::BestModel,
                  [process, shown](Scan& scan, const Job& job) mutable {
            process.observer = shown.get();
            return process.run(scan, job, Edits::MayGo);
        });
        Shell::get().hud()->aside = args.show_debug_3d;
        Q_EMIT Shell::get().hud()->changed();
    });
}

// --- points ---

void convertToMesh(Viewer& viewer) {
    confirm({textureGoes(viewer)}, [&viewer] {
        runOnScan(viewer, "Converting...", "Please Wait", Viewer::UntexturedModel,
            [](Scan& scan, const Job& job) { return makeMeshOfPoints(scan, job); });
    });
}

/// Makes points of the depth images and shows them.
void convertToPointCloud(Viewer& viewer) {
    runOnScan(viewer, "Converting...", "Please Wait", Viewer::PointCloudModel,
        [](Scan& scan, const Job& job) -> Result<SaveAnchorReturnInfo> {
        const auto made = makePointsOfDepth(scan, job);
        if (!made) return made.failure();
        return SaveAnchorReturnInfo();
    });
}

// --- refining ---

void refineMesh(Viewer& viewer, float millimetres) {
    logEvent("refine_mesh");
    RefineScanProcess process = RefineScanProcess::withSettings();
    process.voxelSizeMM = millimetres;
    process.smoothingIterations = 0;
    process.simplificationFraction = 1;
    process.autoSetSimplifySettings = false;
    runOnScan(viewer, "Refining...", QString("Voxel Size: %1 mm").arg(double(millimetres)), Viewer::UntexturedRefinedModel,
              [process](Scan& scan, const Job& job) { return process.run(scan, job); });
}

void refineMeshTapped(Viewer& viewer) {
    const bool refineable = viewer.currentScan()->hasDepthForAllFrames();
    QList<Action> choices;
    if (refineable)
        for (auto [title, millimetres] : {std::pair{"High:     4 mm", 4}, {"High:     6 mm", 6}, {"Medium:   8 mm", 8},
                                          {"Medium:   10 mm", 10},
                                          {"Medium:   12 mm", 12}, {"Medium:   14 mm", 14}, {"Low:      20 mm", 20}})
            choices << Action{.text = title, .run = [&viewer, millimetres = float(millimetres)] { refineMesh(viewer, millimetres); }};
    Shell::get().alert("Refine Mesh",
        refineable ? "Choose Quality\nSmaller Voxels = Slower + Larger Files." : "Simplify to reduce mesh size", choices << cancelAction);
}
}

void processTapped(Viewer& viewer, bool wasAutoShown) {
    if (viewer.isFrontCamera())
        return MVICPArgsView::present(mvicpPresets()[1].args,
            [viewer = QPointer(&viewer)](const MVICPArgs& chosen) { if (viewer) runTrueDepthProcess(*viewer, chosen); });
    if (dynamic_cast<ProcessScanActionSheet*>(Shell::get().top())) return;
    auto* sheet = new ProcessScanActionSheet(viewer.scanSize(),
        [&viewer](const auto& preset, const ScanSize& size) { runScanProcess(viewer, preset, size); });
    if (wasAutoShown) sheet->cancelTitle = "Process Later";
    Shell::get().present(sheet, Layer::Sheet);
    sheet->work("", [scan = *viewer.currentScan(), size = viewer.scanSize()]() mutable { return size.measure(scan), size; },
                [sheet](const ScanSize& size) { sheet->setSize(size); });
}

extern const std::vector<ViewerAction> processActions{
    {.section = "Process", .displayName = "Process", .thumbName = "magic-wand", .toolDetail = "Refine and texture in one go",
     .run = [](Viewer& viewer) { processTapped(viewer, false); }, .place = ViewerAction::Main,
     .offered = [](const Viewer& viewer) { return viewer.hasFrames() || viewer.isFrontCamera(); }},
    {.section = "Process", .displayName = "Refine", .thumbName = "diamond", .toolDetail = "More detail from the depth images",
     .run = refineMeshTapped, .offered = hasFrames},
    {.section = "Process", .displayName = "Convert to Mesh", .thumbName = "polygon", .toolDetail = "A surface through the points",
     .run = convertToMesh, .offered = [](const Viewer& viewer) { return !viewer.hasMesh() && canMeshPoints(*viewer.currentScan()); }},
    {.section = "Process", .displayName = "Convert to Point Cloud", .thumbName = "dots-nine",
     .toolDetail = "All points of the depth images",
     .run = convertToPointCloud, .offered = hasFrames},
};
