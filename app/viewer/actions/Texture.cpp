// Colours the model from the photos.
#include "app/viewer/actions/Runs.h"

#include "app/refine/ScanProcess.h"
#include "app/shell/Events.h"
#include "app/storage/AppSettings.h"

#include <cmath>

// Grows a little faster than the face count and never goes below 10 seconds: 20,000 faces give 1 +
// 1 = 2 and so 10, 200,000 give about 15.8, a million about 98. Without info it assumes a minute.
static double estimatedTextureDuration(const Scan& scan) {   // seconds
    const auto& info = scan.scanInfo;
    return info ? std::max(1 + std::pow(double(info->numFaces) * 0.00005, 1.17), 10.) : 60;
}

static void chooseTextureMode(Viewer& viewer) {
    const Scan& scan = *viewer.currentScan();
    if (!viewer.hasFrames()) {
        logEvent("no_frames_in_scan");
        return Shell::get().alert("Alert", "Sorry this scan cannot be textured. It has no photographs to take the colors from.");
    }
    const double seconds = estimatedTextureDuration(scan);
    // Above 60 seconds the time is rounded up to whole minutes, so 98 seconds read as 2 minutes;
    // exactly 60 still reads as seconds.
    const QString estimate = seconds > 60 ? QString(" (%1 minutes)").arg(std::ceil(seconds / 60))
        : QString(" (%1 seconds)").arg(std::lround(seconds));
    // Makes the handler for one button. The event is logged on the tap, before `runProcess` may
    // ask about lost edits.
    auto run = [&viewer](const char* event, const QString& detail, std::shared_ptr<const ScanProcess> process) {
        return [=, &viewer] {
            logEvent(event);
            runProcess(viewer, {"Texturing…", detail, Viewer::TexturedModel, process});
        };
    };
    auto full = std::make_shared<TextureScanProcess>();
    full->useRefinedMeshIfAvailable = true;
    // With the setting on, an existing textured model is itself the input; otherwise `mesh` keeps
    // its default.
    if (AppSettings::allowTexturingEditedModels.get() && scan.hasTexturedModel()) full->mesh = scan.url / "textured_output.obj";
    auto preview = std::make_shared<QuickTextureScanProcess>(), better = std::make_shared<QuickTextureScanProcess>();
    // The one `true` runs through the chain from right to left. `preview` gets no `fullMode`, the
    // only setting here in which the two differ.
    preview->useRefinedMeshIfAvailable = better->useRefinedMeshIfAvailable = better->fullMode = true;
    Shell::get().alert("Texture Mode", "Choose a texture mode.\nPreview mode is fast, but low quality",
                       {{.text = "High Quality" + estimate, .run = run("texture_mesh_hq", estimateText(seconds), full)},
                        {.text = "Preview Mode", .run = run("texture_mesh_preview", "Please Wait", preview)},
                        {.text = "Better Preview", .run = run("texture_mesh_preview_full", "Please Wait", better)}, cancelAction});
}

static void textureTapped(Viewer& viewer) {
    const Scan& scan = *viewer.currentScan();
    const auto& info = scan.scanInfo;
    // Missing info counts as not large. "Simplify" takes the place of texturing: it starts a run
    // that aims at half the mesh, and the choice of mode isn't reached.
    const Question large{info && info->numVertices > AppSettings::maxOutputFaces(), "Large Scan",
                         "Scan may be too large to texture.\nWould you like to 'simplify' the scan first?\n\n"
                         "(You can simplify from \"More\"; run more than once to decrease size)", "Texture Anyway", "Cancel",
                         Action{.text = "Simplify", .run = [&viewer] { simplifyMesh(viewer, SimplifyMethod::Automatic, 0.5f); }}};
    confirm({large}, [&viewer] { chooseTextureMode(viewer); });
}

extern const std::vector<ViewerAction> textureActions{
    {.section = "Process", .displayName = "Texture", .thumbName = "paint-brush", .toolDetail = "Colors from the photos",
     .run = textureTapped, .offered = hasMesh},
};
