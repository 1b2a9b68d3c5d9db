/*
 * Runs the live session in which scans are placed on surfaces. openSensor makes the session and
 * runFreshTracking starts it; from then on each tick takes a frame, updates the focus square and
 * the scene, asks for a picture and schedules the next tick by the frame's time. followScreen
 * starts and stops this chain as the screen and the window come and go. The session's callbacks
 * change messages, coaching and the hiding of objects. Pictures are numbered, so that busy can
 * tell when the last change has been drawn.
 */
#include "app/ar/VirtualObjectsViewController.h"

#include "app/recording/CaptureContext.h"
#include "app/shell/Shell.h"
#include "app/shell/Text.h"
#include "platform/ar/CameraPicture.h"

#include <algorithm>
#include <utility>

using ar::RaycastAlignment;
using ar::RaycastTarget;
using ar::Tracking;
using MessageType = StatusViewController::MessageType;

namespace {
constexpr double frameInterval = 1.0 / 30;                     // seconds
// At 30 frames a second this is 1.5 s of level hits.
constexpr int sureAfter = 45;                                  // frames
constexpr double restartInterval = 5, startOverAfter = 10, comingToRest = 1.5;   // seconds

// Compares the y part of the result's own y axis, which is the cosine of its tilt: 1 when level, 0
// when upright, and about 0.985 at 10 degrees.
bool isLevel(const ar::RaycastResult& result) { return result.worldTransform(1, 1) > 0.985f; }   // 10 degrees
}

capture::Sensor VirtualObjectsViewController::usualSensor() {
    return capture::CaptureContext::live ? capture::CaptureContext::live->sensor() : capture::Sensor();
}

VirtualObjectsViewController::VirtualObjectsViewController(const capture::Sensor& sensor)
    : availableObjects_(ScanVirtualObject::availableObjects()), sensor_(sensor) {
    sceneView.scene->root->addChild(focusSquare);
    status_.restartExperienceHandler = [this] { restartSession(); };
}

VirtualObjectsViewController::VirtualObjectsViewController(const std::shared_ptr<Scan>& scan, const capture::Sensor& sensor)
    : availableObjects_{std::make_shared<ScanVirtualObject>(scan)}, alone_(true), sensor_(sensor) {
    sceneView.scene->root->addChild(focusSquare);
    status_.restartExperienceHandler = [this] { restartSession(); };
}

VirtualObjectsViewController::~VirtualObjectsViewController() {
    for (Timer* timer : {&next_, &restartLock_, &startOver_}) timer->cancel();
    // A running job may still post to the renderer, so the queue has to finish before the
    // renderer's work is cancelled.
    drawing_.wait();
    view3d::Renderer::shared().cancel(this);
    // Unloading stops the raycasts, which has to happen while the session still exists.
    virtualObjectLoader.unloadAll();
    if (session_) session_->setObserver(nullptr);
}

Timer VirtualObjectsViewController::later(double seconds, std::function<void()> work) {
    return MainQueue::shared().after(seconds, QPointer(this), std::move(work));
}

// --- on screen and off ---

void VirtualObjectsViewController::appear() {
    onScreen_ = true;
    if (session_) followScreen();
    else openSensor();
}

void VirtualObjectsViewController::disappear() {
    onScreen_ = false;
    followScreen();
}

void VirtualObjectsViewController::setWindowShown(bool shown) {
    if (std::exchange(windowShown_, shown) == shown) return;
    if (session_) shown ? session_->endInterruption() : session_->interrupt();
    if (shown && ended_) showObjects();   // there is no frame left to find the place by
    followScreen();
}

void VirtualObjectsViewController::followScreen() {
    next_.cancel();
    if (!session_ || !onScreen_ || !windowShown_) return;
    // Makes the last frame count as shown just now: with frame time 4 at 100 s the clock becomes
    // 96. So the time off screen isn't made up for, and lastTick_ keeps it out of the scene's time
    // too.
    clock_ = monotonicTime() - (session_->currentFrame() ? session_->currentFrame()->time : 0);
    lastTick_ = monotonicTime();
    schedule(0);
}

