/*
 * Gives the export screens their shared parts: rows turned into data for the view, taps handed to
 * the subclass's exportSelected(), a starting folder for the folder chooser, and the log entries
 * for an export.
 */
#include "app/share/ExportListScreen.h"

#include "app/share/ShareFiles.h"
#include "app/shell/Events.h"
#include "app/shell/Shell.h"
#include "platform/preferences/Folders.h"

QVariantList ExportListScreen::cells() const {
    QVariantList list;
    for (const ExportCellInfo& row : rows_)
        list << QVariantMap{{"title", row.title}, {"icon", row.icon}, {"color", row.color}, {"subtitle", row.subtitle}, {"options", hasOptions(row.type)}};
    return list;
}

void ExportListScreen::select(int row) {
    if (Shell::get().top() == this) exportSelected(rows_[size_t(row)]);   // else it is the second tap on what has opened
}

// Climbs from the saved folder to the nearest one that exists, or stops at the root: with
// /home/a/out/new saved and only /home/a there, it returns /home/a.
QUrl ExportListScreen::folder() const {
    std::filesystem::path folder = userPath(exportFolder().toStdString());
    std::error_code error;
    while (!std::filesystem::is_directory(folder, error) && folder.has_relative_path()) folder = folder.parent_path();
    return QUrl::fromLocalFile(QString::fromStdString(folder.string()));
}

void ExportListScreen::logExport(ExportType type, const ExportOptions& options) {
    const std::string name = analyticsName(type);
    auto said = [](bool on) { return on ? "true" : "false"; };
    logEvent(("share_mesh type=" + name + " textured=" + said(options.textureEnabled) + " zip_file=" + said(options.zipFilesEnabled)).c_str());
    logEvent(("share_mesh_" + name).c_str());
}
