#include "app/share/ExportViewController.h"

#include "app/export/ExportTo.h"
#include "app/shell/Background.h"
#include "app/shell/Events.h"
#include "app/storage/AppSettings.h"
#include "platform/preferences/Preferences.h"

#include <QDesktopServices>
#include <QStandardPaths>
#include <QUrl>

namespace fs = std::filesystem;

static QString text(const std::string& utf8) { return QString::fromStdString(utf8); }

static const char* const folderKey = "exportFolder";

ExportViewController::ExportViewController(std::shared_ptr<Scan> scan)
    : FormScreen("Share"), currentScan_(std::move(scan)), textured_(currentScan_->hasTexturedModel()),
      folder_(QStandardPaths::writableLocation(QStandardPaths::DownloadLocation)) {
    auto last = Preferences::standard().value(folderKey);
    if (last && std::holds_alternative<std::string>(*last)) folder_ = text(std::get<std::string>(*last));

    form()->section("Options");
    form()->toggle("Textured", textured_, [this](bool on) { textured_ = on; })->enabled = textured_;
    form()->toggle("Zip Files", AppSettings::shareZippingEnabled);
    form()->choice("Point Density", {"Low", "Medium", "High"}, int(density_), [this](int density) { density_ = Density(density); });
    form()->text("Save To", folder_, [this](const QString& folder) { folder_ = folder; });

    bool clouds = false;
    form()->section("Model");
    for (const ExportFormat& format : exportFormats()) {
        if (format.type > ExportType::POINTCLOUDS && !std::exchange(clouds, true)) form()->section("Point Cloud");
        form()->link(format.title, [this, &format] { exportSelected(format); })->detail = format.subtitle;
    }
}

void ExportViewController::exportSelected(const ExportFormat& format) {
    logEvent("share_mesh");
    logEvent(("share_mesh_" + analyticsName(format.type)).c_str());
    // Some formats have their texture whatever the switch says.
    const bool always = format.type == ExportType::GLTF || format.type == ExportType::GLB || format.type == ExportType::DAE;
    const ExportOptions options{.textureEnabled = textured_ || always,
                                .zipFilesEnabled = AppSettings::shareZippingEnabled.get() || zipsAlways(*currentScan_, format.type),
                                .density = density_};
    runWithHud("Exporting", [scan = currentScan_, &format, options, folder = fs::path(folder_.toStdString())](const Job& job) {
        return exportTo(*scan, format, options, folder, job);
    }, [folder = folder_](const Result<ExportedFiles>& files) {
        if (!files) {
            if (files.reason() != "Cancelled") Shell::get().alert("Alert", "There was an error: " + text(files.reason()));
            return;
        }
        Preferences::standard().set(folderKey, folder.toStdString());
        QStringList names;
        for (const fs::path& file : *files) names << text(file.filename().string());
        Shell::get().alert("Saved", names.join('\n') + "\n\nin " + folder,
                           {{.text = "Show Folder", .run = [folder] { QDesktopServices::openUrl(QUrl::fromLocalFile(folder)); }},
                            {.text = "OK"}});
    });
}
