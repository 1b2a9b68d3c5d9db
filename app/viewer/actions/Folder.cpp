// The scan's folder.
#include "app/viewer/actions/Action.h"

#include "app/shell/Background.h"
#include "app/shell/CellText.h"
#include "app/shell/Form.h"
#include "app/shell/Text.h"

// Tells what the scan's folder holds and deletes it. Both actions gather their facts through
// viewer.work and show them in a second callback: the info as rows of a form, the deletion as a
// question that also names the projects that would miss the folder. Only the Delete button of that
// question starts the removal, which runs behind a panel without a cancel button.
static void showScanInfo(Viewer& viewer) {
    viewer.work("Scan Info", [scan = viewer.currentScan()] {
        // Given to exists() so that a folder that can't be read gives "No" instead of an
        // exception.
        std::error_code error;
        // The size may be missing, which is shown as 0 MB. Otherwise bytes are turned into decimal
        // megabytes without a fraction: 1,234,567,890 bytes read as "1235 MB".
        auto size = allocatedSizeOfDirectory(scan->url);
        return QList<std::pair<QString, QString>>{
            {"Path", text(scan->url.filename().string())},
            {"Images", QString::number(scan->numFrameImages())},
            {"Depth Images", QString::number(scan->numDepthImages())},
            {"Extendable", std::filesystem::exists(scan->url / "world_map.arkit", error) ? "Yes" : "No"},
            {"Total Size", QString::number(size ? double(*size) * 1e-6 : 0, 'f', 0) + " MB"}};
    }, [](const QList<std::pair<QString, QString>>& rows) {
        auto* screen = new FormScreen("Scan Info");
        for (const auto& [key, value] : rows) screen->form()->label(key, value);
        Shell::get().present(screen);
    });
}

static void deleteTapped(Viewer& viewer) {
    // Holds the scan itself and not the viewer, because it runs only later, when the question has
    // been answered.
    auto remove = [scan = viewer.currentScan()] {
        runWithHud("Deleting", [scan](const Job&) { return scan->remove(); }, [](const Result<void>& removed) {
            if (!removed) Shell::get().alert("Alert", text(removed.reason()));
            Shell::get().pop();
        }, /*cancellable*/ false);
    };
    // The projects are looked up before the question is put, so that their loss can be part of its
    // text.
    viewer.work("Delete", [folder = viewer.currentScan()->url] { return projectsThatMiss({folder}); }, [remove](const QString& alsoLost) {
        Shell::get().alert("Delete Scan", "All scan data will be removed.\n" + alsoLost + "You cannot undo this action.",
                           {{.text = "Cancel", .role = Action::Cancel}, {.text = "Delete", .run = remove, .role = Action::Destructive}});
    });
}

extern const std::vector<ViewerAction> folderActions{
    {.section = "Scan", .displayName = "Scan Info", .thumbName = "info", .toolDetail = "Folder, images and size", .run = showScanInfo},
    {.section = "Scan", .displayName = "Delete", .thumbName = "trash", .toolDetail = "Remove the scan with all its data",
     .run = deleteTapped, .destructive = true},
};
