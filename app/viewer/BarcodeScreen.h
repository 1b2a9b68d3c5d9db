#pragma once

#include "app/shell/LiveView.h"
#include "core/barcode/BarcodeReader.h"
#include "platform/queues/BackgroundQueue.h"

#include <functional>
#include <string>

/// Looks through the camera until it sees a barcode, tells that, and closes. The sensor is steered as in a capture.
class BarcodeScreen : public LiveScreen, capture::CaptureView {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QString message READ message NOTIFY changed)   // empty while it looks
    Q_PROPERTY(QString code READ code NOTIFY changed)
    Q_PROPERTY(QString detail READ detail NOTIFY changed)
    Q_PROPERTY(bool ended READ ended NOTIFY changed)          // a replay, without a code
public:
    /// Takes the code, and returns a line to show with it.
    using Found = std::function<Result<QString>(const std::string& code)>;

    BarcodeScreen(const capture::Sensor& sensor, Found found);

    QString view() const override { return "BarcodeView"; }
    void appear() override;
    void disappear() override;
    bool busy() const override { return LiveScreen::busy() || live_.isOpening() || (live_.isShown() && !live_.hasEnded() && !looked_); }
    void setViewer(Viewer viewer) override;
    void setViewport(ImageSize size) override;
    ar::FramePtr currentFrame() const override { return controller_.session->currentFrame(); }
    ar::Steering& steering() override { return live_.steering(); }
    /// The window is there to be seen.
    Q_INVOKABLE void setWindowShown(bool shown);
    /// Begins again, after the end of a replay.
    Q_INVOKABLE void startOver() { use(live_.sensor()); }

    QString message() const { return code_.isEmpty() ? QString() : "Code Found"; }
    QString code() const { return code_; }
    QString detail() const { return detail_; }
    bool ended() const { return live_.hasEnded() && code_.isEmpty(); }

    capture::LiveSession& live() { return live_; }

Q_SIGNALS:
    void changed();

private:
    void use(const capture::Sensor& sensor);
    void follow() { live_.setShown(onScreen_ && windowShown_ && code_.isEmpty()); }
    /// On the renderer's thread.
    void look(const view3d::Picture& picture);
    void found(const std::string& code);
    void close();
    void showAlert(const std::string& title, const std::string& message, const std::vector<capture::AlertAction>& actions) override;
    void scanSaved(const std::shared_ptr<Scan>&) override {}

    const Found found_;
    QString code_, detail_;
    bool onScreen_ = false, windowShown_ = true;
    std::atomic<bool> looked_ = false;   ///< at a picture
    BarcodeWatch watch_;                 ///< of the queue
    SerialQueue reading_;
    capture::CaptureController controller_{std::make_unique<ar::Session>(ar::noSource()), *this};   ///< its pictures go to the queue
    capture::LiveSession live_{controller_};
};
