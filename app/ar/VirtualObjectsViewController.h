#pragma once

#include "app/ar/FocusSquare.h"
#include "app/ar/StatusViewController.h"
#include "app/ar/VirtualObjectARView.h"
#include "app/ar/VirtualObjectInteraction.h"
#include "app/ar/VirtualObjectLoader.h"
#include "app/ar/VirtualObjectSelectionViewController.h"
#include "app/shell/LiveView.h"
#include "platform/queues/BackgroundQueue.h"

/// Places scans in the live picture, to see them where they would stand.
class VirtualObjectsViewController : public LiveScreen, private ar::SessionObserver {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(StatusViewController* status READ status CONSTANT)
    Q_PROPERTY(VirtualObjectSelectionViewController* selection READ selection NOTIFY changed)   // null while the row of scans is closed
    Q_PROPERTY(bool loading READ loading NOTIFY changed)                    // an object
    Q_PROPERTY(bool objectSelected READ objectSelected NOTIFY changed)
    Q_PROPERTY(bool coaching READ coaching NOTIFY changed)                  // until a surface is found
    Q_PROPERTY(bool startOverShown READ startOverShown NOTIFY changed)
    Q_PROPERTY(bool upperControlsHidden READ upperControlsHidden NOTIFY changed)
    Q_PROPERTY(bool blurred READ blurred NOTIFY changed)                    // behind the question after a failure
public:
    using ObjectPtr = std::shared_ptr<ScanVirtualObject>;

    /// What the capture screen looks with.
    static capture::Sensor usualSensor();

    /// Offers the favourites.
    explicit VirtualObjectsViewController(const capture::Sensor& sensor = usualSensor());
    /// Offers this scan alone, and places it on the first surface that is found.
    explicit VirtualObjectsViewController(const std::shared_ptr<Scan>& scan, const capture::Sensor& sensor = usualSensor());
    ~VirtualObjectsViewController() override;

    QString view() const override { return "VirtualObjectsView"; }
    void appear() override;
    void disappear() override;
    bool back() override;
    bool busy() const override;
    void setViewer(Viewer viewer) override;
    void setViewport(ImageSize size) override { viewport_ = size; }
    ar::FramePtr currentFrame() const override { return session_ ? session_->currentFrame() : nullptr; }
    ar::Steering& steering() override { return *steering_; }
    /// The window is there to be seen; otherwise the session is interrupted.
    Q_INVOKABLE void setWindowShown(bool shown);

    VirtualObjectARView sceneView;
    VirtualObjectInteraction virtualObjectInteraction{sceneView, *this};
    VirtualObjectLoader virtualObjectLoader;
    const std::vector<ObjectPtr>& availableObjects() const { return availableObjects_; }
    const std::shared_ptr<FocusSquare> focusSquare = FocusSquare::make();
    ar::Session* session() { return session_.get(); }   ///< null until the sensor is open

    StatusViewController* status() { return &status_; }
    VirtualObjectSelectionViewController* selection() const { return objectsViewController_.get(); }
    bool loading() const { return loading_; }
    bool objectSelected() const { return objectSelected_; }
    bool coaching() const { return coaching_; }
    bool startOverShown() const { return startOverShown_; }
    bool upperControlsHidden() const { return upperControlsHidden_; }
    bool blurred() const { return blurred_; }

    /// "+": opens the row of scans.
    Q_INVOKABLE void toggleVirtualObjects();
    Q_INVOKABLE void closeSelection();
    /// Takes the selected object away.
    Q_INVOKABLE void removeObject();
    /// Takes all objects away and looks for surfaces anew. Not while an object loads, nor within 5 s of the last time.
    Q_INVOKABLE void restartSession();

    // --- placing (placement.cpp) ---
    void objectPicked(const ObjectPtr& object);
    void objectUnpicked(const ObjectPtr& object);
    /// Lets the object follow the surface that the ray has met; null when the session can't.
    std::shared_ptr<ar::TrackedRaycast> startTrackedPlacement(const ObjectPtr& object, const ar::RaycastQuery& query,
                                                              const ar::RaycastResult& initial);
    void moveObjectByRaycast(ScanVirtualObject& object, const ar::RaycastQuery& query);
    static void endRaycast(VirtualObject& object);

    /// For tests: no waiting between frames.
    void setKeepsPace(bool keepsPace) { keepsPace_ = keepsPace; }

Q_SIGNALS:
    void changed();

private:
    void openSensor();
    void runFreshTracking();
    void followScreen();
    void schedule(double seconds);
    void tick();
    void takeFrame();
    void draw();
    void refreshFocusIndicator(bool anyObjectInView);
    bool anyObjectInView() const;
    bool isMoving() const;
    void setCoaching(bool coaching);
    void sessionDidFail(const std::string& reason);
    void showSessionError(const QString& title, const QString& message);
    /// Runs `work` on the main thread, unless the screen is gone by then.
    Timer later(double seconds, std::function<void()> work);

    void anchorAdded(const ar::Anchor& anchor) override;
    void anchorUpdated(const ar::Anchor& anchor) override;
    void trackingChanged(const ar::Frame& frame) override;
    void interrupted() override;

    void showObjects();                  ///< that an interruption hid
    void unloadObjects();
    void showLoading(bool loading);
    void objectLoaded(const ObjectPtr& object, const Result<void>& loaded);
    void placeLoadedObject(const ObjectPtr& object);
    void cannotPlace(const ObjectPtr& object);
    void applyRaycastResult(const std::vector<ar::RaycastResult>& results, ScanVirtualObject& object);
    static void place(ScanVirtualObject& object, const ar::RaycastResult& result);

    static const QString cannotPlaceText;
    StatusViewController status_;
    std::vector<ObjectPtr> availableObjects_;
    std::unique_ptr<VirtualObjectSelectionViewController> objectsViewController_;
    const bool alone_ = false;           ///< one scan, which places itself
    bool placesNext_ = false;            ///< as soon as there is a surface
    bool objectSelected_ = false;        ///< as last told
    bool loading_ = false, coaching_ = false, startOverShown_ = false, upperControlsHidden_ = false, blurred_ = false;
    bool isRestartAvailable_ = true;
    int levelFrames_ = 0;                ///< in a row, that showed a level surface in the middle
    Timer restartLock_, startOver_;

    const capture::Sensor sensor_;
    const std::shared_ptr<ar::Steering> steering_ = std::make_shared<ar::Steering>();
    std::unique_ptr<ar::Session> session_;
    bool onScreen_ = false, windowShown_ = true, ended_ = false, keepsPace_ = true;
    double clock_ = 0;                   ///< the main clock at the session's second 0
    double sceneTime_ = 0, lastTick_ = 0, resting_ = 0;   // seconds; the last since the row of scans was opened
    Timer next_;

    std::shared_ptr<const Viewer> viewer_;
    ImageSize viewport_{960, 720};
    int asked_ = 0, awaited_ = 0;        ///< pictures, and the first that shows all as it stays
    std::atomic<int> drawn_ = 0;
    SerialQueue drawing_;                ///< ends first
};
