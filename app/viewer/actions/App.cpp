// What belongs to no scan.
#include "app/viewer/actions/Action.h"

#include "app/shell/Events.h"
#include "app/shell/Form.h"
#include "app/shell/SettingsViewController.h"

static void showSettings(Viewer&) {
    logEvent("settings_tapped");
    Shell::get().present(new SettingsViewController);
}

static void helpButtonTapped(Viewer&) {
    struct Tip { const char *title, *detail; };
    auto* screen = new FormScreen("Viewing Your Scan");
    for (Tip tip : {Tip{"Rotate Model", "Drag with one finger to rotate model"},
                    Tip{"Pan Model", "Drag with two fingers to pan model view"},
                    Tip{"Zoom", "Pinch with two fingers to zoom in or out"},
                    Tip{"Set Focal Point", "Double tap the scan to center on that point"}}) {
        screen->form()->section(tip.title);
        screen->form()->label(tip.detail, "");
    }
    Shell::get().present(screen);
}

extern const std::vector<ViewerAction> appActions{
    {.section = "App", .displayName = "Settings", .thumbName = "gear", .toolDetail = "Units, capture and display", .run = showSettings},
    {.section = "App", .displayName = "Viewing Tips", .thumbName = "question", .toolDetail = "How to move around the model",
     .run = helpButtonTapped},
};
