// The viewer's runs that give a scan a new model: presets, refining, smoothing, simplifying, texturing.
#include "app/viewer/MeshViewController.h"

#include "app/refine/PhotoPoses.h"
#include "app/refine/RunInScene.h"
#include "app/refine/ScanPoints.h"
#include "app/refine/ScanProcess.h"
#include "app/refine/TrueDepthScanProcess.h"
#include "app/shell/Background.h"
#include "app/shell/Events.h"
#include "app/storage/AppSettings.h"
#include "app/storage/MeshEdit.h"
#include "app/storage/UnitsUtils.h"
#include "app/viewer/MVICPArgsView.h"
#include "app/viewer/ProcessScanActionSheet.h"
#include "core/geometry/SimpleObjMesh.h"
#include "core/meshing/MeshFiles.h"

#include <cmath>

static const ::Action cancelAction{.text = "Cancel", .role = ::Action::Cancel};

/// Works on a copy of the scan behind a progress panel, then shows the result from where the camera is.
void MeshViewController::runOnScan(const QString& title, const QString& detail, ModelTypeToLoad result, ScanWork work) {
    // The job gets a copy, so the scan on show does not change under the viewer while the work
    // runs. It sits behind a shared pointer because the job needs to modify it.
    runWithHud(title, [scan = std::make_shared<Scan>(*currentScan_), work = std::move(work)](const Job& job) { return work(*scan, job); },
               [viewer = QPointer<MeshViewController>(this), result](const Result<SaveAnchorReturnInfo>& made) {
                   // Messages go through the shell and come before the viewer check, so the user
                   // hears of the outcome even after leaving the viewer.
                   if (!made && made.reason() == "Cancelled") Shell::get().showBanner("Cancelled. The scan is as it was.");
                   else if (!made) Shell::get().alert("Alert", QString::fromStdString(made.reason()));
                   if (!viewer) return;
                   // Nodes that were put aside for the run come back whether it worked or not. The
                   // exchange empties the list, so a later run does not bring them up again.
                   for (const view3d::NodePtr& node : std::exchange(viewer->aside_, {})) node->setHidden(false);
                   if (!made) return;
                   // The work changed its own copy, so the viewer's scan has to read its
                   // information anew before the model is loaded.
                   viewer->currentScan_->loadScanInfo();
                   viewer->loadScan(result);
               });
    // The panel exists only once runWithHud() has put it up, hence the detail text comes last.
    Shell::get().hud()->show(detail, 0);
}

static QString estimateText(double seconds) {
    // Short waits get no figure: 12 seconds still says "Please Wait", 13 gives an estimate.
    return seconds > 12 ? "Estimated time: " + QString::fromStdString(UnitsUtils::formatDuration(seconds)) : QString("Please Wait");
}

// --- presets ---

void MeshViewController::processTapped(bool wasAutoShown) {
    if (isFrontCamera()) return runTrueDepthProcess();
    // A sheet that opened by itself must not get a second one on top when the user taps the button
    // too.
    if (dynamic_cast<ProcessScanActionSheet*>(Shell::get().top())) return;
    auto* sheet = new ProcessScanActionSheet(size_, [this](const auto& preset, const ScanSize& size) { runScanProcess(preset, size, false, false); });
    if (wasAutoShown) sheet->cancelTitle = "Process Later";
    Shell::get().present(sheet, Layer::Sheet);
    // The sheet opens with the size known so far and is corrected once the copy of the scan has
    // been measured. The comma expression measures first and then returns the updated size.
    sheet->work("", [scan = *currentScan_, size = size_]() mutable { return size.measure(scan), size; },
                [sheet](const ScanSize& size) { sheet->setSize(size); });
}

// Asks up to two questions by calling itself again with one more flag set. For an edited scan that
// is too large the flags go from (false, false) to (true, false) to (true, true), and then the run
// starts. Each call passes on the other flag, so no question comes twice.
void MeshViewController::runScanProcess(std::shared_ptr<const ScanProcess> preset, const ScanSize& size, bool redoConfirmed, bool sizeCheckSkipped) {
    if (!redoConfirmed && preset->losesEdits(*currentScan_))
        return Shell::get().alert("Process Again?", "Processing again will destroy any edits / operations performed on the model.",
                                  {{.text = "No", .role = ::Action::Cancel},
                                   {.text = "Yes", .run = [=, this] { runScanProcess(preset, size, true, sizeCheckSkipped); }, .role = ::Action::Destructive}});
    if (!sizeCheckSkipped && !preset->canProcess(size))
        return Shell::get().alert("Large Scan", "Scan may be too large to process.\nContinue anyway?",
                                  {cancelAction, {.text = "Try Anyway", .run = [=, this] { runScanProcess(preset, size, redoConfirmed, true); }, .role = ::Action::Destructive}});
    // The sheet stays until both questions are settled, so a user who declines can still pick
    // another preset.
    Shell::get().dismiss();  // the sheet
    // The job holds the shared preset, which therefore outlives the sheet. Edits may go by now,
    // because the user has agreed or there were none to lose.
    runOnScan("Processing...", estimateText(preset->estimatedDuration(size)), BestModel,
              [preset](Scan& scan, const Job& job) { return preset->run(scan, job, Edits::MayGo); });
}

