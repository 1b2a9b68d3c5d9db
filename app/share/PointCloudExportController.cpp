#include "app/share/PointCloudExportController.h"

#include "app/share/ShareFiles.h"
#include "app/shell/Shell.h"

namespace {
/// The order of the export table, with a colour for each family.
std::vector<ExportCellInfo> cloudRows() {
    std::vector<ExportCellInfo> rows;
    for (const ExportFormat& format : exportFormats()) {
        if (!format.cloud) continue;
        const std::string ending = format.extension;
        const char* color = ending == "xyz" ? "#34C759" : ending == "ply" ? "#2F7BF6" : ending == "pts" ? "#FF9500"
                          : ending == "las" ? "#30B0C7" : ending == "e57" ? "#AF52DE" : "#FF3B30";
        rows.push_back({format.title, "dots-nine", color, format.subtitle, format.type});
    }
    return rows;
}
}

PointCloudExportController::PointCloudExportController(std::shared_ptr<Scan> scan) : ExportListScreen("Point Cloud Export", std::move(scan), cloudRows()) {
    form()->choice("Density", {"Low", "Medium", "High"}, int(density_), [this](int density) { density_ = Density(density); });
    form()->toggle("Zip Files", zipFiles_, [this](bool on) { zipFiles_ = on; });
}

void PointCloudExportController::exportSelected(const ExportCellInfo& row) {
    if (row.type == ExportType::POINTCLOUD_LAS_GEO && !currentScan_->location())
        return Shell::get().alert("GPS Required", "This feature requires GPS information.\nEnable GPS tagging from the settings view");
    const ExportOptions options{.zipFilesEnabled = zipFiles_, .density = density_};
    confirmAndExport(row.type, options, false);
    logExport(row.type, options);
}

void PointCloudExportController::confirmAndExport(ExportType type, const ExportOptions& options, bool confirmed) {
    const bool edited = currentScan_->scanInfo && currentScan_->scanInfo->editStatusTexturedModel == ScanInfo::EditStatus::Edited;
    if (edited && type == ExportType::POINTCLOUD_LAS_GEO && !confirmed)
        return Shell::get().alert("Edited Model", "This model has been edited.\nIt may appear incorrectly on a map if it has been rotated or scaled.",
                                  {{.text = "OK", .run = [=, this] { confirmAndExport(type, options, true); }}});
    exportAndShare(currentScan_, type, options, "There was an error exporting");
}
