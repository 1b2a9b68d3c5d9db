#include "app/shell/SettingsViewController.h"

#include "app/shell/DebugConsole.h"
#include "app/shell/Events.h"
#include "app/shell/Shell.h"
#include "app/storage/AppSettings.h"
#include "app/storage/ScanInfo.h"

#include <QClipboard>
#include <QDesktopServices>
#include <QGuiApplication>
#include <QUrl>
#include <QUrlQuery>

namespace {
const QString supportMailAddress = "support@orvalis.example";
const QString feedbackMailSubject = "orvalis.example Feedback";
const QUrl writeReviewPageURL("https://orvalis.example/app?action=write-review");
UserDefaultsBacked<std::string> helpAddress{"helpAddress", std::string("https://orvalis.example/help")};

void composeFeedbackMail() {
    QUrl mail("mailto:" + supportMailAddress);
    mail.setQuery("subject=" + QString::fromLatin1(QUrl::toPercentEncoding(feedbackMailSubject)) + "&body=");
    QDesktopServices::openUrl(mail);
}

void openWriteReviewPage() { QDesktopServices::openUrl(writeReviewPageURL); }
}

SettingsViewController::SettingsViewController() : FormScreen("Settings") {
    connect(form(), &Form::stored, &Shell::get(), &Shell::settingsChanged);
    form()->section("Settings");
    form()->toggle("Hide UI for Recording", AppSettings::presentationMode);
    form()->toggle("Auto Texture Small Models", AppSettings::autoFastTextureModels);
    form()->toggle("Auto Orient Small Models", AppSettings::autoCalcOBBForSmallModels);
    form()->toggle("Plane Detection", AppSettings::planeDetection);
    form()->choice("Units:", {"Metric", "Standard"}, AppSettings::isMetric.get() ? 0 : 1, [](int units) {
        AppSettings::isMetric.set(units == 0);
        logEvent(units == 0 ? "units_set_metric" : "units_set_standard");
    });
    form()->toggle("GPS Tag Scans", AppSettings::tagGpsDuringScan);

    form()->section();
    form()->button("Rate the App", [] { logEvent("rate_app_tapped"); openWriteReviewPage(); });
    form()->button("Write a Review", [] { logEvent("write_review_tapped"); openWriteReviewPage(); });
    form()->button("Send Us Feedback", [this] { showFeedback(); });
    form()->button("View Help / Tutorials", [] { logEvent("show_help"); openHelpPage(); });

    form()->section("App Information");
    ScanInfo program;  // a new record names the program that makes it
    form()->label("Version/Build:", QString::fromStdString(program.appVersionString + " (" + program.appBuildString + ")"));

    form()->section("Advanced");
    form()->link("Edit Settings", [this] { layer()->push(new SettingsAdvancedViewController); });
}

void SettingsViewController::openHelpPage() { QDesktopServices::openUrl(QUrl(QString::fromStdString(helpAddress.get()))); }

void SettingsViewController::showFeedback() {
    logEvent("feedback_tapped");
    Shell::get().alert("Send Feedback", "Please send us any bugs, feature ideas, or commercial inquiries to:\n " + supportMailAddress,
                       {{.text = "Launch Mail", .run = composeFeedbackMail},
                        {.text = "Copy Address to Clipboard", .run = [] { QGuiApplication::clipboard()->setText(supportMailAddress); }},
                        {.text = "Cancel", .role = Action::Cancel}});
}

SettingsAdvancedViewController::SettingsAdvancedViewController() : FormScreen("Advanced") {
    connect(form(), &Form::stored, &Shell::get(), &Shell::settingsChanged);
    form()->section("Measurement Display", "Decimal will only display on larger units - meter / feet");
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
    form()->choice("Min Confidence", {"0", "1", "2"}, int(AppSettings::minConfidenceForTSDFRecon.get()),
                   [](int level) { AppSettings::minConfidenceForTSDFRecon.set(level); });
    form()->toggle("Autoprocess Low Res Scans", AppSettings::alwaysAutoProcessLowresScan);

    form()->section("Console Logging Capture");
    FormRow* passcode = form()->text("Console Passcode", "", [this](const QString& text) { checkConsolePasscode(text); });
    passcode->digits = true;
    form()->button("Reset Surveys Seen", [this] { resetSurveysSeen(); });
}

// Runs on every change, so that the question comes the moment the code is complete.
void SettingsAdvancedViewController::checkConsolePasscode(const QString& text) {
    if (text.toStdString() != AppSettings::consoleAccessCode.get()) return;
    auto show = [](bool visible) { return [visible] { DebugConsole::get().setVisible(visible); }; };
    Shell::get().alert("Enable Debug Console", "Turn on of off debugging console where available:",
                       {{.text = "Show Console", .run = show(true)},
                        {.text = "Hide Console", .run = show(false)},
                        {.text = "Cancel", .role = Action::Cancel}});
}

void SettingsAdvancedViewController::resetSurveysSeen() {
    AppSettings::surveyVersionCompletedOrDeclined.set(0);
    Shell::get().alert("Alert", "Surveys veiews reset to version 0", {{.text = "Ok"}});
}