void MeshViewController::runTrueDepthProcess(const std::optional<MVICPArgs>& args, bool redoConfirmed) {
    // Without options this opens the form, and the choice comes back as a second call with them
    // filled in. The second preset is the starting point, so the list needs at least two. The form
    // may outlast the viewer, hence the guarded pointer.
    if (!args)
        return MVICPArgsView::present(mvicpPresets()[1].args, [viewer = QPointer(this)](const MVICPArgs& chosen) { if (viewer) viewer->runTrueDepthProcess(chosen); });
    // This temporary process only answers whether edits would be lost; the one that runs is built
    // after the user's consent.
    if (!redoConfirmed && TrueDepthScanProcess(*args).losesEdits(*currentScan_))
        return Shell::get().alert("Process Again?", "Processing again will destroy any edits / operations performed on the model.",
                                  {{.text = "No", .role = ::Action::Cancel},
                                   {.text = "Yes", .run = [=, this] { runTrueDepthProcess(args, true); }, .role = ::Action::Destructive}});
    TrueDepthScanProcess process(*args);
    process.title = "True Depth Process";
    std::shared_ptr<RunInScene> shown;
    placed_ = false;   // the new model has coordinates of its own
    // The scene gets an observer only if the user wants to watch. Otherwise `shown` stays null,
    // and so does the observer pointer below.
    if (args->show_debug_3d) clearStage(), shown = std::make_shared<RunInScene>(*sceneView.scene);
    runOnScan("Processing...", estimateText(process.estimatedDuration(size_)), BestModel, [process, shown](Scan& scan, const Job& job) mutable {
        // The process takes a plain pointer, so the lambda also holds `shown` to keep the observer
        // alive for as long as the job.
        process.observer = shown.get();
        return process.run(scan, job, Edits::MayGo);
    });
    // Set after runOnScan(), which brings up the panel for this run. The field is a plain one, so
    // the signal has to follow.
    Shell::get().hud()->aside = args->show_debug_3d;
    Q_EMIT Shell::get().hud()->changed();
}

// --- points ---

void MeshViewController::convertToMesh() {
    // The new mesh takes the place of a textured model, so the question about the texture comes
    // first. convertToPointCloud() goes ahead without asking.
    withoutTexture([this] {
        runOnScan("Converting...", "Please Wait", UntexturedModel, [](Scan& scan, const Job& job) { return makeMeshOfPoints(scan, job); });
    });
}

void MeshViewController::convertToPointCloud() {
    runOnScan("Converting...", "Please Wait", PointCloudModel, [](Scan& scan, const Job& job) -> Result<SaveAnchorReturnInfo> {
        // This function returns another type than runOnScan() expects, so a failure is passed on
        // and a success becomes an empty info. That is enough, since the handler there looks only
        // at success and reason.
        const auto made = makePointsOfDepth(scan, job);
        if (!made) return made.failure();
        return SaveAnchorReturnInfo();
    });
}

// --- refining ---

void MeshViewController::refineMeshTapped() {
    const bool refineable = currentScan_->hasDepthForAllFrames();
    QList<::Action> choices;
    // The numbers are voxel sizes in millimetres. A scan that lacks depth for some frames gets no
    // choices, just the advice to simplify and the cancel button.
    if (refineable)
        for (auto [title, millimetres] : {std::pair{"High:     4 mm", 4}, {"High:     6 mm", 6}, {"Medium:   8 mm", 8}, {"Medium:   10 mm", 10},
                                          {"Medium:   12 mm", 12}, {"Medium:   14 mm", 14}, {"Low:      20 mm", 20}})
            choices << ::Action{.text = title, .run = [this, millimetres = float(millimetres)] { refineMesh(millimetres); }};
    Shell::get().alert("Refine Mesh", refineable ? "Choose Quality\nSmaller Voxels = Slower + Larger Files." : "Simplify to reduce mesh size", choices << cancelAction);
}

