// What belongs to no scan.
#include "app/viewer/actions/Action.h"

#include "app/shell/Events.h"
#include "app/shell/SettingsViewController.h"
#include "app/shell/TipsScreen.h"

static void showSettings(Viewer&) {
    logEvent("settings_tapped");
    Shell::get().present(new SettingsViewController);
}

static void helpButtonTapped(Viewer&) {
    Shell::get().present(new TipsScreen("Viewing Tips", {
        {"Rotate Model", "Drag with one finger or the left mouse button", "arrows-clockwise"},
        {"Pan Model", "Drag with two fingers or the right mouse button", "hand-palm"},
        {"Zoom", "Pinch with two fingers or turn the mouse wheel", "magnifying-glass-plus"},
        {"Set Focal Point", "Double-tap the scan to center on that point.\nThe Home key brings back the first view.", "crosshair"}}));
}

extern const std::vector<ViewerAction> appActions{
    {.section = "App", .displayName = "Settings", .thumbName = "gear", .toolDetail = "Units, capture and display", .run = showSettings},
    {.section = "App", .displayName = "Viewing Tips", .thumbName = "question", .toolDetail = "How to move around the model",
     .run = helpButtonTapped},
};
