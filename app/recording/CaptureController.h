#pragma once

#include "app/recording/FrameSaver.h"
#include "app/recording/Recording.h"
#include "app/recording/Renderer.h"
#include "core/geometry/SimpleCloud.h"
#include "platform/ar/Session.h"
#include "platform/queues/MainQueue.h"

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace capture {

struct AlertAction {
    std::string title;
    std::function<void()> chosen = {};
    bool destructive = false;
};

/// What the capture shows to people: a window draws it, a command prints it. All calls come on the main thread.
class CaptureView {
public:
    virtual ~CaptureView() = default;
    virtual void showAlert(const std::string& title, const std::string& message, const std::vector<AlertAction>& actions) = 0;
    virtual void showProgress(const std::string& /*title*/) {}
    virtual void hideProgress() {}
    virtual void showToast(const std::string& /*text*/, double /*seconds*/) {}
    virtual void showBanner(const std::string& /*title*/, const std::string& /*text*/, double /*seconds*/) {}
    /// For who moves the sensor by hand. False when nobody does, and the tip keeps.
    virtual bool showTip(const std::string& /*text*/) { return false; }
    /// What the controller's `controls` tell has changed.
    virtual void controlsChanged() {}
    /// A finished scan. In the mode `normal` it is to be opened in the viewer; otherwise the library comes back, since
    /// the project that it was made for gets the scan in a moment.
    virtual void scanSaved(const std::shared_ptr<Scan>& scan) = 0;
};

/// The capture: an AR session becomes a saved scan. Runs without a window; whoever owns the main thread
/// hands it frames by `processFrame`, calls `refresh` for each picture, and keeps the main queue going.
class CaptureController {
public:
    using AppCaptureMode = capture::AppCaptureMode;
    enum class LowResVizMode { transparentWireframe, gridMeshPurple };

    CaptureController(std::unique_ptr<ar::Session> session, CaptureView& view);
    ~CaptureController();

    LiveEngines engines;
    Renderer renderer{engines};
    FrameSaver frameSaver;
    std::unique_ptr<ar::Session> session;

    struct Controls {
        bool recordButtonEnabled = true;
        bool recordButtonBusy = true;           ///< until tracking is good
        bool pauseButtonHidden = true, cancelExtendButtonHidden = true, toggleReferenceCloudButtonHidden = true;
        bool controlsEnabled = true;            ///< mode and voxel size may be chosen
        std::string status;
        float scanFullProgress = 0;             ///< of the fusion volume
        bool scanFullProgressHidden = true;
        std::string referenceButtonTitle = "Hide Reference";
    };
    const Controls& controls() const { return controls_; }   ///< what the screen shows

    std::shared_ptr<Scan> currentScan;          ///< of the last recording
    std::filesystem::path currentProject;       ///< its folder; empty without one
    AppCaptureMode appCaptureMode = AppCaptureMode::normal;
    /// Later recordings are ordinary scans again, which extend nothing. After a hand-over this comes by itself; call it when the user leaves without a recording.
    void endProjectCapture();

    ScanMode mode() const { return engines.mode; }
    /// Applies a mode to engines and view. `BasicFusion` is for trying out the dense engine: no screen offers it, and it doesn't record.
    void scanModeSelected(ScanMode mode);
    void setMaxDepth(float metres);
    void setVoxelSize(float metres);
    void setConfidenceThreshold(int confidence);
    void setDepthMaskMode(DepthMaskMode mode);
    void toggleLowResVizMode();

    /// Comes on screen: runs the session, with the world map of the scan that is to be extended.
    void viewWillAppear();

    /// The earlier scan that the next recording extends, or null. Refused with a sentence for the user when its mesh or
    /// its world map can't be used. `viewWillAppear` then lets the session look for its place.
    Result<void> setMergeWithScan(std::shared_ptr<Scan> scan);
    const std::shared_ptr<Scan>& mergeWithScan() const { return mergeWithScan_; }
    const std::optional<ar::WorldMap>& initialWorldMap() const { return initialWorldMap_; }   ///< of that scan
    void cancelExtendScan();
    void toggleReferenceCloud();
    /// Shows a cloud in the live view, placed by the first transform, then the second.
    void loadReferenceCloud(SimpleObjMesh cloud, const Eigen::Matrix4f& first, const Eigen::Matrix4f& second);
    /// Shows a project's reference in its place around the session, in which its alignment scan was made: `alignmentFromReference` leads there.
    void startCaptureAlignedToReference(const Scan& alignmentScan, std::shared_ptr<const SimpleCloud> reference, const Eigen::Matrix4f& alignmentFromReference);
    void showReturnToOriginalLocationMessage();

    bool isRecording() const { return engines.recordingState == LiveEngines::RecordingState::recording; }
    bool isSaving() const { return saving_; }
    void recordTapped() { if (controls_.recordButtonEnabled && !controls_.recordButtonBusy) toggleRecording(true); }
    void pauseTapped();
    bool isPaused() const { return isRecording() && engines.isPaused; }
    void resetTapped();
    /// Starts a recording, or stops the running one and saves it.
    void toggleRecording(bool checkDisk);
    /// A recording whose save has failed. It is saved again by `tryAgain`, or left for later: its folder then keeps it, and
    /// `finishRecording` makes the scan. A new recording waits for one or the other.
    bool hasUnsavedRecording() const { return recording_ && !isRecording() && !saving_; }
    std::string whyUnsaved() const;
    void tryAgain();
    void leaveForLater();

    /// The session can't go on: what was recorded is saved, and the user may restart it.
    void sessionDidFail(const std::string& reason);

    void processFrame(const ar::FramePtr& frame);
    void refresh();

private:
    bool startRecording();
    void stopRecording();
    void startSave();
    void finishSave(const Result<SavedRecording>& saved);
    void showUnsaved();

    /// Whether the session has found the place of the scan that is to be extended.
    bool isSynced() const;
    void keepWorldMap();
    void updateScanFullProgress();
    void tellIfNothingIsCaptured(const ar::Frame& frame);
    void updateTrackingStatus(const ar::Frame& frame);
    void showFirstTip();
    ar::Session::Configuration sessionConfiguration(bool recording) const;
    /// Runs `work` on the main thread, unless the controller is gone by then.
    void later(double seconds, std::function<void()> work);

    CaptureView& view_;
    Controls controls_;
    LowResVizMode lowResVizMode_ = LowResVizMode::transparentWireframe;
    std::shared_ptr<Scan> mergeWithScan_;
    std::optional<ar::WorldMap> initialWorldMap_;
    std::chrono::steady_clock::time_point recordStartDate_;
    const double clockBegan_ = monotonicTime();   ///< frames are recorded at the session's pace, however fast they are worked through
    uint64_t sessionFrameIndex_ = 0;
    ar::Tracking tracking_ = ar::Tracking::NotAvailable;
    bool saving_ = false, hasLookedForSurface_ = false;
    std::shared_ptr<Recording> recording_;   ///< until it is saved or left for later
    std::string savingTitle_ = "Saving", unsavedReason_;
    std::shared_ptr<bool> alive_ = std::make_shared<bool>();
    SerialQueue saveQueue_;   ///< ends first
};

}
