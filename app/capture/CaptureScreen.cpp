#include "app/capture/CaptureScreen.h"

#include "app/library/FirstScan.h"
#include "app/library/ScansViewController.h"
#include "app/recording/CaptureContext.h"
#include "app/capture/CaptureReplays.h"
#include "app/shell/Events.h"
#include "app/shell/Text.h"
#include "app/storage/AppSettings.h"
#include "app/viewer/MeshViewController.h"
#include "platform/ar/OrientationDetector.h"

#include <utility>

using namespace capture;

CaptureScreen::CaptureScreen(const Sensor& sensor)
    : controller_(std::make_unique<ar::Session>(ar::noSource()), *this), live_(controller_) {
    CaptureContext::viewController = &controller_;
    CaptureContext::live = &live_;
    live_.changed = [this] { Q_EMIT changed(); };
    grid_ = AppSettings::lowResVizMode.get() == 1;
    // Until the user has chosen, the picture fills a tablet's window.
    fills_ = (!phone() && !Preferences::standard().value(AppSettings::viewStretchMode.key)) || AppSettings::viewStretchMode.get() == 3;
    // Controls turn with the device, as it is held against how the picture stands in the window.
    auto& orientation = OrientationDetector::shared();
    orientation.orientationChanged = [this](DeviceOrientation held) {
        turn_ = !phone() || held == DeviceOrientation::LandscapeLeft ? 0 : held == DeviceOrientation::PortraitUpsideDown ? 90 : -90;
        Q_EMIT changed();
    };
    coaching_ = !Preferences::standard().value("hasOpenedAppKey");
    later(0.2, [this] { startLocationUpdates(); });
    offerDebugOptions();
    useSensor(sensor);
}

CaptureScreen::~CaptureScreen() {
    CaptureContext::viewController = nullptr;
    CaptureContext::live = nullptr;
    OrientationDetector::shared().orientationChanged = nullptr;
}

void CaptureScreen::later(double seconds, std::function<void()> work) {
    MainQueue::shared().after(seconds, QPointer(this), std::move(work));
}

// --- on screen and off ---

void CaptureScreen::appear() {
    onScreen_ = true;
    Q_EMIT coverChanged();
    followWindow();
    if (extending()) goToEarlierPlace();
    else controller_.viewWillAppear();
}

void CaptureScreen::disappear() {
    onScreen_ = false;
    Q_EMIT coverChanged();
    followWindow();
}

void CaptureScreen::setWindowShown(bool shown) {
    windowShown_ = shown;
    followWindow();
}

void CaptureScreen::followWindow() { live_.setShown(onScreen_ && windowShown_); }

bool CaptureScreen::back() {
    if (!messages_.isEmpty()) messageSeen();
    else if (openTab_ >= 0) tabButtonTapped(openTab_);
    else return false;
    return true;
}

bool CaptureScreen::mayLeave() {
    if (idle()) return true;
    quits_ = true;
    if (recording()) controller_.toggleRecording(false);
    showProgress("Saving");
    return false;
}

bool CaptureScreen::busy() const {
    const bool starts = !pictured_ || !controller_.session->hasLookedAround();
    return LiveScreen::busy() || sensorOpening() || (live_.isShown() && !live_.hasEnded() && starts);
}

// --- sensor ---

QString CaptureScreen::sensorName() const {
    const Sensor& sensor = live_.sensor();
    if (sensor.replay.empty()) return sensor.kind() ? sensor.kind()->title : "";
    if (named_ != sensor.replay) {   // asked for often, read once
        const auto scan = Scan::init(sensor.replay);
        named_ = sensor.replay;
        name_ = scan && scan->scanInfo && scan->scanInfo->title ? text(*scan->scanInfo->title) : "Replay";
    }
    return name_;
}

void CaptureScreen::useSensor(const Sensor& sensor) {
    live_.use(sensor, [screen = QPointer(this), sensor](const Result<void>& used) {
        if (!used) Shell::get().alert("Alert", text(used.reason()));
        if (!screen) return;
        if (used) screen->steered_ = false;
        else if (!screen->controller_.session->currentFrame() && sensor != Sensor()) screen->useSensor({});   // there is no other one to go on with
    });
}

