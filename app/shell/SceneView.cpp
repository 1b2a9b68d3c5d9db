#include "app/shell/SceneView.h"

#include "app/shell/Shell.h"

#include <QGuiApplication>
#include <QQuickWindow>
#include <QSGImageNode>
#include <QStyleHints>

#include <cmath>
#include <limits>
#include <utility>

using view3d::Gesture;
using view3d::Picture;
using view3d::Renderer;

// --- SceneScreen ---

SceneScreen::SceneScreen() {
    sceneView.scene->onChange = [this] { Q_EMIT sceneChanged(); };
    observer_ = sceneView.observeCamera([this](const view3d::Node&, const OVSCNView&) { Q_EMIT cameraMoved(); });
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
    if (!(point.z() <= 1)) return {-std::numeric_limits<double>::infinity(), -std::numeric_limits<double>::infinity()};
    return {point.x(), point.y()};
}

// --- pictures ---

static double secondsNow() {
    static const QElapsedTimer clock = [] { QElapsedTimer timer; timer.start(); return timer; }();
    return double(clock.nsecsElapsed()) * 1e-9;
}

SceneView::SceneView(QQuickItem* parent) : QQuickItem(parent) {
    setFlag(ItemHasContents);
    setAcceptedMouseButtons(Qt::AllButtons);
    setAcceptTouchEvents(true);
    rest_.setSingleShot(true);
    connect(&rest_, &QTimer::timeout, this, [this] { request(true); });
    hold_.setSingleShot(true);
    connect(&hold_, &QTimer::timeout, this, [this] {
        pressing_ = true;
        send({.kind = Gesture::Press, .phase = Gesture::Began, .fingers = fingers_, .at = {float(start_.x()), float(start_.y())}});
    });
}

SceneView::~SceneView() { Renderer::shared().cancel(this); }

void SceneView::setScreen(SceneScreen* screen) {
    disconnect(link_);
    screen_ = screen;
    if (screen) link_ = connect(screen, &SceneScreen::sceneChanged, this, &SceneView::changed);
    geometryChange(boundingRect(), boundingRect());
    Q_EMIT screenChanged();
}

void SceneView::geometryChange(const QRectF& now, const QRectF& before) {
    QQuickItem::geometryChange(now, before);
    if (screen_ && now.width() > 0) screen_->sceneView.setSize({float(now.width()), float(now.height())});
    changed();
}

void SceneView::changed() {
    dirty_ = true;
    ++version_;
    if (std::exchange(settled_, false)) Q_EMIT settledChanged();
    polish();
}

void SceneView::updatePolish() {  // once for each picture of the window, however many changes
    // Without animations nobody looks at drafts.
    if (std::exchange(dirty_, false)) request(Shell::get().motion() == 0);
}

