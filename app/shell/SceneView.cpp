/*
 * Carries a scene from its model to the window and input back to the model. A change marks the
 * view dirty; the next polish requests one frame, the renderer's callback paints the marks into
 * it, and a queued call brings it to show, from where updatePaintNode uploads it. Drafts are
 * followed by a full-quality frame once rest_ runs out, and version_ tells whether that frame is
 * still the newest scene. Touches and mouse buttons go through feed to the recognizer hands_,
 * whose gestures reach the screen.
 */
#include "app/shell/SceneView.h"

#include "app/shell/PictureNode.h"
#include "app/shell/Shell.h"
#include "platform/scene/CameraControls.h"

#include <QElapsedTimer>
#include <QGuiApplication>
#include <QQuickWindow>
#include <QStyleHints>

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

using view3d::Gesture;
using view3d::GestureRecognizer;
using view3d::Picture;
using view3d::Renderer;

// --- SceneScreen ---

SceneScreen::SceneScreen() {
    sceneView.scene->onChange = [this] { Q_EMIT sceneChanged(); };
    connect(&Shell::get(), &Shell::styleChanged, this, &SceneScreen::applyStyle);
    applyStyle();
}

void SceneScreen::applyStyle() {
    bool dark = Shell::get().dark();
    sceneView.backgroundTop = dark ? view3d::Color{.13f, .14f, .17f} : view3d::Color{.965f, .97f, .98f};
    sceneView.backgroundBottom = dark ? view3d::Color{.055f, .06f, .075f} : view3d::Color{.85f, .87f, .905f};
    Q_EMIT sceneChanged();
}

QPointF SceneScreen::place(const Eigen::Vector3f& world) const {
    Eigen::Vector3f point = sceneView.projectPoint(world);
    // Written as a negation so that a depth that is not a number also counts as behind the camera.
    // A mark with such an end has its middle outside the view and so gets no label.
    if (!(point.z() <= 1)) return {-std::numeric_limits<double>::infinity(), -std::numeric_limits<double>::infinity()};
    return {point.x(), point.y()};
}

QVariantList SceneScreen::cameraButtons() const {
    QVariantList list;
    for (const CameraControlButton& button : cameraControlButtons)
        list << QVariantMap{{"title", button.title}, {"color", QColor::fromRgbF(button.dot.red, button.dot.green, button.dot.blue)}};
    return list;
}

// `button` is the position in cameraButtons, which lists cameraControlButtons in the same order;
// it must lie within that list.
void SceneScreen::cameraButtonTapped(int button) { useCameraControl(cameraControlButtons[button].control, sceneView, cameraTarget()); }

// --- pictures ---

static Eigen::Vector2f vector(QPointF point) { return {float(point.x()), float(point.y())}; }

// Seconds since the first call, from a clock that doesn't jump when the time of day is set. Frames
// and gestures share it, so their times can be compared.
static double secondsNow() {
    static const QElapsedTimer clock = [] { QElapsedTimer timer; timer.start(); return timer; }();
    return double(clock.nsecsElapsed()) * 1e-9;
}

SceneView::SceneView(QQuickItem* parent)
    : QQuickItem(parent), hands_([this](const Gesture& gesture) { if (screen_) screen_->gesture(gesture); }) {
    setFlag(ItemHasContents);
    setAcceptedMouseButtons(Qt::AllButtons);
    setAcceptTouchEvents(true);
    setKeepTouchGrab(true);   // no layer that it lies in takes the fingers away
    rest_.setSingleShot(true);
    connect(&rest_, &QTimer::timeout, this, [this] { request(true); });
    auto* hints = QGuiApplication::styleHints();
    hands_.slack = float(hints->startDragDistance());
    hands_.holdSeconds = hints->mousePressAndHoldInterval() * 0.001;
    hands_.doubleTapSeconds = hints->mouseDoubleClickInterval() * 0.001;
    handsDue_.setSingleShot(true);
    // Some gestures are decided by time alone, with no new event; this timer lets the recognizer
    // go on when feed has found something due.
    connect(&handsDue_, &QTimer::timeout, this, [this] { feed([this](double now) { hands_.advance(now); }); });
}

