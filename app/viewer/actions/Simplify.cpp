// Runs that change the mesh without texture: smoothing and simplifying.
#include "app/viewer/actions/Runs.h"

#include "app/storage/AppSettings.h"
#include "app/storage/MeshEdit.h"
#include "core/geometry/SimpleObjMesh.h"
#include "core/meshing/MeshFiles.h"

using MeshWork = std::function<SaveAnchorReturnInfo(const std::string& input, const std::string& output, const Job& job)>;

// Common path of smoothing and simplifying: without an untextured mesh it stops at an alert,
// otherwise it asks about the texture and hands `work` to `editMesh`, which gets the copy that
// `runOnScan` makes.
static void runMeshEdit(Viewer& viewer, const QString& title, MeshWork work) {
    if (!viewer.currentScan()->untexturedMeshURL()) return Shell::get().alert("Alert", "Only use with untextured or refined mesh");
    confirm({textureGoes(viewer, ModelChange::ChangeMesh)}, [=, &viewer] {
        runOnScan(viewer, title, "Please Wait", Viewer::UntexturedRefinedModel,
            [work](Scan& scan, const Job& job) { return editMesh(scan, work, true, job); });
    });
}

static void smoothMeshTapped(Viewer& viewer) {
    runMeshEdit(viewer, "Smoothing",
        [](const std::string& input, const std::string& output, const Job& job) { return SmoothMeshFile(input, output, 1, job); });
}

void simplifyMesh(Viewer& viewer, SimplifyMethod method, float fraction) {
    // The call inside has five arguments and so picks the overload that works on files, not this
    // function again.
    runMeshEdit(viewer, "Simplifying", [=](const std::string& input, const std::string& output, const Job& job) {
        return simplifyMesh(method, input, output, fraction, job);
    });
}

static void showSimplifyOptions(Viewer& viewer, SimplifyMethod method) {
    // `fraction` is the share that stays, so a 90% reduction passes 0.1 and a 25% reduction 0.75.
    auto choice = [&](const char* title, float fraction) {
        // The action runs after this function has returned, hence the copies of `method` and
        // `fraction`; only the viewer is held by reference and has to outlive the alert.
        return Action{.text = title, .run = [=, &viewer] {
            const auto& info = viewer.currentScan()->scanInfo;
            // Looked up when the choice is tapped. A scan without info counts as not large, so the
            // question is skipped.
            const bool large = info && info->numVertices > AppSettings::maxProcessableMeshSize();
            // The size question comes first; `runMeshEdit` may then ask about the texture, so up
            // to two alerts precede the run.
            confirm({{large, "Large Scan", "Scan may be too large to simplify.\nContinue anyway?", "Yes"}},
                [=, &viewer] { simplifyMesh(viewer, method, fraction); });
        }};
    };
    Shell::get().alert("Simplify Mesh", "Choose how much smaller the mesh gets",
                       {choice("High: 90% reduction", 0.1f), choice("Medium: 75% reduction", 0.25f),
                        choice("Medium: 50% reduction", 0.5f), choice("Low: 25% reduction", 0.75f), cancelAction});
}

static void chooseSimplifyMethod(Viewer& viewer) {
    QList<Action> methods;
    // The first entry spells out `std::pair` so that the list has a type; the others are converted
    // to it.
    for (auto [title, method] : {std::pair{"Fast", SimplifyMethod::Fast}, {"Fast, then Careful", SimplifyMethod::Combo},
                                 {"Careful", SimplifyMethod::Quality},
                                 {"Even Triangles", SimplifyMethod::Shape}, {"Flat Surfaces First", SimplifyMethod::Quadric},
                                 {"Part by Part (same as Fast)", SimplifyMethod::Chunks}})
        methods << Action{.text = title, .run = [&viewer, method = method] { showSimplifyOptions(viewer, method); }};
    Shell::get().alert("Simplify Mesh", "Choose a method", methods << cancelAction);
}

extern const std::vector<ViewerAction> simplifyActions{
    {.section = "Process", .displayName = "Smooth", .thumbName = "waves", .toolDetail = "Less noise",
     .run = smoothMeshTapped, .offered = hasMesh},
    {.section = "Process", .displayName = "Simplify", .thumbName = "triangle", .toolDetail = "Fewer faces",
     .run = [](Viewer& viewer) { showSimplifyOptions(viewer, SimplifyMethod::Automatic); }, .offered = hasMesh},
    {.section = "Process", .displayName = "Simplify With…", .thumbName = "list", .toolDetail = "Choose the method yourself",
     .run = chooseSimplifyMethod, .offered = hasMesh},
};