void SceneView::request(bool resting) {
    if (!screen_ || !window() || width() < 1 || height() < 1) return;
    rest_.stop();
    bool moves = screen_->sceneView.advance(secondsNow());
    dirty_ = false;  // what the actions just changed is in this frame
    if (moves) resting = false;
    QSize pixels = (size() * window()->effectiveDevicePixelRatio()).toSize();
    Renderer::shared().post(this, screen_->sceneView.frame(pixels.width(), pixels.height(), resting),
                            [this, resting, moves, version = version_](Picture picture) {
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
        image_ = QImage(bytes->data(), picture.width, picture.height, QImage::Format_RGB32,
                        [](void* owned) { delete static_cast<std::vector<uint8_t>*>(owned); }, bytes);
        fresh_ = true;
        update();
    }
    if (!resting) rest_.start(int(100 * Shell::get().motion()));
    else if (version == version_ && !std::exchange(settled_, true)) Q_EMIT settledChanged();
    Q_EMIT pictureShown();
}

QSGNode* SceneView::updatePaintNode(QSGNode* old, UpdatePaintNodeData*) {
    auto* node = static_cast<QSGImageNode*>(old);
    if (image_.isNull()) {
        delete node;
        return nullptr;
    }
    if (!node) {
        node = window()->createImageNode();
        node->setOwnsTexture(true);
        node->setFiltering(QSGTexture::Linear);
        fresh_ = true;
    }
    if (std::exchange(fresh_, false))
        node->setTexture(window()->createTextureFromImage(image_, QQuickWindow::TextureIsOpaque));
    node->setRect(boundingRect());
    return node;
}

// --- gestures ---

namespace {
QPointF mean(const QList<QPointF>& points) {
    QPointF sum;
    for (QPointF point : points) sum += point;
    return points.isEmpty() ? sum : sum / points.size();
}

double spread(const QList<QPointF>& points) {
    if (points.size() < 2) return 0;
    QPointF between = points[0] - points[1];
    return std::hypot(between.x(), between.y());
}

Eigen::Vector2f vector(QPointF point) { return {float(point.x()), float(point.y())}; }
}

void SceneView::begin(const QList<QPointF>& points, int fingers) {
    if (points_.isEmpty()) {
        if (screen_) screen_->sceneView.touchBegan();
        start_ = mean(points);
    } else if (panning_) {  // a finger came or went: a new pan begins
        end(false);
        start_ = mean(points);
    }
    points_ = points;
    fingers_ = fingers;
    velocity_ = {};
    if (fingers == 1) hold_.start(QGuiApplication::styleHints()->mousePressAndHoldInterval());
    else hold_.stop();
}

void SceneView::move(const QList<QPointF>& points) {
    if (points_.isEmpty()) return;
    QPointF by = mean(points) - mean(points_), all = mean(points) - start_;
    double before = spread(points_), now = spread(points);
    if (pressing_) {
        points_ = points;
        return send({.kind = Gesture::Press, .phase = Gesture::Changed, .fingers = fingers_, .at = vector(mean(points)), .by = vector(by)});
    }
    int slack = QGuiApplication::styleHints()->startDragDistance();
    if (!panning_ && std::hypot(all.x(), all.y()) < slack && std::abs(now - before) < 4) return;
    hold_.stop();
    auto phase = std::exchange(panning_, true) ? Gesture::Changed : Gesture::Began;
    if (sinceMove_.isValid()) {
        double seconds = std::max(0.001, double(sinceMove_.nsecsElapsed()) * 1e-9);
        velocity_ = seconds > 0.1 ? QPointF() : velocity_ * 0.4 + by / seconds * 0.6;
    }
    sinceMove_.start();
    points_ = points;
    send({.kind = Gesture::Pan, .phase = phase, .fingers = fingers_, .at = vector(mean(points)), .by = vector(by)});
    if (before > 0 && now > 0) {
        auto pinch = std::exchange(pinching_, true) ? Gesture::Changed : Gesture::Began;
        send({.kind = Gesture::Pinch, .phase = pinch, .fingers = 2, .at = vector(mean(points)), .scale = float(now / before)});
    }
}

void SceneView::end(bool cancelled) {
    hold_.stop();
    auto phase = cancelled ? Gesture::Cancelled : Gesture::Ended;
    QPointF at = mean(points_);
    bool touched = !points_.isEmpty();
    points_.clear();
    if (std::exchange(pressing_, false)) {
        send({.kind = Gesture::Press, .phase = phase, .fingers = fingers_, .at = vector(at)});
    } else if (std::exchange(panning_, false)) {
        if (sinceMove_.isValid() && sinceMove_.elapsed() > 100) velocity_ = {};  // the finger had stopped
        send({.kind = Gesture::Pan, .phase = phase, .fingers = fingers_, .at = vector(at), .velocity = vector(velocity_)});
        if (std::exchange(pinching_, false)) send({.kind = Gesture::Pinch, .phase = phase, .fingers = 2, .at = vector(at)});
    } else if (!cancelled && touched) {
        auto* hints = QGuiApplication::styleHints();
        bool again = sinceTap_.isValid() && sinceTap_.elapsed() < hints->mouseDoubleClickInterval() && (at - lastTap_).manhattanLength() < 30;
        taps_ = again ? taps_ + 1 : 1;
        lastTap_ = at;
        sinceTap_.start();
        send({.kind = Gesture::Tap, .phase = phase, .fingers = fingers_, .taps = taps_, .at = vector(at)});
    }
}

// Of a mouse the left button stands for one finger, the others for two, and the wheel for a pinch.
void SceneView::mousePressEvent(QMouseEvent* event) {
    begin({event->position()}, event->button() == Qt::LeftButton && !(event->modifiers() & Qt::ShiftModifier) ? 1 : 2);
}
void SceneView::mouseMoveEvent(QMouseEvent* event) { move({event->position()}); }
void SceneView::mouseReleaseEvent(QMouseEvent*) { end(false); }
void SceneView::mouseUngrabEvent() { if (!points_.isEmpty()) end(true); }
void SceneView::touchUngrabEvent() { if (!points_.isEmpty()) end(true); }

void SceneView::wheelEvent(QWheelEvent* event) {
    if (screen_) screen_->sceneView.touchBegan();
    double steps = event->pixelDelta().isNull() ? event->angleDelta().y() : event->pixelDelta().y() * 2;
    send({.kind = Gesture::Pinch, .phase = Gesture::Changed, .fingers = 2, .at = vector(event->position()),
          .scale = float(std::pow(1.0015, steps))});
}

void SceneView::touchEvent(QTouchEvent* event) {
    QList<QPointF> points;
    for (const QEventPoint& point : event->points())
        if (point.state() != QEventPoint::Released) points << point.position();
    if (event->type() == QEvent::TouchCancel) end(true);
    else if (points.isEmpty()) end(false);
    else if (points.size() != points_.size()) begin(points, int(points.size()));
    else move(points);
    event->accept();
}