bool VirtualObjectsViewController::back() {
    if (!selection()) return false;
    closeSelection();
    return true;
}

bool VirtualObjectsViewController::busy() const {
    if (LiveScreen::busy()) return true;
    if (!session_ || blurred_ || !onScreen_ || !windowShown_ || selection()) return false;
    // Even when nothing moves any more, the picture that shows the final state may still be under
    // way.
    return isMoving() || (viewer_ && drawn_ < awaited_);
}

bool VirtualObjectsViewController::isMoving() const {
    // An object that isn't in a scene yet counts as moving, since the picture changes once it is
    // put there.
    const auto moves = [](const ObjectPtr& object) { return !object->scene() || object->hasActions(); };
    const auto& objects = virtualObjectLoader.loadedObjects();
    return (!ended_ && (coaching_ || placesNext_)) || loading_ || focusSquare->isFading() || std::any_of(objects.begin(), objects.end(), moves);
}

// --- the session ---

void VirtualObjectsViewController::openSensor() {
    work("sensor", [sensor = sensor_, steering = steering_] { return sensor.open({.steering = steering}, true); }, [this](Result<std::unique_ptr<ar::FrameSource>> source) {
        if (!source) return sessionDidFail(source.reason());
        unloadObjects();   // what was placed in an earlier session meanwhile
        // Only a replaced session leaves steering behind; before the first one there is nothing to
        // reset.
        if (session_) steering_->reset();
        session_ = std::make_unique<ar::Session>(std::move(*source));
        session_->setKeepsPace(keepsPace_);
        session_->setObserver(this);
        // A bare pointer, so it has to be renewed whenever session_ is replaced.
        sceneView.session = session_.get();
        runFreshTracking();
    });
}

void VirtualObjectsViewController::runFreshTracking() {
    virtualObjectInteraction.selectedObject = nullptr;
    session_->run({.planeDetection = true}, {.resetTracking = true, .removeExistingAnchors = true});
    ended_ = false;
    // Set at every fresh start, so a screen with a single scan places it again after a restart.
    placesNext_ = alone_;
    status_.queueMessage("FIND A SURFACE TO PLACE AN OBJECT", 7.5, MessageType::planeEstimation);
    setCoaching(true);
    followScreen();
}

void VirtualObjectsViewController::restartSession() {
    if (!isRestartAvailable_ || loading_ || !session_) return;
    isRestartAvailable_ = false;
    status_.dropAllQueuedMessages();
    unloadObjects();
    if (ended_) openSensor();   // a replay begins again
    else runFreshTracking();
    // Besides allowing the next restart, this brings the upper controls back even if coaching
    // still goes on.
    restartLock_ = later(restartInterval, [this] {
        isRestartAvailable_ = true;
        upperControlsHidden_ = false;
        Q_EMIT changed();
    });
}

void VirtualObjectsViewController::schedule(double seconds) {
    next_.cancel();
    // A frame that is late gives a negative wait, which counts as 0. The pending tick was
    // cancelled above, so there is one chain of ticks at most.
    next_ = later(keepsPace_ ? std::max(seconds, 0.) : 1e-4, [this] { tick(); });
}