void MeshViewController::refineMesh(float millimetres) {
    logEvent("refine_mesh");
    // Starts from the user's settings and then overrides what would alter the mesh afterwards: no
    // smoothing, and a fraction of 1, which keeps everything. The automatic choice is switched off
    // so that it cannot replace that fraction.
    RefineScanProcess process = RefineScanProcess::withSettings();
    process.voxelSizeMM = millimetres;
    process.smoothingIterations = 0;
    process.simplificationFraction = 1;
    process.autoSetSimplifySettings = false;
    runOnScan("Refining...", QString("Voxel Size: %1 mm").arg(double(millimetres)), UntexturedRefinedModel,
              [process](Scan& scan, const Job& job) { return process.run(scan, job); });
}

// --- smoothing and simplifying ---

/// A texture is lost only with the user's consent, and only once the run has succeeded.
void MeshViewController::withoutTexture(std::function<void()> run) {
    // Without texture files the run starts at once. Otherwise it starts from "Ok" alone, so
    // callers put all that depends on consent inside `run`.
    if (!currentScan_->hasTextureFiles()) return run();
    Shell::get().alert("Existing texture", "Existing texture will be removed.\nContinue?", {cancelAction, {.text = "Ok", .run = run, .role = ::Action::Destructive}});
}

void MeshViewController::runMeshEdit(const QString& title, std::function<SaveAnchorReturnInfo(const std::string&, const std::string&, const Job&)> work) {
    // Checked before the texture question, so that nobody agrees to give up a texture for an edit
    // that cannot start.
    if (!currentScan_->untexturedMeshURL()) return Shell::get().alert("Alert", "Only use with untextured or refined mesh");
    // The two strings that `work` receives are the input and the output file. The result is shown
    // as the refined model, whichever mesh it was made from.
    withoutTexture([=, this] {
        runOnScan(title, "Please Wait", UntexturedRefinedModel, [work](Scan& scan, const Job& job) { return editMesh(scan, work, true, job); });
    });
}

void MeshViewController::smoothMeshTapped() {
    runMeshEdit("Smoothing", [](const std::string& input, const std::string& output, const Job& job) { return SmoothMeshFile(input, output, 1, job); });
}

void MeshViewController::showSimplifyOptions(SimplifyMethod method) {
    // The fraction is the part that stays, not the part that goes: a 90% reduction passes 0.1.
    auto choice = [=, this](const char* title, float fraction) { return ::Action{.text = title, .run = [=, this] { simplifyMesh(false, method, fraction); }}; };
    Shell::get().alert("Simplify Mesh", "Choose how much to reduce mesh size...",
                       {choice("High:     90% reduction", 0.1f), choice("Medium:   75% reduction", 0.25f),
                        choice("Medium:   50% reduction", 0.5f), choice("Low:      25% reduction", 0.75f), cancelAction});
}

// The longest way into simplifying: method, then amount in showSimplifyOptions(), then the size
// warning in simplifyMesh() and the texture question in runMeshEdit(). The run starts after the
// last answer.
void MeshViewController::chooseSimplifyMethod() {
    QList<::Action> methods;
    for (auto [title, method] : {std::pair{"Fast", SimplifyMethod::Fast}, {"Fast, then Careful", SimplifyMethod::Combo}, {"Careful", SimplifyMethod::Quality},
                                 {"Even Triangles", SimplifyMethod::Shape}, {"Flat Surfaces First", SimplifyMethod::Quadric}, {"Part by Part", SimplifyMethod::Chunks}})
        methods << ::Action{.text = title, .run = [this, method = method] { showSimplifyOptions(method); }};
    Shell::get().alert("Simplify Mesh", "Choose a method", methods << cancelAction);
}

void MeshViewController::simplifyMesh(bool ignoreSizeWarning, SimplifyMethod method, float fraction) {
    const auto& info = currentScan_->scanInfo;
    // Scans without information pass unchecked, as there is no vertex count to compare. A count
    // equal to the limit still passes.
    if (!ignoreSizeWarning && info && info->numVertices > AppSettings::maxProcessableMeshSize())
        return Shell::get().alert("Large Scan", "Scan may be too large to simplify.\nContinue anyway?",
                                  {cancelAction, {.text = "Yes", .run = [=, this] { simplifyMesh(true, method, fraction); }, .role = ::Action::Destructive}});
    runMeshEdit("Simplifying", [=](const std::string& input, const std::string& output, const Job& job) {
        // The leading colons pick the free function that does the work; without them the name
        // would mean this method.
        return ::simplifyMesh(method, input, output, fraction, job);
    });
}