void CaptureScreen::sensorTapped(QPointF anchor) {
    if (!idle()) return;
    QList<::Action> choices;
    const Sensor now = live_.sensor();
    for (const auto& kind : Sensor::all)
        choices << ::Action{.text = kind.title, .run = [this, scene = kind.name] { useSensor({.scene = scene}); }, .icon = kind.icon, .detail = kind.detail,
                            .checked = now.replay.empty() && now.scene == kind.name};
    choices << ::Action{.text = "Replay a Scan…", .run = [this] { chooseReplay(); }, .icon = "film-strip", .checked = !now.replay.empty()};
    Shell::get().menu(anchor, choices, "Sensor");
}

void CaptureScreen::chooseReplay() {
    Shell::get().present(new CaptureReplays([screen = QPointer(this)](const std::filesystem::path& scan) {
        if (screen) screen->useSensor({.scene = {}, .replay = scan});
    }));
}

// --- recording ---

void CaptureScreen::recordTapped() {
    if (!recordEnabled() || !messages_.isEmpty()) return;
    logEvent(recording() ? "record_stop" : "record_start");
    live_.recordTapped([](const Result<void>& opened) { if (!opened) Shell::get().alert("Alert", text(opened.reason())); });
}

bool CaptureScreen::plain() const { return recording() && AppSettings::presentationMode.get(); }

void CaptureScreen::controlsChanged() {
    if (recording() && std::exchange(coaching_, false)) Preferences::standard().set("hasOpenedAppKey", true);
    Q_EMIT changed();
    if (quits_ && idle()) later(0, [this] { closeNow(); });
}

void CaptureScreen::closeNow() {
    if (!quits_ || !idle()) return;
    quits_ = false;
    // What couldn't be saved has asked, and the window stays for the answer.
    if (controller_.hasUnsavedRecording()) return;
    Shell::get().closeWindow();
}

void CaptureScreen::scanSaved(const std::shared_ptr<Scan>& scan) {
    if (quits_) return;
    const bool forProject = controller_.appCaptureMode != AppCaptureMode::normal;
    showLibrary();
    if (forProject) return;   // what is open in the library gets it
    library_->popToRoot();
    library_->push(new MeshViewController(scan, true));
}

// --- library ---

void CaptureScreen::scansButtonTapped() {
    if (!idle()) return;
    controller_.endProjectCapture();
    showLibrary();
}

void CaptureScreen::showLibrary() {
    if (library_) return Shell::get().present(library_);
    library_ = Shell::get().present(new ScansViewController, Layer::FullScreen);
    library_->kept = true;
    makeFirstScan();
}

// --- extending ---

void CaptureScreen::goToEarlierPlace() {
    work("", [map = *controller_.initialWorldMap()] { return Sensor::at(map); }, [this](const Result<Sensor>& sensor) {
        if (!extending()) return;
        if (!sensor) {
            controller_.cancelExtendScan();
            controller_.viewWillAppear();
            return Shell::get().alert("Alert", "This scan can't be extended here. " + text(sensor.reason()) + ".");
        }
        if (*sensor == live_.sensor() && !live_.isOpening() && !live_.hasEnded()) controller_.viewWillAppear();
        else useSensor(*sensor);
        controller_.showReturnToOriginalLocationMessage();
    });
}

// --- messages ---

void CaptureScreen::showAlert(const std::string& title, const std::string& message, const std::vector<AlertAction>& actions) {
    ask(title, message, actions);
}

void CaptureScreen::showProgress(const std::string& title) {
    Hud* hud = Shell::get().hud();
    if (!hud) hud = Shell::get().showHud("");
    hud->title = text(title);
    Q_EMIT hud->changed();
}

void CaptureScreen::hideProgress() { Shell::get().hideHud(); }

void CaptureScreen::showBanner(const std::string& title, const std::string& message, double seconds, bool good) {
    banner_ = {{"title", text(title)}, {"text", text(message)}, {"good", good}};
    bannerEnds_.cancel();
    bannerEnds_ = MainQueue::shared().after(seconds, QPointer(this), [this] { hideBanner(); });
    Q_EMIT changed();
}

void CaptureScreen::hideBanner() {
    banner_.clear();
    Q_EMIT changed();
}

void CaptureScreen::showMessage(const QString& title, const QString& message) {
    messages_ << QVariantMap{{"title", title}, {"text", message}, {"button", "Continue"}};
    Q_EMIT changed();
}

void CaptureScreen::messageSeen() {
    if (!messages_.isEmpty()) messages_.removeFirst();
    Q_EMIT changed();
}

void CaptureScreen::steer(int gesture) {
    if (std::exchange(steered_, true) && learned_ & gesture) return;
    learned_ |= gesture;
    Q_EMIT changed();
}