// The callbacks given to post hold a bare `this`, so they must be withdrawn before the item goes.
// Calls to show that are already queued are dropped by Qt along with the object.
SceneView::~SceneView() { Renderer::shared().cancel(this); }

void SceneView::setScreen(SceneScreen* screen) {
    disconnect(link_);
    screen_ = screen;
    if (screen) link_ = connect(screen, &SceneScreen::sceneChanged, this, &SceneView::changed);
    // Called with equal rectangles to give the new screen the view's size and to mark the view
    // changed.
    geometryChange(boundingRect(), boundingRect());
    Q_EMIT screenChanged();
}

void SceneView::geometryChange(const QRectF& now, const QRectF& before) {
    QQuickItem::geometryChange(now, before);
    if (screen_ && now.width() > 0) screen_->sceneView.setSize({float(now.width()), float(now.height())});
    changed();
}

void SceneView::setFree(const QRectF& place) {
    if (place == free_) return;
    free_ = place;
    changed();
    Q_EMIT freeChanged();
}

SceneMarkLook SceneView::markLook() const {
    const bool dark = Shell::get().dark();
    QFont font = QGuiApplication::font();
    font.setPixelSize(15);
    font.setWeight(QFont::DemiBold);
    const QColor text = dark ? "#F3F4F7" : "#12141A";
    // The values follow the order of SceneMarkLook's fields; lines and label texts share one
    // colour. Until free is set, labels may stand anywhere in the view.
    return {text, dark ? "#25282F" : "#FFFFFF", text, dark ? "#5C8DFF" : "#2563EB", font, boundingRect(), free_.isEmpty() ? boundingRect() : free_};
}

void SceneView::changed() {
    dirty_ = true;
    // A picture requested before this change carries a lower number and can no longer report the
    // view as settled.
    ++version_;
    if (std::exchange(settled_, false)) Q_EMIT settledChanged();
    polish();
}

void SceneView::updatePolish() {  // once for each picture of the window, however many changes
    // Without animations nobody looks at drafts.
    if (std::exchange(dirty_, false)) request(Shell::get().motion() == 0);
}

void SceneView::request(bool resting) {
    // Nothing is lost by leaving here: a new screen or size calls changed again.
    if (!screen_ || !window() || width() < 1 || height() < 1) return;
    rest_.stop();
    // The actions may change the scene and so call changed, which raises version_ and sets dirty_.
    // That is why dirty_ is cleared only after this, and why the callback takes version_ later
    // still.
    bool moves = screen_->sceneView.advance(secondsNow());
    dirty_ = false;  // what the actions just changed is in this frame
    // A scene in motion gets drafts even when rest_ asked for full quality. The next frame is
    // requested only after this one was shown, so an animation never queues up frames faster than
    // they are drawn.
    if (moves) resting = false;
    QSize pixels = (size() * window()->effectiveDevicePixelRatio()).toSize();
    // The marks are drawn with the picture that they belong to, by its thread: they never swim, and cost this one nothing.
    auto draw = [marks = screen_->marks(), look = markLook(), scale = window()->effectiveDevicePixelRatio()](Picture& picture) {
        if (marks.empty() || picture.empty()) return;
        // Wraps the picture's own bytes without copying them, so the marks are painted straight
        // into what show receives.
        QImage image(picture.bgra.data(), picture.width, picture.height, QImage::Format_RGB32);
        look.draw(marks, image, scale);
    };
    Renderer::shared().post(this, screen_->sceneView.frame(pixels.width(), pixels.height(), resting),
                            [this, resting, moves, draw = std::move(draw), version = version_](Picture picture) {
        draw(picture);
        // The queued lambda isn't mutable, so a Picture captured by value could only be copied out
        // of it; through the pointer its bytes are moved.
        auto shared = std::make_shared<Picture>(std::move(picture));
        QMetaObject::invokeMethod(this, [=, this] {
            show(std::move(*shared), resting, version);
            if (moves) changed();
        }, Qt::QueuedConnection);
    });
}