void VirtualObjectsViewController::tick() {
    if (!ended_ && !selection()) takeFrame();   // the open row of scans lets the picture rest, so that a scan lands where one looked
    const bool selected = virtualObjectInteraction.selectedObject != nullptr;
    if (std::exchange(objectSelected_, selected) != selected) Q_EMIT changed();
    const double now = monotonicTime(), passed = now - std::exchange(lastTick_, now);
    const ar::FramePtr& frame = session_->currentFrame();
    if (frame) {
        sceneView.follow(frame);
        refreshFocusIndicator(anyObjectInView());
        resting_ = selection() ? resting_ + passed : 0;
        // With the row of scans open, scene time runs on for 1.5 s, so that short movements can
        // end, and then stands still.
        if (resting_ < comingToRest) sceneTime_ += passed;
        sceneView.advance(sceneTime_);
        draw();
        // The picture just asked for may show a movement halfway, so the one after it is awaited:
        // if asked_ is 41, busy holds until drawn_ reaches 42. Each moving tick pushes this
        // further on.
        if (isMoving()) awaited_ = asked_ + 1;
    }
    // Without a new frame there is no frame time to go by, so the ticks keep a fixed pace.
    if (ended_ || selection() || !frame) return schedule(frameInterval);
    const double due = clock_ + frame->time + frameInterval;
    // With clock_ 96 and frame time 4 the next frame is due at 100.033. At 100.2 that is 0.167 s
    // late, so clock_ moves to 96.167 and later frames keep their normal distance. A delay of up
    // to 0.1 s leaves the clock alone and is caught up.
    if (now > due + 0.1) clock_ += now - due;   // what was missed isn't made up for
    schedule(due - now);
}

void VirtualObjectsViewController::takeFrame() {
    if (session_->next()) return;
    // Ticks go on with the last frame, so objects can still be handled. An empty failure means
    // that the source simply came to its end.
    ended_ = true;
    showObjects();
    if (const std::string reason = session_->failure(); !reason.empty()) sessionDidFail(reason);
}

void VirtualObjectsViewController::draw() {
    // While the queue is at work this tick asks for no picture, so slow drawing skips pictures
    // instead of piling them up.
    if (!viewer_ || drawing_.pending()) return;
    // Taken on the main thread, where the nodes change; the queue works on the result alone.
    view3d::Frame scene = sceneView.OVSCNView::frame(viewport_.width, viewport_.height, false);
    // The number is given on the main thread as the job is made. The job shares the viewer, so
    // setViewer may replace it meanwhile.
    drawing_.async([this, number = ++asked_, viewer = viewer_, frame = session_->currentFrame(), scene = std::move(scene)]() mutable {
        if (!viewer->wants(*frame)) return;
        view3d::Frame picture = ar::cameraPicture(*frame, scene.width, scene.height);   // may have to read a photograph
        picture.items = std::move(scene.items);
        view3d::Renderer::shared().post(this, std::move(picture), [this, number, viewer, frame](view3d::Picture drawn) {
            if (!drawn.empty()) viewer->shows(std::move(drawn), *frame);
            // Counted even when the picture is empty; otherwise busy would go on waiting for it.
            drawn_ = number;
        });
    });
}

void VirtualObjectsViewController::setViewer(Viewer viewer) {
    // A viewer without wants is stored as null, and draw then does nothing.
    viewer_ = viewer.wants ? std::make_shared<const Viewer>(std::move(viewer)) : nullptr;
}

// --- surfaces ---

bool VirtualObjectsViewController::anyObjectInView() const {
    const auto& objects = virtualObjectLoader.loadedObjects();
    return std::any_of(objects.begin(), objects.end(), [&](const ObjectPtr& object) { return sceneView.isInView(*object); });
}

