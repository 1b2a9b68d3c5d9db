/*
 * Fills the Share screen with its rows and sends a tapped row to the right exporter. The form's
 * switches become ExportOptions; exportSelected() passes uploads and point clouds to their own
 * flows and the other formats to exportAndShare(), then logs the tap.
 */
#include "app/share/ExportViewController.h"

#include "app/share/PointCloudExportController.h"
#include "app/share/ShareFiles.h"
#include "app/shell/Shell.h"
#include "app/storage/AppSettings.h"

using enum ExportType;

namespace {
std::vector<ExportCellInfo> shareRows() {
    const QString p3din = QString::fromStdString(AppSettings::p3dinDisplayName.get());
    const char *green = "#34C759", *orange = "#FF9500", *teal = "#30B0C7", *gray = "#8E8E93", *red = "#FF3B30";
    // Takes title and subtitle from the format's own entry; rows that need other words are written
    // out below.
    const auto row = [](ExportType type, const char* icon, const char* color) {
        const ExportFormat& format = exportFormat(type);
        return ExportCellInfo{format.title, icon, color, format.subtitle, type};
    };
    return {
        {"iMessage / USDZ", "cube-focus", green, exportFormat(USDZ).subtitle, USDZ},
        row(OBJ, "cube", orange),
        row(GLTF, "cube", teal),
        {"GLB", "cube", teal, "", GLB},
        row(STL, "cube", gray),
        {"Point Cloud", "dots-nine", red, "PCD PLY PTS XYZ LAS E57", POINTCLOUDS},
        row(FOLDER, "folder", gray),
        {"Sketchfab", "cloud-arrow-up", "white", "Upload to Sketchfab", SKETCHFAB},
        row(DAE, "cube", gray),
        row(FBX, "cube", "#D63AC9"),
        {p3din, "globe-hemisphere-west", "white", "Upload to " + p3din, P3DIN},
    };
}
}

// The base class has taken `scan` by the time textured_ is set, so the model is asked through
// currentScan_.
ExportViewController::ExportViewController(std::shared_ptr<Scan> scan)
    : ExportListScreen("Share", std::move(scan), shareRows()), textured_(currentScan_->hasTexturedModel()) {
    form()->toggle("Textured", textured_, [this](bool on) { textured_ = on; });
    form()->toggle("Zip Files", AppSettings::shareZippingEnabled);
    // choosesFolder() and saveTo() find this row by its label, so the label must match theirs.
    form()->text("Save To", exportFolder(), setExportFolder);
}

void ExportViewController::exportSelected(const ExportCellInfo& row) {
    const ExportOptions options{.textureEnabled = textured_, .zipFilesEnabled = AppSettings::shareZippingEnabled.get()};
    if (row.type == SKETCHFAB) sketchfabTapped();
    else if (row.type == P3DIN) p3dinTapped();
    else if (row.type == POINTCLOUDS) Shell::get().push(new PointCloudExportController(currentScan_));
    else {
        // A copy, so that the log keeps the user's switches: GLB with Textured off is exported
        // with its texture but logged as textured=false.
        ExportOptions used = options;
        used.textureEnabled |= row.type == GLTF || row.type == GLB || row.type == DAE;  // whatever the switch says
        used.zipFilesEnabled |= zipsAlways(*currentScan_, row.type);
        exportAndShare(currentScan_, row.type, used, "There was an error");
    }
    logExport(row.type, options);
}