void SceneView::show(Picture picture, bool resting, int version) {
    if (!picture.empty()) {
        // The image owns its bytes: Qt's renderer may still upload them while the next picture arrives.
        auto* bytes = new std::vector<uint8_t>(std::move(picture.bgra));
        // The vector lives on the heap until the last QImage that shares it is gone, when the
        // cleanup function deletes it. An empty picture leaves the previous one in place.
        image_ = QImage(bytes->data(), picture.width, picture.height, QImage::Format_RGB32,
                        [](void* owned) { delete static_cast<std::vector<uint8_t>*>(owned); }, bytes);
        fresh_ = true;
        update();
    }
    // With motion() at 1 the full-quality frame follows 100 ms after the last draft; any request
    // before then stops the timer. A full-quality frame settles the view only if nothing changed
    // meanwhile: one requested at version 7 doesn't once version_ is 8.
    if (!resting) rest_.start(int(100 * Shell::get().motion()));
    else if (version == version_ && !std::exchange(settled_, true)) Q_EMIT settledChanged();
    Q_EMIT pictureShown();
}

// Qt calls this on the render thread while the main thread is held, so image_ and fresh_ need no
// lock. The rectangle is set each time because the item may be resized before a new picture comes;
// until then the old one is stretched.
QSGNode* SceneView::updatePaintNode(QSGNode* old, UpdatePaintNodeData*) {
    QSGImageNode* node = pictureNode(window(), old, image_, fresh_);
    if (!node) return nullptr;
    node->setRect(boundingRect());
    return node;
}

// --- gestures ---

template <class Feed>
void SceneView::feed(Feed feed) {
    // Read before the event is handed over, so that touchBegan is called when the first finger
    // lands and not for each move.
    const bool touched = hands_.touched();
    feed(secondsNow());
    if (!touched && hands_.touched() && screen_) screen_->sceneView.touchBegan();
    // Rounded up, so that the timer isn't set short of the due time: 12.3 ms become 13. A time
    // already past gives 0.
    if (auto due = hands_.due()) handsDue_.start(std::max(0, int(std::ceil((*due - secondsNow()) * 1000))));
    else handsDue_.stop();
}

// Of a mouse the left button stands for one finger, the others for two, and the wheel for a pinch.
void SceneView::mouse(QMouseEvent* event) {
    // buttons() holds what is still pressed after the event, so the release of the last button
    // gives no fingers. Left with Shift, or together with another button, counts as two.
    const bool left = event->buttons() == Qt::LeftButton && !(event->modifiers() & Qt::ShiftModifier);
    const int fingers = event->buttons() == Qt::NoButton ? 0 : left ? 1 : 2;
    feed([&](double now) { hands_.mouse(fingers, vector(event->position()), now); });
}

void SceneView::wheelEvent(QWheelEvent* event) {
    if (screen_) screen_->sceneView.touchBegan();
    // A wheel notch is usually 120, a zoom of 1.0015^120, about 1.2. Pixel deltas of touchpads are
    // doubled, so 60 pixels do the same.
    double steps = event->pixelDelta().isNull() ? event->angleDelta().y() : event->pixelDelta().y() * 2;
    hands_.wheel(vector(event->position()), float(std::pow(1.0015, steps)));
}

void SceneView::touchEvent(QTouchEvent* event) {
    std::vector<GestureRecognizer::Finger> fingers;
    for (const QEventPoint& point : event->points())
        if (point.state() != QEventPoint::Released) fingers.push_back({point.id(), vector(point.position())});
    // Lifted fingers were left out above, so the recognizer sees the last one go as an empty list;
    // a cancelled touch must end without counting as such a lift.
    if (event->type() == QEvent::TouchCancel) hands_.cancel();
    else feed([&](double now) { hands_.touch(std::move(fingers), now); });
    event->accept();
    setKeepTouchGrab(true);   // no row of a list beneath takes the second finger
}
