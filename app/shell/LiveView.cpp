/*
 * Brings pictures from a LiveScreen to the scene graph and turns mouse, touch and keys into
 * steering of its sensor. The viewer set by watch() leaves each picture in a slot, from which the
 * main thread takes the newest to show(), and updatePaintNode() draws it. resize() tells the
 * screen how many pixels to render whenever the item, the mode or the sensor's shape changes.
 * Gestures go to look(), step() or walk() of the steering, and letGo() ends them when fingers,
 * focus or the screen change.
 */
#include "app/shell/LiveView.h"

#include "app/shell/PictureNode.h"
#include "app/shell/Shell.h"
#include "app/shell/Text.h"

#include <QQuickWindow>

#include <algorithm>
#include <array>
#include <cmath>
#include <mutex>
#include <utility>

namespace {
constexpr double usualShape = 4 / 3.;            // of the picture, until there is one
constexpr float focalLength = 1446.f / 1440;     // of the sensor, in heights of its picture
constexpr double mostPixels = 1.2e6;             // that are drawn 30 times a second
constexpr double reach = 90;                     // points that two fingers move for the full pace
}

void LiveScreen::ask(const std::string& title, const std::string& message, const std::vector<capture::AlertAction>& actions) {
    QList<::Action> buttons;
    for (const auto& action : actions) {
        // These are recognised by their exact English titles, so other wording would lose the role
        // and the first place. A destructive action stays destructive whatever its title.
        const bool cancels = action.title == "Cancel" || action.title == "Later";
        buttons << ::Action{.text = text(action.title), .run = action.chosen, .role = action.destructive ? ::Action::Destructive : cancels ? ::Action::Cancel : ::Action::Default};
    }
    // "Cancel" stands first, as in all questions.
    std::stable_partition(buttons.begin(), buttons.end(), [](const ::Action& action) { return action.role == ::Action::Cancel; });
    Shell::get().alert(text(title), text(message), buttons);
}

LiveView::LiveView(QQuickItem* parent) : QQuickItem(parent) {
    // Without this flag Qt would not call updatePaintNode().
    setFlag(ItemHasContents);
    setFlag(ItemAcceptsInputMethod, false);
    setAcceptedMouseButtons(Qt::LeftButton);
    setAcceptTouchEvents(true);
    setKeepTouchGrab(true);   // no layer that it lies in takes the fingers away
    setClip(true);
}

LiveView::~LiveView() { setScreen(nullptr); }

void LiveView::setScreen(LiveScreen* screen) {
    if (screen == screen_) return;
    // Must come while screen_ is still the old one, or its sensor would keep walking.
    letGo();
    // Pictures already posted to the main thread share this flag and drop themselves when they
    // find it false. It is set and read on the main thread, so it needs no lock.
    if (watching_) *std::exchange(watching_, nullptr) = false;
    if (screen_) screen_->setViewer({});
    screen_ = screen;
    if (screen) resize(), watch();
    Q_EMIT screenChanged();
}

// --- pictures ---

void LiveView::watch() {
    watching_ = std::make_shared<bool>(true);
    struct Newest {
        std::mutex mutex;
        QImage image;
        double time = 0;
    };
    const auto newest = std::make_shared<Newest>();   // waits for the main thread
    screen_->setViewer({[](const ar::Frame&) { return true; }, [=, this, watching = watching_](view3d::Picture picture, const ar::Frame& frame) {
        // The pixels move to the heap and the image uses them without a copy; the last copy of the
        // image to go frees them.
        auto* bytes = new std::vector<uint8_t>(std::move(picture.bgra));
        QImage image(bytes->data(), picture.width, picture.height, QImage::Format_RGB32, [](void* owned) { delete static_cast<std::vector<uint8_t>*>(owned); }, bytes);
        std::lock_guard lock(newest->mutex);
        newest->time = frame.time;
        // An image still in the slot means that a post is already on its way, and it will take
        // this newer one instead. If three pictures come while the main thread is busy, one post
        // runs and shows the third, so no queue builds up.
        if (!std::exchange(newest->image, std::move(image)).isNull()) return;
        MainQueue::shared().post([=, this] {
            std::unique_lock taking(newest->mutex);
            QImage taken = std::exchange(newest->image, QImage());
            const double time = newest->time;
            // Unlocked before show(), so that the thread delivering pictures need not wait for the
            // work there.
            taking.unlock();
            if (*watching) show(std::move(taken), time);
        });
    }});
}

