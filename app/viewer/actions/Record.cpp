// What the user writes into the scan's record.
#include "app/viewer/actions/Action.h"

#include "app/ar/VirtualObjectsViewController.h"
#include "app/shell/Events.h"
#include "app/shell/Text.h"
#include "app/storage/AppSettings.h"
#include "app/storage/ScanCode.h"
#include "app/viewer/BarcodeScreen.h"
#include "app/viewer/ScanRecord.h"

// Lets the user give the scan a title, a code and notes. Renaming and notes are left to functions
// that get the scan, while the code is read by a full-screen camera page that hands each text to a
// callback given to it here. The viewer is told of a new title or code by its changed signal.
static void navigationTitleTapped(Viewer& viewer) {
    logEvent("edit_scan_title");
    renameScan(viewer.currentScan(), &viewer, [&viewer] { Q_EMIT viewer.changed(); });
}

/// Looks for a barcode with the camera, whose text becomes the scan's code.
static void barcodeTapped(Viewer& viewer) {
    // Owns the scan but only watches the viewer, so a code is stored even if the viewer has gone;
    // just the signal is left out then.
    auto store = [viewer = QPointer(&viewer), scan = viewer.currentScan()](const std::string& code) -> Result<QString> {
        const auto before = storeCode(*scan, code);
        // A failure goes back to the page, and the viewer hears of no change.
        if (!before) return before.failure();
        if (viewer) Q_EMIT viewer->changed();
        // The outer star opens the result, the inner one the earlier code, if there was one. With
        // "A12" stored before, the page gets: In place of "A12". For a first code it gets an empty
        // text.
        return *before ? "In place of \"" + text(**before) + "\"" : QString();
    };
    Shell::get().present(new BarcodeScreen(VirtualObjectsViewController::usualSensor(), store), Layer::FullScreen);
}

// The two buttons ask their settings through a function and not by a stored value, so each time
// they are asked they give the current choice.
extern const std::vector<ViewerAction> recordActions{
    {.section = "Scan", .displayName = "Rename", .thumbName = "pencil-simple", .toolDetail = "Give the scan another title",
     .run = navigationTitleTapped},
    {.section = "Scan", .displayName = "Barcode", .thumbName = "barcode", .toolDetail = "Read this scan's code with the camera",
     .run = barcodeTapped, .place = ViewerAction::Top, .hasButton = [] { return AppSettings::showBarCodeScannerButton.get(); }},
    {.section = "Scan", .displayName = "Notes", .thumbName = "note-pencil", .toolDetail = "Notes and code of this scan",
     .run = [](Viewer& viewer) { openScanNotes(viewer.currentScan()); }, .place = ViewerAction::Top,
     .hasButton = [] { return AppSettings::showScanNotesButton.get(); }},
};
