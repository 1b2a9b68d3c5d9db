/*
 * Builds the two settings screens as forms whose rows read a setting when the screen is made and
 * write it back when the user changes it. Each form's stored signal is passed on as Shell's
 * settingsChanged, so the rest of the program hears of a change without knowing the rows. Server
 * addresses are checked while they are typed, and only sound ones are kept. Rows for mail, reviews
 * and help appear only if their address is set.
 */
#include "app/shell/SettingsViewController.h"

#include "app/shell/DebugConsole.h"
#include "app/shell/Events.h"
#include "app/refine/FloorPlan.h"
#include "app/shell/Shell.h"
#include "app/storage/AppSettings.h"
#include "app/storage/ScanInfo.h"
#include "platform/net/Address.h"

#include <QClipboard>
#include <QDesktopServices>
#include <QGuiApplication>
#include <QUrl>
#include <QUrlQuery>

namespace {
// Whoever gives the program to people sets them; what has no address isn't offered.
UserDefaultsBacked<std::string> supportMailAddress{"supportMailAddress", std::string()}, reviewAddress{"reviewAddress", std::string()},
    helpAddress{"helpAddress", std::string()};

QString addressIn(const UserDefaultsBacked<std::string>& setting) { return QString::fromStdString(setting.get()); }

// The query is cut from the message, so a failed feedback mail shows its address without the
// subject and body.
void open(const QUrl& address) {
    if (!QDesktopServices::openUrl(address)) Shell::get().alert("Alert", "No program opens " + address.toDisplayString(QUrl::RemoveQuery));
}

/// What is wrong with a typed address, or nothing.
QString problemWith(std::string address, const std::vector<std::string>& parts) {
    // An empty address is no problem: storing it is how the user takes a server out again.
    if (address.empty()) return "";
    for (const std::string& part : parts) {
        const size_t at = address.find(part);
        if (at == std::string::npos) return "Not kept: it must hold {z}, {x} and {y}";
        address.replace(at, part.size(), "1");
    }
    return net::isSafeAddress(address) ? "" : "Not kept: it must begin with https";
}

/// A row for the address of a server, which must hold `parts`. It is kept as long as it is sound.
void addAddress(Form& form, const QString& title, const QString& example, UserDefaultsBacked<std::string>& setting, const std::vector<std::string>& parts = {}) {
    // The row starts without a store function because that needs the problem row, which must be
    // created second to stand below it.
    FormRow* row = form.text(title, QString::fromStdString(setting.get()), {});
    FormRow* problem = form.label("", "");
    row->detail = example;
    problem->tint = "#D93A3A";
    problem->shown = false;
    // `setting` is captured by reference and must outlive the form. While the typed text has a
    // problem, the setting keeps its last sound value and the red row says why.
    row->store = [=, &setting](const QVariant& typed) {
        const std::string address = typed.toString().trimmed().toStdString();
        problem->title = problemWith(address, parts);
        problem->setShown(!problem->title.isEmpty());
        if (problem->title.isEmpty()) setting.set(address);
    };
}

void composeFeedbackMail() {
    QUrl mail("mailto:" + addressIn(supportMailAddress));
    // The subject is encoded before it joins the query, so that a character such as & in it
    // couldn't begin a new field; its space becomes %20.
    mail.setQuery("subject=" + QString::fromLatin1(QUrl::toPercentEncoding("Orvalis Feedback")) + "&body=");
    open(mail);
}

void openWriteReviewPage() { open(QUrl(addressIn(reviewAddress))); }
}

SettingsViewController::SettingsViewController() : FormScreen("Settings") {
    connect(form(), &Form::stored, &Shell::get(), &Shell::settingsChanged);
    form()->section("Settings");
    form()->toggle("Hide UI for Recording", AppSettings::presentationMode);
    form()->toggle("Auto Texture Small Models", AppSettings::autoFastTextureModels);
    form()->toggle("Auto Orient Small Models", AppSettings::autoCalcOBBForSmallModels);
    form()->toggle("Plane Detection", AppSettings::planeDetection);
    // Segment 0 is metric and 1 is standard, the reverse of the setting read as a number, so both
    // directions convert.
    form()->choice("Units:", {"Metric", "Standard"}, AppSettings::isMetric.get() ? 0 : 1, [](int units) {
        AppSettings::isMetric.set(units == 0);
        logEvent(units == 0 ? "units_set_metric" : "units_set_standard");
    });
    form()->toggle("GPS Tag Scans", AppSettings::tagGpsDuringScan);

    // Looked up once, while the form is built: an address that is set later shows its rows when
    // the screen is next made. The section is opened only if at least one row will stand in it.
    const bool reviews = !reviewAddress.get().empty(), mail = !supportMailAddress.get().empty();
    if (reviews || mail || hasHelpPage()) form()->section();
    if (reviews) {
        form()->button("Rate the App", [] { logEvent("rate_app_tapped"); openWriteReviewPage(); });
        form()->button("Write a Review", [] { logEvent("write_review_tapped"); openWriteReviewPage(); });
    }
    if (mail) form()->button("Send Us Feedback", [this] { showFeedback(); });
    if (hasHelpPage()) form()->button("View Help / Tutorials", [] { logEvent("show_help"); openHelpPage(); });

    form()->section("App Information");
    ScanInfo program;  // a new record names the program that makes it
    form()->label("Version/Build:", QString::fromStdString(program.appVersionString + " (" + program.appBuildString + ")"));

    form()->section("Advanced");
    // layer() is null while the constructor runs, so it is asked for when the row is tapped, by
    // which time a stack shows the screen.
    form()->link("Edit Settings", [this] { layer()->push(new SettingsAdvancedViewController); });
}