// --- texturing ---

void MeshViewController::textureTapped(bool ignoreSizeWarning) {
    const auto& info = currentScan_->scanInfo;
    const QString menu = AppUI::isPhone() ? "more" : "refine";
    // The size question comes before the one about edits. "Simplify" skips the size warning of
    // simplifyMesh(), since the user has just read one, and halves the mesh. "Texture Anyway"
    // calls this method again and so still meets the question about edits.
    if (!ignoreSizeWarning && info && info->numVertices > AppSettings::maxOutputFaces())
        return Shell::get().alert("Large Scan", "Scan may be too large to texture.\nWould you like to 'simplify' the scan first?\n\n"
                                  "(You can simplify from the '" + menu + "' menu; run more than once to decrease size)",
                                  {{.text = "Simplify", .run = [this] { simplifyMesh(true, SimplifyMethod::Automatic, 0.5f); }},
                                   {.text = "Texture Anyway", .run = [this] { textureTapped(true); }, .role = ::Action::Destructive}, cancelAction});
    // A textured model that is known to be unedited is replaced without a question. If the scan
    // has no information, edits cannot be ruled out, so the user is asked.
    if (currentScan_->hasTexturedModel() && (!info || info->editStatusTexturedModel != ScanInfo::EditStatus::NotEdited))
        return Shell::get().alert("Colorize Again?", "The mesh is already textured. Re-texturing will destroy any edits you made to the model.",
                                  {{.text = "No", .role = ::Action::Cancel}, {.text = "Yes", .run = [this] { chooseTextureMode(); }, .role = ::Action::Destructive}});
    chooseTextureMode();
}

double MeshViewController::estimatedTextureDuration() const {
    const auto& info = currentScan_->scanInfo;
    // The time grows a little faster than the number of faces. A million faces give 1 + 50^1.17,
    // about 98 seconds; 100,000 would give under 8 and are raised to the minimum of 10. An unknown
    // count is taken as a minute.
    return info ? std::max(1 + std::pow(double(info->numFaces) * 0.00005, 1.17), 10.) : 60;
}

void MeshViewController::chooseTextureMode() {
    // Texturing needs the recorded frames, so there is no point in offering modes without them.
    if (!hasFrames()) {
        logEvent("no_frames_in_scan");
        return Shell::get().alert("Alert", "Sorry this scan cannot be textured. There was an error during capture.");
    }
    const double seconds = estimatedTextureDuration();
    // Minutes are rounded up, so 98 seconds read as 2 minutes. Exactly 60 still shows as seconds.
    const QString estimate = seconds > 60 ? QString(" ( %1 minutes )").arg(std::ceil(seconds / 60)) : QString(" ( %1 seconds )").arg(std::lround(seconds));
    // Returns a closure for the menu, so nothing is logged or started until a mode is chosen. The
    // closure copies the shared process and keeps it alive until then.
    auto run = [this](const char* event, const QString& detail, std::shared_ptr<const ScanProcess> process) {
        return [=, this] {
            logEvent(event);
            runOnScan("Texturing...", detail, TexturedModel, [process](Scan& scan, const Job& job) { return process->run(scan, job, Edits::MayGo); });
        };
    };
    auto full = std::make_shared<TextureScanProcess>();
    full->useRefinedMeshIfAvailable = true;
    // With this setting the texture goes onto the existing textured model's mesh, which keeps the
    // user's edits to its shape.
    if (AppSettings::allowTexturingEditedModels.get() && currentScan_->hasTexturedModel()) full->mesh = currentScan_->url / "textured_output.obj";
    auto preview = std::make_shared<QuickTextureScanProcess>(), better = std::make_shared<QuickTextureScanProcess>();
    // The chain sets the refined mesh for both and full mode for `better` alone; that is the whole
    // difference between the two previews.
    preview->useRefinedMeshIfAvailable = better->useRefinedMeshIfAvailable = better->fullMode = true;
    Shell::get().alert("Texture Mode", "Choose a texture mode.\nPreview mode is fast, but low quality",
                       {{.text = "High Quality" + estimate, .run = run("texture_mesh_hq", estimateText(seconds), full)},
                        {.text = "Preview Mode", .run = run("texture_mesh_preview", "Please Wait", preview)},
                        {.text = "Preview Mode ++", .run = run("texture_mesh_preview_full", "Please Wait", better)}, cancelAction});
}

