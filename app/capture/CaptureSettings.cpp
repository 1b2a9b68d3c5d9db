// How the capture screen follows the mode picker, the settings panel and the buttons that change the view.
#include "app/capture/CaptureScreen.h"

#include "app/capture/CaptureTips.h"
#include "app/shell/DebugOptions.h"
#include "app/shell/Events.h"
#include "app/storage/AppSettings.h"
#include "platform/queues/QueueUtils.h"

#include <utility>

bool CaptureScreen::phone() const { return AppUI::isPhone(); }

QVariantList CaptureScreen::modes() const {
    return {QVariantMap{{"mode", int(ScanMode::LowRes)}, {"title", "LOW RES"}, {"help", "For rooms and places"}},
            QVariantMap{{"mode", int(ScanMode::HighRes)}, {"title", "HIGH RES"}, {"help", "For things and small spaces"}}};
}

void CaptureScreen::scanModeSelected(int mode) {
    if (!controlsEnabled()) return;
    openTab_ = -1;
    controller_.scanModeSelected(ScanMode(mode));
    Preferences& preferences = Preferences::standard();
    if (!highRes() || preferences.value("hasSeenHighResBetaWarning")) return;
    preferences.set("hasSeenHighResBetaWarning", true);
    showMessage("High Res Mode", "• High Res scans use more memory\n• Texturing is slower\n• Scan volume is restricted\n• Works best with smaller objects\n\n"
                                 "• For large spaces, scan in low-res,\nthen use the \"refine\" option");
}

QString CaptureScreen::maxDepthText() const { return QString::asprintf("%.1f m", maxDepth()); }
QString CaptureScreen::voxelSizeText() const { return QString::asprintf("%.0f mm", voxelSize() * 1000); }

void CaptureScreen::maxDepthSliderChanged(double metres) {
    controller_.setMaxDepth(float(metres));
    settingChanged();
    checkVoxelSize("You should increase voxel size for these larger depth ranges.\nCurrently voxel size is %.0fmm, recommended size is 10 mm", voxelSize() * 1000);
}

void CaptureScreen::voxelSizeSliderChanged(double metres) {
    if (!controlsEnabled()) return;   // a running engine keeps its own
    controller_.setVoxelSize(float(metres));
    settingChanged();
    checkVoxelSize("You should reduce max depth range for these smaller voxel sizes.\nCurrently max depth is %.1fm, recommended range is less than 1 meter", maxDepth());
}

/// Warns once, when the user has come to rest on a combination that fills the volume at once. The slider moved last says it.
void CaptureScreen::checkVoxelSize(const char* sentence, double value) {
    if (AppSettings::hasSeenVoxelSizeWarning.get()) return;
    QueueUtils::debounce("checkMaxDepthForVoxelSize", 1.1, [screen = QPointer(this), warning = QString::asprintf(sentence, value)] {
        if (!screen || !(screen->controller_.engines.voxel_size < 0.0065f && screen->controller_.engines.maxDepth() > 2.5f)) return;
        AppSettings::hasSeenVoxelSizeWarning.set(true);
        Shell::get().alert("Alert", warning);
    });
}

void CaptureScreen::confidenceChanged(int confidence) {
    controller_.setConfidenceThreshold(confidence);
    settingChanged();
}

void CaptureScreen::depthMaskModeChanged(int mask) {
    controller_.setDepthMaskMode(DepthMaskMode(mask));
    settingChanged();
    if (mask != DepthMaskModeSaliency || AppSettings::hasSeenDepthMaskModeWarning.get()) return;
    AppSettings::hasSeenDepthMaskModeWarning.set(true);
    showMessage("Object Masking", "  • Works best with small objects\n  • Include the full object in view");
}

void CaptureScreen::tabButtonTapped(int tab) {
    QueueUtils::cancelDebounce("high-res-setting-changed");
    openTab_ = tab == openTab_ ? -1 : tab;
    Q_EMIT changed();
}

/// The phone's open control closes when it was left alone for a while.
void CaptureScreen::settingChanged() {
    Q_EMIT changed();
    QueueUtils::debounce("high-res-setting-changed", 3, [screen = QPointer(this)] {
        if (screen && std::exchange(screen->openTab_, -1) >= 0) Q_EMIT screen->changed();
    });
}

void CaptureScreen::vizToggleTapped() {
    controller_.toggleLowResVizMode();
    grid_ = AppSettings::lowResVizMode.get() == 1;
    Q_EMIT changed();
}

void CaptureScreen::fullscreenButtonTapped() {
    fills_ = !fills_;
    AppSettings::viewStretchMode.set(fills_ ? 3 : 2);
    Q_EMIT changed();
}

void CaptureScreen::helpButtonTapped() {
    logEvent("capture_help");
    Shell::get().present(captureTips(highRes()));
}

void CaptureScreen::offerDebugOptions() {
    capture::LiveEngines& engines = controller_.engines;
    DebugOptions::get().offer(this, {
        DebugOption::InfoFloatPointerOption("Fill ratio", [this] { return float(fullness()); }, "%.3f"),
        DebugOption::InfoFloatPointerOption("Pictures a second", [this] { return float(picturesPerSecond_); }, "%.1f"),
        DebugOption::FloatPointerSlider("Camera brightness", 0, 1, controller_.renderer.rgbLightness),
        DebugOption::IntPointerSlider("Points of a picture", 100, 5000, engines.numGridPoints),
        DebugOption::Int32PointerSlider("Next volume's width", 128, 768, engines.volumeWidth),
        DebugOption::Int32PointerSlider("Next volume's height", 128, 768, engines.volumeHeight),
        DebugOption::FloatCallbackSlider("Max depth", 0.3f, 5, engines.maxDepth(), [this](float metres) { maxDepthSliderChanged(double(metres)); }),
        DebugOption::ModeCallbackSlider("Low Res view", {"Wireframe", "Grid"}, grid_, [this](int grid) { if (bool(grid) != grid_) vizToggleTapped(); }),
        DebugOption::BoolPointerSwitch("Forget points", engines.shouldReset),
    });
}

/// Says that scans get their place on earth. The receiver itself reports through the session's frames.
void CaptureScreen::startLocationUpdates() {
    if (AppSettings::tagGpsDuringScan.get()) later(1, [this] { if (onScreen_) showBanner("Warning", "GPS On", 2.5, true); });
}