// Needs a help address; ask hasHelpPage first, as the constructor does before it adds the button.
void SettingsViewController::openHelpPage() { open(QUrl(addressIn(helpAddress))); }
bool SettingsViewController::hasHelpPage() { return !helpAddress.get().empty(); }

// Copying the address is the way out for someone without a mail program, where launching one ends
// in the alert of open.
void SettingsViewController::showFeedback() {
    logEvent("feedback_tapped");
    Shell::get().alert("Send Feedback", "Please send us any bugs, feature ideas, or commercial inquiries to:\n" +
                       addressIn(supportMailAddress),
                       {{.text = "Launch Mail", .run = composeFeedbackMail},
                        {.text = "Copy Address to Clipboard",
                         .run = [] { QGuiApplication::clipboard()->setText(addressIn(supportMailAddress)); }},
                        {.text = "Cancel", .role = Action::Cancel}});
}

SettingsAdvancedViewController::SettingsAdvancedViewController(const QString& row) : FormScreen("Advanced") {
    startsAt = row;
    connect(form(), &Form::stored, &Shell::get(), &Shell::settingsChanged);
    form()->section("Measurement Display", "Decimals show only with the larger units, meters and feet");
    // The stepper keeps the number of decimals from 0 to 2.
    form()->stepper("Units Decimal Display", int(AppSettings::measurementDisplayDecimal.get()), 0, 2,
                    [](int decimals) { AppSettings::measurementDisplayDecimal.set(decimals); });

    form()->section("Advanced UI");
    form()->toggle("Show Barcode Button", AppSettings::showBarCodeScannerButton);
    form()->toggle("Measurements on Scan List", AppSettings::showMeasurementsInScansListView);
    form()->toggle("Code on Scan List", AppSettings::showScanCodeInScansListView);
    form()->toggle("Measurements on Scan Detail", AppSettings::showMeasurementsInScanDetailView);
    form()->toggle("Notes Button on Scans", AppSettings::showScanNotesButton);

    form()->section("Share Features");
    form()->toggle("Always Zip OBJ on Export", AppSettings::alwaysZipObjFiles);

    form()->section("Scan Refine / Processing");
    // Empty as long as there is no choice of the user's, which selects Auto. Otherwise segments
    // are the value plus one: a stored 2 selects the fourth segment, and tapping "0" arrives as
    // segment 1 and stores 0. Auto therefore has to forget the value, since 0 is a choice of its
    // own.
    const auto confidence = AppSettings::minConfidenceForTSDFRecon.chosen();
    form()->choice("Min Confidence", {"Auto", "0", "1", "2"}, confidence ? int(*confidence) + 1 : 0, [](int segment) {
        if (segment > 0) AppSettings::minConfidenceForTSDFRecon.set(segment - 1);
        else AppSettings::minConfidenceForTSDFRecon.forget();
    });
    form()->toggle("Autoprocess Low Res Scans", AppSettings::alwaysAutoProcessLowresScan);

    form()->section("Maps and Floor Plans", "Their servers learn where you scan. Addresses begin with https, or with http on this machine.");
    // Tiles are fetched by zoom level, column and row, so this address must hold all three places;
    // the floor plan service below has none to fill.
    addAddress(*form(), "Map Pictures", "https://…/{z}/{x}/{y}.png", AppSettings::mapTileAddress, {"{z}", "{x}", "{y}"});
    form()->text("Map Credit", QString::fromStdString(AppSettings::mapTileCredit.get()), [](const QString& text) { AppSettings::mapTileCredit.set(text.toStdString()); });
    addAddress(*form(), "Floor Plan Service", "https://…", floorPlanAddress);

    form()->section("Console Logging Capture");
    // Begins empty and only compares what is typed; its function stores nothing.
    FormRow* passcode = form()->text("Console Passcode", "", [this](const QString& text) { checkConsolePasscode(text); });
    passcode->digits = true;
    form()->button("Reset Surveys Seen", [this] { resetSurveysSeen(); });
}

// Runs on every change, so that the question comes the moment the code is complete.
void SettingsAdvancedViewController::checkConsolePasscode(const QString& text) {
    // An incomplete or wrong code passes without a message, as this is called while the user is
    // still typing.
    if (text.toStdString() != AppSettings::consoleAccessCode.get()) return;
    // show(true) changes nothing yet: it returns the function that the alert's button runs when
    // tapped. Cancel has none and leaves the console as it is.
    auto show = [](bool visible) { return [visible] { DebugConsole::get().setVisible(visible); }; };
    Shell::get().alert("Enable Debug Console", "Show the debugging console?",
                       {{.text = "Show Console", .run = show(true)},
                        {.text = "Hide Console", .run = show(false)},
                        {.text = "Cancel", .role = Action::Cancel}});
}

// Takes effect at once, without a question first; the alert only confirms it.
void SettingsAdvancedViewController::resetSurveysSeen() {
    AppSettings::surveyVersionCompletedOrDeclined.set(0);
    Shell::get().alert("Alert", "Surveys will be shown again", {{.text = "OK"}});
}