// --- poses ---

void MeshViewController::optimizePosesTapped(PoseMethod method) {
    withoutTexture([=, this] {
        // Noted before the run, as the texture is gone after a success. In that case the
        // untextured mesh has to be loaded in place of the model on show.
        const bool textured = currentScan_->hasTexturedModel();
        // This goes to runWithHud() directly, because the outcome is a report to read and not a
        // new model.
        runWithHud("Optimizing Poses", [scan = std::make_shared<Scan>(*currentScan_), method](const Job& job) { return optimizePoses(*scan, method, true, {}, job); },
                   [viewer = QPointer<MeshViewController>(this), textured](const Result<PoseReport>& report) {
                       if (!report && report.reason() == "Cancelled") return Shell::get().showBanner("Cancelled. The scan is as it was.");
                       if (!report) return Shell::get().alert("Alert", QString::fromStdString(report.reason()));
                       // The existing mesh was built with the old poses, so the new ones show up
                       // only after refining and texturing again.
                       Shell::get().alert("Poses Optimized", QString::fromStdString(describe(*report)) + "\n\nRefine and texture the scan to see it with its new poses.");
                       if (!viewer || !textured) return;
                       viewer->currentScan_->loadScanInfo();
                       viewer->loadScan(UntexturedRefinedModel);
                   });
    });
}

void MeshViewController::removeOptimizedPosesTapped() {
    // The model is not loaded again here. The handler uses the shell alone and needs nothing of
    // the viewer.
    work("Remove Optimized Poses", [scan = *currentScan_] { return removeOptimizedPoses(scan); }, [](const Result<void>& removed) {
        if (removed) Shell::get().showBanner("The scan has its recorded poses again");
        else Shell::get().alert("Alert", QString::fromStdString(removed.reason()));
    });
}

void MeshViewController::runZOLTapped() {
    // Two copies of the scan are taken: one for the job, and one for the handler, which looks for
    // optimized poses when the run is over.
    runWithHud("Running SFM", [scan = *currentScan_](const Job& job) { return findPhotoPoses(scan, job); }, [scan = *currentScan_](const Result<sfm::Report>& report) {
        if (!report && report.reason() == "Cancelled") return Shell::get().showBanner("Cancelled. The scan is as it was.");
        if (!report) return Shell::get().alert("Alert", QString::fromStdString(report.reason()));
        Shell::get().alert("Poses from Photos", QString::fromStdString(describe(*report)) + "\n\n" +
                           (hasOptimizedPoses(scan) ? "The scan also has optimized poses, which go before these until you remove them."
                                                    : "Refine and texture the scan to see it with its new poses."));
    });
}

void MeshViewController::removeZOLData() {
    // Optimized poses are stored apart from these and have a removal of their own.
    work("Remove Poses from Photos", [scan = *currentScan_] { return removePhotoPoses(scan); }, [](const Result<void>& removed) {
        if (removed) Shell::get().showBanner("The poses from photos are gone");
        else Shell::get().alert("Alert", QString::fromStdString(removed.reason()));
    });
}

// --- going back ---

void MeshViewController::goBack(const QString& action, const QString& question, Result<void> (Scan::*change)()) {
    // `change` is a member function of Scan, called on a copy away from the viewer's scan. The
    // copy is held by a shared pointer because the lambda's own captures are constant and the
    // change is not.
    auto run = [=, this] {
        work(action, [scan = std::make_shared<Scan>(*currentScan_), change] { return ((*scan).*change)(); }, [this](const Result<void>& done) {
            if (!done) return Shell::get().alert("Alert", QString::fromStdString(done.reason()));
            // The files have changed through the copy, so the information is read again before
            // loading; a failure leaves the model on show alone.
            currentScan_->loadScanInfo();
            loadScan();
        });
    };
    Shell::get().alert(action + "?", question, {cancelAction, {.text = action, .run = run, .role = ::Action::Destructive}});
}

// Both ways back differ only in their texts and in the Scan method they pass, while goBack() does
// the asking, running and reloading.
void MeshViewController::revertMesh() {
    goBack("Revert Mesh", "The scan goes back to the mesh as it was captured. Refined and textured models are deleted.", &Scan::revertToOriginalMesh);
}

void MeshViewController::deleteTexturedMesh() {
    goBack("Delete Texture", "The textured model is deleted; the mesh without texture stays.", &Scan::deleteTexturedMesh);
}