void LiveView::show(QImage image, double time) {
    const bool first = image_.isNull();
    image_ = std::move(image);
    fresh_ = true;
    update();
    const QRectF place = picture();
    // The ratio of the place is the sensor's shape, whatever the size of the item. The first
    // picture also needs resize(), since its pictureChanged() is what announces hasPicture.
    if (const double shape = place.width() / place.height(); first || std::abs(shape - shape_) > 1e-3) shape_ = shape, resize();   // another sensor
    Q_EMIT pictureShown(time);
    ++pictures_;
    const double now = monotonicTime();
    if (now - counted_ < 1) return;
    // Counted over at least a second: 30 pictures in 1.25 s give 24. After a gap of two seconds or
    // more the average would mean little, so it reads 0 and the count starts again.
    rate_ = now - counted_ < 2 ? pictures_ / (now - counted_) : 0;
    pictures_ = 0, counted_ = now;
    Q_EMIT rateChanged();
}

void LiveView::setFull(bool full) {
    if (std::exchange(full_, full) == full) return;
    resize();
    Q_EMIT fullChanged();
}

void LiveView::geometryChange(const QRectF& now, const QRectF& before) {
    QQuickItem::geometryChange(now, before);
    resize();
}

void LiveView::resize() {
    const QRectF place = full_ ? boundingRect() : picture();
    if (screen_ && window() && !place.isEmpty()) {
        // The scale is the display's own unless that gives more than mostPixels. A place of 1000
        // by 750 at ratio 2 would need 3 million, so the scale drops to sqrt(1.6), about 1.265,
        // and the viewport is 1265 by 949.
        const double pixels = window()->effectiveDevicePixelRatio(), scale = std::min(pixels, std::sqrt(mostPixels / (place.width() * place.height())));
        screen_->setViewport({std::max(1, int(std::lround(place.width() * scale))), std::max(1, int(std::lround(place.height() * scale)))});
    }
    update();
    Q_EMIT pictureChanged();
}

QRectF LiveView::picture() const {
    const ar::FramePtr frame = screen_ ? screen_->currentFrame() : nullptr;
    const double shape = frame && frame->imageHeight ? double(frame->imageWidth) / frame->imageHeight : usualShape;
    // The larger width covers the item, the smaller fits within it. In an item of 800 by 400, a
    // 4:3 picture is 533 wide and starts at x = 133; when full it is 800 by 600 and starts at y =
    // -100.
    const double wide = full_ ? std::max(width(), height() * shape) : std::min(width(), height() * shape);
    return {(width() - wide) / 2, (height() - wide / shape) / 2, wide, wide / shape};
}

// Qt calls this on the render thread while the main thread waits, so image_ and the geometry can
// be read without a lock.
QSGNode* LiveView::updatePaintNode(QSGNode* old, UpdatePaintNodeData*) {
    QSGImageNode* node = pictureNode(window(), old, image_, fresh_);
    if (!node) return nullptr;
    // It fills its place, and is cut there; while that changes, the old picture is cut to the new shape.
    const QRectF place = full_ ? boundingRect() : picture();
    // Cuts the middle out of the image in the shape of the place. For an image of 1200 by 900 in a
    // place of 800 by 400, wide stays 1200 and high becomes 600, starting at y = 150.
    const double wide = std::min<double>(image_.width(), image_.height() * place.width() / std::max(1., place.height()));
    const double high = std::min<double>(image_.height(), image_.width() * place.height() / std::max(1., place.width()));
    node->setRect(place);
    node->setSourceRect({(image_.width() - wide) / 2, (image_.height() - high) / 2, wide, high});
    return node;
}

// --- hands ---

// The place under the finger stays there.
void LiveView::look(QPointF moved) {
    if (!screen_) return;
    // The focal length in points, taken from the whole picture even where it reaches beyond the
    // item. At a height of 600 it is 602.5, so a drag of 60 points turns by about 0.1.
    const double focal = focalLength * picture().height();
    steering().look(float(moved.x() / focal), float(moved.y() / focal));
    Q_EMIT steered(Look);
}

