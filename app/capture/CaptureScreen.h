#pragma once

#include "app/shell/LiveView.h"
#include "app/shell/Shell.h"

#include <QPointer>
#include <QVariant>

/// The capture: the program's first screen, which stays for the whole run below all others. The library lies over it,
/// and what it records opens there.
class CaptureScreen : public LiveScreen, public capture::CaptureView {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(bool phone READ phone CONSTANT)
    Q_PROPERTY(QString sensorName READ sensorName NOTIFY changed)
    Q_PROPERTY(bool sensorStopped READ sensorStopped NOTIFY changed)             // at its end, or failed
    Q_PROPERTY(bool idle READ idle NOTIFY changed)                              // neither recording nor saving
    Q_PROPERTY(bool recording READ recording NOTIFY changed)
    Q_PROPERTY(bool recordEnabled READ recordEnabled NOTIFY changed)
    Q_PROPERTY(bool recordBusy READ recordBusy NOTIFY changed)
    Q_PROPERTY(bool recordWaits READ recordWaits NOTIFY changed)                // begins as soon as the sensor is ready
    Q_PROPERTY(bool pauseShown READ pauseShown NOTIFY changed)
    Q_PROPERTY(bool paused READ paused NOTIFY changed)
    Q_PROPERTY(bool plain READ plain NOTIFY changed)                            // only what a recording needs
    Q_PROPERTY(QString status READ status NOTIFY changed)
    Q_PROPERTY(bool fullnessShown READ fullnessShown NOTIFY changed)
    Q_PROPERTY(bool extending READ extending NOTIFY changed)
    Q_PROPERTY(bool cancelExtendShown READ cancelExtendShown NOTIFY changed)
    Q_PROPERTY(bool referenceShown READ referenceShown NOTIFY changed)
    Q_PROPERTY(QString referenceTitle READ referenceTitle NOTIFY changed)
    Q_PROPERTY(QVariantList modes READ modes CONSTANT)
    Q_PROPERTY(int mode READ mode NOTIFY changed)
    Q_PROPERTY(bool highRes READ highRes NOTIFY changed)
    Q_PROPERTY(bool controlsEnabled READ controlsEnabled NOTIFY changed)
    Q_PROPERTY(double maxDepth READ maxDepth NOTIFY changed)                    // metres
    Q_PROPERTY(double voxelSize READ voxelSize NOTIFY changed)                  // metres
    Q_PROPERTY(QString maxDepthText READ maxDepthText NOTIFY changed)
    Q_PROPERTY(QString voxelSizeText READ voxelSizeText NOTIFY changed)
    Q_PROPERTY(int confidence READ confidence NOTIFY changed)
    Q_PROPERTY(int depthMask READ depthMask NOTIFY changed)
    Q_PROPERTY(int openTab READ openTab NOTIFY changed)                         // of the phone's panel; -1: none
    Q_PROPERTY(bool grid READ grid NOTIFY changed)
    Q_PROPERTY(bool fills READ fills NOTIFY changed)
    Q_PROPERTY(double turn READ turn NOTIFY changed)                            // of the phone's controls, degrees
    Q_PROPERTY(bool pictured MEMBER pictured_)                                  // told by the view: there is a picture
    Q_PROPERTY(double picturesPerSecond MEMBER picturesPerSecond_)              // told by the view
    Q_PROPERTY(bool uncovered MEMBER onScreen_ NOTIFY coverChanged)             // below other layers the view still counts as visible
    Q_PROPERTY(bool coaching READ coaching NOTIFY changed)
    Q_PROPERTY(bool steered READ isSteered NOTIFY changed)
    Q_PROPERTY(int learned READ learned NOTIFY changed)                         // LiveView.Gesture
    Q_PROPERTY(QVariantMap message READ message NOTIFY changed)                 // {title, text, button}, over everything
    Q_PROPERTY(QVariantMap banner READ banner NOTIFY changed)                   // {title, text, good}
public:
    explicit CaptureScreen(const capture::Sensor& sensor = {});
    ~CaptureScreen() override;
    QString view() const override { return "CaptureScreenView"; }
    void appear() override;
    void disappear() override;
    bool back() override;
    /// A running recording is saved first; then the program ends by itself.
    bool mayLeave() override;
    bool busy() const override;

    capture::LiveSession& live() { return live_; }
    void setViewer(Viewer viewer) override { controller_.renderer.setViewer(std::move(viewer)); }
    void setViewport(ImageSize size) override { controller_.renderer.viewport = size; }
    ar::FramePtr currentFrame() const override { return controller_.session->currentFrame(); }
    ar::Steering& steering() override { return live_.steering(); }
    capture::CaptureController& controller() { return controller_; }
    /// The window is there to be seen; otherwise the session pauses.
    Q_INVOKABLE void setWindowShown(bool shown);

    // --- sensor ---
    QString sensorName() const;
    bool sensorOpening() const { return live_.isOpening(); }
    bool sensorStopped() const { return live_.hasEnded(); }
    void useSensor(const capture::Sensor& sensor);
    Q_INVOKABLE void sensorTapped(QPointF anchor);
    void chooseReplay();