void VirtualObjectsViewController::refreshFocusIndicator(bool anyObjectInView) {
    if (anyObjectInView || coaching_) {
        focusSquare->fadeOut();
    } else {
        focusSquare->fadeIn();
        status_.queueMessage("TRY MOVING LEFT OR RIGHT", 5, MessageType::focusSquare);
    }
    // Needs a session with a current frame, which tick has checked before the call.
    const ar::FramePtr& frame = session_->currentFrame();
    const auto query = frame->tracking == Tracking::Normal ? sceneView.raycastQuery(sceneView.centre(), RaycastTarget::EstimatedPlane, RaycastAlignment::Any) : std::nullopt;
    const auto results = query ? session_->raycast(*query) : std::vector<ar::RaycastResult>();
    // Without a hit the square hangs on the camera and moves with the view; with one it stands in
    // the world.
    const view3d::NodePtr& parent = results.empty() ? sceneView.pointOfView : sceneView.scene->root;
    if (focusSquare->parent() != parent.get()) parent->addChild(focusSquare);
    if (results.empty()) return focusSquare->setState({});
    focusSquare->setState({std::make_shared<ar::RaycastResult>(results.front()), frame});
    status_.dropQueuedMessage(MessageType::focusSquare);

    // A surface too small to be known as a plane will do as well.
    levelFrames_ = isLevel(results.front()) ? levelFrames_ + 1 : 0;
    // A slanted hit sets the count back to 0. A horizontal plane reported to anchorAdded can end
    // the coaching sooner.
    if (coaching_ && levelFrames_ >= sureAfter) setCoaching(false);
    if (!placesNext_ || coaching_ || loading_) return;
    if (!isLevel(results.front())) return;
    // Cleared before the pick, so that the next tick doesn't place a second copy.
    placesNext_ = false;
    objectPicked(VirtualObjectSelectionViewController::freshCopy(*availableObjects_.front()));
}

void VirtualObjectsViewController::anchorAdded(const ar::Anchor& anchor) {
    if (!anchor.plane) return;
    status_.dropQueuedMessage(MessageType::planeEstimation);
    // A notice that an object can't be placed stays as long as its panel is visible.
    if (status_.panelHidden() || status_.text() != cannotPlaceText) status_.displayText("SURFACE DETECTED");
    if (virtualObjectLoader.loadedObjects().empty()) status_.queueMessage("TAP + TO PLACE AN OBJECT", 7.5, MessageType::contentPlacement);
    // An upright plane doesn't end the coaching.
    if (anchor.plane->horizontal) setCoaching(false);
}

void VirtualObjectsViewController::setCoaching(bool coaching) {
    // A timer from an earlier call would otherwise show the button too early, or after the
    // coaching has ended.
    startOver_.cancel();
    startOverShown_ = false;
    coaching_ = upperControlsHidden_ = coaching;
    if (coaching) startOver_ = later(startOverAfter, [this] {
        startOverShown_ = true;
        Q_EMIT changed();
    });
    Q_EMIT changed();
}

// --- trouble ---

void VirtualObjectsViewController::trackingChanged(const ar::Frame& frame) {
    status_.displayText(StatusViewController::trackingStateText(frame.tracking, frame.limit));
    // Objects hidden by an interruption stay hidden until tracking is normal again.
    if (frame.tracking != Tracking::Normal) return status_.reportTrackingState(frame.tracking, frame.limit, 3);
    showObjects();
}

void VirtualObjectsViewController::showObjects() {
    status_.dropQueuedMessage(MessageType::trackingStateEscalation);
    for (const ObjectPtr& object : virtualObjectLoader.loadedObjects()) object->setHidden(false);
}

void VirtualObjectsViewController::interrupted() {
    // They are only hidden and stay in the loader's list, so showObjects can bring them back where
    // they were.
    for (const ObjectPtr& object : virtualObjectLoader.loadedObjects()) object->setHidden(true);
}

void VirtualObjectsViewController::sessionDidFail(const std::string& reason) {
    showSessionError("The AR session failed.", text(reason));
}

void VirtualObjectsViewController::showSessionError(const QString& title, const QString& message) {
    blurred_ = true;
    Q_EMIT changed();
    // Wraps what a button does: the picture is cleared first, then the choice runs. The alert may
    // outlast the screen, hence the QPointer and the check.
    const auto answer = [this](auto then) {
        return [screen = QPointer(this), then] {
            if (!screen) return;
            screen->blurred_ = false;
            Q_EMIT screen->changed();
            then(*screen);
        };
    };
    Shell::get().alert(title, message, {
        {.text = "Close", .run = answer([](auto& screen) { Shell::get().dismiss(screen.layer()); }), .role = Action::Cancel},
        {.text = "Restart Session", .run = answer([](auto& screen) {
            screen.unloadObjects();   // their places are gone
            screen.openSensor();
        })}});
}