void LiveView::mousePressEvent(QMouseEvent* event) {
    forceActiveFocus(Qt::MouseFocusReason);
    last_ = event->position();
}

void LiveView::mouseMoveEvent(QMouseEvent* event) {
    look(event->position() - std::exchange(last_, event->position()));
}

void LiveView::wheelEvent(QWheelEvent* event) {
    if (!screen_) return;
    // A wheel reports 120 units a notch; on devices that give pixels, 50 of them count as one. Two
    // notches make a step of 0.12.
    const double notches = event->pixelDelta().isNull() ? event->angleDelta().y() / 120. : event->pixelDelta().y() / 50.;
    steering().step(float(0.06 * notches));
    Q_EMIT steered(Lift);
}

void LiveView::touchEvent(QTouchEvent* event) {
    event->accept();
    setKeepTouchGrab(true);   // no row of a list beneath takes the second finger
    std::vector<QPointF> fingers;
    for (const QEventPoint& point : event->points())
        if (point.state() != QEventPoint::Released) fingers.push_back(point.position());
    const bool changed = event->type() != QEvent::TouchUpdate || event->touchPointStates() & (QEventPoint::Pressed | QEventPoint::Released);
    if (!screen_ || fingers.empty() || event->type() == QEvent::TouchCancel) return letGo();
    const QPointF middle = fingers.size() < 2 ? fingers[0] : (fingers[0] + fingers[1]) / 2;
    const double spread = fingers.size() < 2 ? 0 : std::hypot(fingers[0].x() - fingers[1].x(), fingers[0].y() - fingers[1].y());
    // A finger that comes or goes shifts the middle at once, so the start is taken anew here
    // instead of being read as movement. Only the first two fingers count.
    if (changed) {
        letGo();
        last_ = began_ = middle, spread_ = spread;
    } else if (fingers.size() == 1) {
        look(middle - std::exchange(last_, middle));
    } else {   // the further from where they came down, the faster; apart means ahead
        const QPointF moved = (middle - began_) / reach;
        // Measured from the start, not from the last event: fingers held still keep their pace.
        // Moving 45 points to the right gives -0.5 sideways, and spreading by 90 gives 1 ahead.
        steering().walk({float(-moved.x()), float(moved.y()), float((spread - spread_) / reach)});
        Q_EMIT steered(Walk);
    }
}

void LiveView::key(QKeyEvent* event, bool down) {
    struct Way { int key, other; Eigen::Vector3f way; };
    // The axes are right, up and ahead.
    static const std::array<Way, 6> ways{{{Qt::Key_W, Qt::Key_Up, {0, 0, 1}}, {Qt::Key_S, Qt::Key_Down, {0, 0, -1}}, {Qt::Key_A, Qt::Key_Left, {-1, 0, 0}},
                                          {Qt::Key_D, Qt::Key_Right, {1, 0, 0}}, {Qt::Key_Q, 0, {0, -1, 0}}, {Qt::Key_E, 0, {0, 1, 0}}}};
    const int pressed = event->key();
    const bool known = std::any_of(ways.begin(), ways.end(), [&](const Way& way) { return pressed == way.key || pressed == way.other; });
    // Shortcuts with a modifier are left to others, but only on the way down: a release must count
    // even if Ctrl is held by then, or the key would stay in keys_.
    if (!screen_ || !known || (down && event->modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier))) return event->ignore();
    if (event->isAutoRepeat()) return;
    if (down) keys_.insert(pressed);
    else keys_.remove(pressed);
    Eigen::Vector3f wish = Eigen::Vector3f::Zero();
    // The wish is summed anew from all keys held. W and D give (1, 0, 1), W and S cancel out, and
    // W with the up arrow counts once.
    for (const Way& way : ways)
        if (keys_.contains(way.key) || (way.other && keys_.contains(way.other))) wish += way.way;
    steering().walk(wish);
    if (down) Q_EMIT steered(pressed == Qt::Key_Q || pressed == Qt::Key_E ? Lift : Walk);
}

void LiveView::letGo() {
    // The releases may go elsewhere once the focus is lost. A key still held counts again only
    // after a new press, because key() drops repeats.
    keys_.clear();
    if (screen_) steering().letGo();
}