    // --- recording ---
    bool idle() const { return !controller_.isRecording() && !controller_.isSaving(); }
    bool recording() const { return controller_.isRecording(); }
    bool recordEnabled() const { return controller_.controls().recordButtonEnabled && !controller_.isSaving(); }
    bool recordBusy() const { return controller_.controls().recordButtonBusy || sensorOpening(); }
    bool recordWaits() const { return live_.isRecordingNext(); }
    bool pauseShown() const { return !controller_.controls().pauseButtonHidden; }
    bool paused() const { return controller_.isPaused(); }
    bool plain() const;
    QString status() const { return paused() ? "Paused" : QString::fromStdString(controller_.controls().status); }
    bool fullnessShown() const { return !controller_.controls().scanFullProgressHidden; }
    Q_INVOKABLE double fullness() const { return double(controller_.controls().scanFullProgress); }   ///< of the fusion's volume
    Q_INVOKABLE void recordTapped();
    Q_INVOKABLE void pauseTapped() { controller_.pauseTapped(); }

    // --- library ---
    /// The library with everything that is open in it, put away or not; null before it was first opened.
    Layer* library() const { return library_; }
    Q_INVOKABLE void scansButtonTapped();

    // --- extending ---
    bool extending() const { return controller_.mergeWithScan() != nullptr; }
    bool cancelExtendShown() const { return !controller_.controls().cancelExtendButtonHidden; }
    bool referenceShown() const { return !controller_.controls().toggleReferenceCloudButtonHidden; }
    QString referenceTitle() const { return QString::fromStdString(controller_.controls().referenceButtonTitle); }
    Q_INVOKABLE void cancelExtendScanTapped() { controller_.cancelExtendScan(); }
    Q_INVOKABLE void toggleReferenceCloudTapped() { controller_.toggleReferenceCloud(); }

    // --- mode and settings (CaptureSettings.cpp) ---
    bool phone() const;
    QVariantList modes() const;   ///< {mode, title, help}
    int mode() const { return int(controller_.mode()); }
    bool highRes() const { return controller_.mode() == ScanMode::HighRes; }
    bool controlsEnabled() const { return controller_.controls().controlsEnabled; }
    Q_INVOKABLE void scanModeSelected(int mode);
    double maxDepth() const { return double(controller_.engines.maxDepth()); }
    double voxelSize() const { return double(controller_.engines.voxel_size); }
    QString maxDepthText() const;
    QString voxelSizeText() const;
    int confidence() const { return controller_.engines.confidenceThreshold(); }
    int depthMask() const { return int(controller_.engines.depthMaskMode()); }
    Q_INVOKABLE void maxDepthSliderChanged(double metres);
    Q_INVOKABLE void voxelSizeSliderChanged(double metres);
    Q_INVOKABLE void confidenceChanged(int confidence);
    Q_INVOKABLE void depthMaskModeChanged(int mask);
    int openTab() const { return openTab_; }
    Q_INVOKABLE void tabButtonTapped(int tab);

    // --- view ---
    bool grid() const { return grid_; }
    Q_INVOKABLE void vizToggleTapped();
    bool fills() const { return fills_; }
    Q_INVOKABLE void fullscreenButtonTapped();
    double turn() const { return turn_; }

    // --- help and messages ---
    /// Until the first recording.
    bool coaching() const { return coaching_ && idle() && openTab_ < 0 && messages_.isEmpty(); }
    bool isSteered() const { return steered_; }   ///< the user has taken the sensor into hands
    int learned() const { return learned_; }      ///< the gestures that the user has made
    Q_INVOKABLE void steer(int gesture);
    Q_INVOKABLE void helpButtonTapped();
    QVariantMap message() const { return messages_.isEmpty() ? QVariantMap() : messages_.first(); }
    Q_INVOKABLE void messageSeen();
    QVariantMap banner() const { return banner_; }
    Q_INVOKABLE void hideBanner();

    void showAlert(const std::string& title, const std::string& message, const std::vector<capture::AlertAction>& actions) override;
    void showProgress(const std::string& title) override;
    void hideProgress() override;
    void showToast(const std::string& text, double seconds) override { Q_EMIT toast(QString::fromStdString(text), seconds); }
    void showBanner(const std::string& title, const std::string& text, double seconds) override { showBanner(title, text, seconds, false); }
    bool showTip(const std::string& text) override { return showBanner("Tip", text, 4.2, false), true; }
    void controlsChanged() override;
    void scanSaved(const std::shared_ptr<Scan>& scan) override;

Q_SIGNALS:
    void changed();
    void coverChanged();
    void toast(const QString& text, double seconds);

private:
    void closeNow();
    void showLibrary();
    void followWindow();
    /// Takes the sensor to where the scan that is extended was made.
    void goToEarlierPlace();
    void showBanner(const std::string& title, const std::string& text, double seconds, bool good);
    void showMessage(const QString& title, const QString& text);
    void checkVoxelSize(const char* sentence, double value);
    void settingChanged();
    void startLocationUpdates();
    void offerDebugOptions();
    void later(double seconds, std::function<void()> work);

    QPointer<Layer> library_;
    bool pictured_ = false, onScreen_ = false, windowShown_ = true, quits_ = false;
    mutable std::filesystem::path named_;
    mutable QString name_;               ///< of the replayed scan
    int openTab_ = -1, learned_ = 0;
    bool grid_ = false, fills_ = true, coaching_ = false, steered_ = false;
    double turn_ = 0, picturesPerSecond_ = 0;
    QList<QVariantMap> messages_;
    QVariantMap banner_;
    Timer bannerEnds_;
    capture::CaptureController controller_;   ///< after all above, since it tells this screen of changes while it is made
    capture::LiveSession live_;
};
