/*
 * Turns mouse, wheel and finger events into gestures on placed objects or into steering of the
 * sensor. touched decides between the two when a finger or the left button comes down, and
 * onObject_ keeps the choice until another comes down or all are lifted. feed carries events to
 * hands_, whose gestures reach the screen's interaction along with touches_, so touched has to run
 * before feed.
 */
#include "app/ar/VirtualObjectsPicture.h"

#include <QGuiApplication>
#include <QStyleHints>

#include <algorithm>
#include <cmath>

using Eigen::Vector2f;

static Vector2f vector(QPointF point) { return {float(point.x()), float(point.y())}; }

VirtualObjectsPicture::VirtualObjectsPicture(QQuickItem* parent)
    : LiveView(parent), hands_([this](const view3d::Gesture& gesture) { if (place()) place()->virtualObjectInteraction.handle(gesture, touches_); }) {
    setAcceptedMouseButtons(Qt::LeftButton | Qt::RightButton);
    const auto* hints = QGuiApplication::styleHints();
    hands_.slack = float(hints->startDragDistance());
    hands_.holdSeconds = hints->mousePressAndHoldInterval() * 0.001;
    hands_.doubleTapSeconds = hints->mouseDoubleClickInterval() * 0.001;
    handsDue_.setSingleShot(true);
    // A hold ends by time alone, without an event, so the timer has to advance the recognizer.
    connect(&handsDue_, &QTimer::timeout, this, [this] { feed([this](double now) { hands_.advance(now); }); });
    // A new screen hasn't been told the picture's size yet, so the present one is passed on again.
    connect(this, &LiveView::screenChanged, this, [this] { geometryChange(boundingRect(), boundingRect()); });
}

void VirtualObjectsPicture::geometryChange(const QRectF& now, const QRectF& before) {
    LiveView::geometryChange(now, before);
    if (place() && now.width() > 0) place()->sceneView.setSize({float(now.width()), float(now.height())});
}

template <class Feed>
void VirtualObjectsPicture::feed(Feed feed) {
    feed(monotonicTime());
    // Rounded up, so that the timer doesn't fire before the recognizer is due: 0.2504 s become 251
    // ms. A time already past gives 0.
    if (const auto due = hands_.due()) handsDue_.start(std::max(0, int(std::ceil((*due - monotonicTime()) * 1000))));
    else handsDue_.stop();
}

void VirtualObjectsPicture::touched(const std::vector<Vector2f>& touches) {
    if (!place()) return;
    touches_ = touches;
    place()->steering().look(0, 0);   // whoever lays a hand on the picture wants it to stand still
    const auto& interaction = place()->virtualObjectInteraction;
    // An object already under a drag keeps the hands, even if the new finger comes down beside it.
    onObject_ = interaction.trackedObject() || interaction.touchedObject(touches);
    if (onObject_) place()->steering().letGo();   // of what fewer fingers began
}

void VirtualObjectsPicture::cancel() {
    hands_.cancel();
    handsDue_.stop();
    LiveView::touchUngrabEvent();
}

// --- mouse ---

void VirtualObjectsPicture::mousePressEvent(QMouseEvent* event) {
    LiveView::mousePressEvent(event);   // takes the keys
    if (event->button() != Qt::LeftButton) return hands_.cancel();
    touched({vector(event->position())});
    feed([&](double now) { hands_.mouse(1, vector(event->position()), now); });
}

void VirtualObjectsPicture::mouseMoveEvent(QMouseEvent* event) {
    const bool steers = !onObject_ || event->buttons() & Qt::RightButton;
    if (steers) LiveView::mouseMoveEvent(event);
    // Only with the left button alone; once the right one is held too, moves just steer.
    if (event->buttons() == Qt::LeftButton) feed([&](double now) { hands_.mouse(1, vector(event->position()), now); });
}

void VirtualObjectsPicture::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton) feed([&](double now) { hands_.mouse(0, vector(event->position()), now); });
    if (event->buttons() == Qt::NoButton) onObject_ = false;
}

void VirtualObjectsPicture::wheelEvent(QWheelEvent* event) {
    const auto object = place() ? place()->sceneView.objectAtPoint(vector(event->position())) : nullptr;
    if (!object) return LiveView::wheelEvent(event);
    // With Shift some systems turn the wheel sideways.
    const QPoint turned = event->pixelDelta().isNull() ? event->angleDelta() : event->pixelDelta() * 2;
    const int steps = turned.y() ? turned.y() : turned.x();
    // A usual notch is 120 steps, and 120 * pi / 2880 is pi / 24. The size changes by a power, so
    // that steps back undo steps forward: 120 give about 1.10, -120 about 0.91.
    if (event->modifiers() & Qt::ShiftModifier) VirtualObjectInteraction::turn(*object, float(steps) * float(M_PI) / 2880);   // a notch: 7.5 degrees
    else place()->virtualObjectInteraction.resize(*object, float(std::pow(1.0008, steps)));                                   // a notch: a tenth
}

// --- fingers ---

void VirtualObjectsPicture::touchEvent(QTouchEvent* event) {
    event->accept();
    setKeepTouchGrab(true);   // no row of a list beneath takes the second finger
    if (event->type() == QEvent::TouchCancel) return cancel();
    std::vector<view3d::GestureRecognizer::Finger> fingers;
    std::vector<Vector2f> places;
    for (const QEventPoint& point : event->points())
        if (point.state() != QEventPoint::Released) fingers.push_back({point.id(), vector(point.position())}), places.push_back(vector(point.position()));
    // A new finger decides anew what the hands hold. A lifted one only shortens the list, and the
    // others go on with what they had.
    if (event->type() == QEvent::TouchBegin || event->touchPointStates() & QEventPoint::Pressed) touched(places);
    else if (event->touchPointStates() & QEventPoint::Released) touches_ = places;
    if (!onObject_) LiveView::touchEvent(event);
    feed([&](double now) { hands_.touch(std::move(fingers), now); });
    // fingers has been moved from by now, so places tells whether any are left.
    if (places.empty()) onObject_ = false;
}
