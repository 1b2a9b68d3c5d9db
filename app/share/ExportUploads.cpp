// The rows of the Share screen that upload.
#include "app/share/ExportViewController.h"
#include "app/share/LoginViewController.h"
#include "app/share/P3dinService.h"
#include "app/share/SketchfabService.h"
#include "app/share/Uploads.h"
#include "app/shell/Background.h"
#include "app/shell/Text.h"

// Runs when the screen appears and again after a logout. std::exchange stores the new state and
// returns the old: going from false to true emits changed(), so the view reads cells() again and
// finds the options button, while true to true emits nothing.
void ExportViewController::readLogins() {
    inBackground(this, [] { return !SketchfabService::token().empty(); }, [this](bool has) {
        if (std::exchange(sketchfabLogin_, has) != has) Q_EMIT changed();
    });
}

void ExportViewController::sketchfabTapped() {
    work("sketchfab", SketchfabService::login.hasAccess, [this](const Result<bool>& access) {
        // The answer comes later; if the user has moved on, a question or a login page would turn
        // up in the wrong place.
        if (Shell::get().top() != this) return;
        if (*access) return confirmSketchfabUpload();
        // Popping comes first, so that the question is asked over this screen and not over the
        // finished login.
        Shell::get().push(new SFLoginViewController([this] {
            Shell::get().pop();
            confirmSketchfabUpload();
        }));
    });
}

void ExportViewController::confirmSketchfabUpload() {
    // Makes one action for each choice: upload(true) gives the closure that publishes. It holds
    // the scan by shared_ptr, so an upload that outlasts this screen still has it.
    auto upload = [scan = currentScan_](bool isPublished) {
        return [=] {
            auto work = [=](const Job& job, const Uploads::Text&) { return SketchfabService::uploadScan(*scan, isPublished, job); };
            Uploads::run("Sketchfab", work,
                         "The model's address has been copied.\nVisit Sketchfab to edit model properties.");
        };
    };
    Shell::get().alert("Upload Model", "Publish your model to " + text(AppSettings::sketchfabAddress.get()) + ". It can take a couple of minutes to upload.",
                       {{.text = "Publish as Public", .run = upload(true)}, {.text = "Publish as Draft", .run = upload(false)},
                        {.text = "Cancel", .role = Action::Cancel}});
}

// The row isn't looked at, because hasOptions() gives the button to the Sketchfab row alone. After
// the logout, readLogins() takes the button away again.
void ExportViewController::showOptions(int) {
    Shell::get().alert("Sketchfab Options", "", {{.text = "Log Out", .run = [this] {
        inBackground(this, [] { SketchfabService::logout(); return true; }, [this](bool) { readLogins(); });
    }}, {.text = "Cancel", .role = Action::Cancel}});
}

void ExportViewController::p3dinTapped() {
    auto upload = [scan = currentScan_] {
        auto work = [=](const Job& job, const Uploads::Text&) { return P3dinService::uploadModel(*scan, job); };
        Uploads::run(text(AppSettings::p3dinDisplayName.get()), work,
                     "The model's address has been copied.\nVisit " + text(AppSettings::p3dinDisplayName.get()) + " to edit model properties.");
    };
    QPointer<Hud> panel = Shell::get().showHud("Uploading Model…");
    panel->show("Logging in…", -1);
    // Bound to the shell and not to this screen, so a user who is logged in gets the upload even
    // after leaving. Only the login page needs the screen, hence the QPointer, which is null once
    // the screen is gone.
    inBackground(&Shell::get(), P3dinService::login.hasAccess, [=, screen = QPointer(this)](const Result<bool>& access) {
        // Something else may have put up its own panel meanwhile; that one must stay.
        if (panel && Shell::get().hud() == panel) Shell::get().hideHud();
        if (!access) return Shell::get().alert("Alert", "There was an error: " + text(access.reason()));
        if (*access) return upload();
        if (screen) Shell::get().push(new P3dinLoginViewController([=] {
            Shell::get().pop();
            upload();
        }));
    });
}

void ExportViewController::showServerUploadOptions() {
    using Options = OrvalisServerService::Options;
    auto upload = [scan = currentScan_](Options options) {
        return [=] {
            Uploads::run("the server", [=](const Job& job, const Uploads::Text& told) -> Result<std::string> {
                auto own = Scan::init(scan->url);  // the upload changes the record while screens use theirs
                return own ? OrvalisServerService::uploadScan(*own, options, job, told) : Failure{"The scan is gone"};
            }, "The model's address has been copied:\n%1");
        };
    };
    const Action cancel{.text = "Cancel", .role = Action::Cancel};
    // An empty identifier means that there is no page to update, so two choices are enough.
    // Default options leave out the photographs but not the thumbnail, which uploadScan() sends
    // whenever the scan has frames.
    if (OrvalisServerService::identifier(*currentScan_).empty())
        return Shell::get().alert("Upload Options", "The scan will be uploaded to the server. Images take a long time.",
                                  {{.text = "Scan & Images", .run = upload({.withImages = true})}, {.text = "Scan Without Images", .run = upload({})}, cancel});
    Shell::get().alert("Upload Options", "The scan is on the server already.",
                       {{.text = "Re-upload Only Scan", .run = upload({})}, {.text = "Re-upload Scan & Images", .run = upload({.withImages = true})},
                        {.text = "Upload Scan as Copy", .run = upload({.asCopy = true})},
                        {.text = "Upload Images to Existing Scan", .run = upload({.withImages = true, .imagesOnly = true})},
                        {.text = "Get Share URL", .run = [scan = currentScan_] {
                            // Nothing is uploaded for this: the address is put together from the
                            // server setting and the identifier.
                            auto address = OrvalisServerService::shareAddress(*scan);
                            if (address) Uploads::showUploaded(*address, "The model's address has been copied:\n%1");
                            else Shell::get().alert("Alert", "There was an error: " + text(address.reason()));
                        }}, cancel});
}
