/*
 * Reads a barcode out of the live camera pictures. Each picture the renderer hands over goes to
 * look(), which greys it and decodes it on a serial queue; a code goes back through the main queue
 * to found(), which offers it to the owner's callback, shows it for a moment and closes the
 * screen. The session is shown only while the screen is up, its window is visible and no code is
 * held, so follow() has to run after a change to one of these.
 */
#include "app/viewer/BarcodeScreen.h"

#include "app/shell/Shell.h"
#include "app/shell/Text.h"

#include <QPointer>

#include <algorithm>
#include <cmath>

namespace {
constexpr double fewPixels = 0.8e6;   // of a picture that is read, however small it is shown
constexpr double shownFor = 1.5;      // seconds, that it has found one
constexpr double readFor = 4;         // seconds, which code it took the place of

Pixels8 greyOf(const view3d::Picture& picture) {
    Pixels8 grey(picture.width, picture.height);
    for (size_t i = 0; i < grey.data.size(); ++i) {
        const uint8_t* pixel = &picture.bgra[4 * i];
        // The weights add up to 256, so the shift by 8 brings the sum back to a byte: white gives
        // 255 * 256 >> 8 = 255.
        grey.data[i] = uint8_t((pixel[0] * 29 + pixel[1] * 150 + pixel[2] * 77) >> 8);
    }
    return grey;
}
}

BarcodeScreen::BarcodeScreen(const capture::Sensor& sensor, Found found) : found_(std::move(found)) {
    live_.changed = [this] { Q_EMIT changed(); };
    live_.setShown(false);
    use(sensor);
}

void BarcodeScreen::use(const capture::Sensor& sensor) {
    live_.use(sensor, [screen = QPointer(this)](const Result<void>& used) {
        if (used || !screen || !screen->onScreen_) return;
        Shell::get().alert("Alert", text(used.reason()));
        if (!screen->currentFrame()) screen->close();
    });
}

void BarcodeScreen::appear() {
    onScreen_ = true;
    follow();
}

void BarcodeScreen::disappear() {
    onScreen_ = false;
    follow();
}

void BarcodeScreen::setWindowShown(bool shown) {
    windowShown_ = shown;
    follow();
}

void BarcodeScreen::setViewer(Viewer viewer) {
    if (!viewer.wants) return controller_.renderer.setViewer({});
    controller_.renderer.setViewer({std::move(viewer.wants), [this, shows = std::move(viewer.shows)](view3d::Picture picture, const ar::Frame& frame) {
        // Must come before the move in the next line, which gives the picture away.
        look(picture);
        shows(std::move(picture), frame);
    }});
}

void BarcodeScreen::setViewport(ImageSize size) {
    // Small views are rendered larger than shown: 400 x 300 gets a scale of about 2.58 and becomes
    // 1033 x 775. Larger ones keep their size.
    const double scale = std::max(1., std::sqrt(fewPixels / (double(size.width) * size.height)));
    controller_.renderer.viewport = {int(std::lround(size.width * scale)), int(std::lround(size.height * scale))};
}

void BarcodeScreen::look(const view3d::Picture& picture) {
    if (reading_.pending()) return;   // the next one will do
    // The grey copy is made here, before the task is queued, so the task doesn't depend on the
    // caller's picture.
    reading_.async([this, grey = greyOf(picture)] {
        const auto code = watch_.look(grey);
        looked_ = true;
        if (code) MainQueue::shared().post(QPointer(this), [this, code] { found(*code); });
    });
}

void BarcodeScreen::found(const std::string& code) {
    if (!onScreen_ || !code_.isEmpty()) return;   // it was closed, or has one
    const Result<QString> kept = found_(code);
    if (!kept) {
        close();
        return Shell::get().alert("Alert", "The code \"" + text(code) + "\" was read but can't be kept: " + text(kept.reason()));
    }
    code_ = text(code), detail_ = *kept;
    follow();   // the picture stands still
    Q_EMIT changed();
    // The user may have closed the screen before the time is up, hence the second look at
    // onScreen_.
    MainQueue::shared().after(detail_.isEmpty() ? shownFor : readFor, QPointer(this), [this] { if (onScreen_) close(); });
}

void BarcodeScreen::close() { Shell::get().dismiss(layer()); }

void BarcodeScreen::showAlert(const std::string& title, const std::string& message, const std::vector<capture::AlertAction>& actions) {
    ask(title, message, actions);
}
