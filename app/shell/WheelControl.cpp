#include "app/shell/WheelControl.h"

#include <QCursor>
#include <QLinearGradient>
#include <QPainter>

#include <algorithm>
#include <cmath>
#include <utility>

WheelControl::WheelControl(QQuickItem* parent) : QQuickPaintedItem(parent) {
    setImplicitSize(280, 35);
    setAcceptedMouseButtons(Qt::LeftButton);   // the first finger comes as the mouse
    setActiveFocusOnTab(true);
    setCursor(Qt::SizeHorCursor);
}

void WheelControl::move(double delta) {
    if (delta == 0) return;
    offsetX_ += float(delta);
    update();
    Q_EMIT wheelMoved(delta);
}

void WheelControl::mousePressEvent(QMouseEvent* event) {
    forceActiveFocus(Qt::MouseFocusReason);
    setKeepMouseGrab(true);   // no list around it takes the drag
    lastX_ = event->position().x();
    touchDown_.start();
}

void WheelControl::mouseMoveEvent(QMouseEvent* event) {
    const double x = event->position().x();
    move(x - std::exchange(lastX_, x));
}

void WheelControl::mouseReleaseEvent(QMouseEvent* event) {
    if (touchDown_.elapsed() >= 250) return;
    const double x = event->position().x();
    if (x < 0.2 * width()) move(-1);
    else if (x > 0.8 * width()) move(1);
}

void WheelControl::wheelEvent(QWheelEvent* event) {
    const QPoint angle = event->angleDelta();
    notches_ += std::abs(angle.x()) > std::abs(angle.y()) ? -angle.x() : angle.y();
    const int whole = notches_ / 120;
    notches_ -= whole * 120;
    for (int i = 0; i < std::abs(whole); ++i) move(whole > 0 ? 1 : -1);
}

void WheelControl::keyPressEvent(QKeyEvent* event) {
    switch (event->key()) {
        case Qt::Key_Right: case Qt::Key_Up: return move(1);
        case Qt::Key_Left: case Qt::Key_Down: return move(-1);
        default: event->ignore();
    }
}

void WheelControl::itemChange(ItemChange change, const ItemChangeData& data) {
    QQuickPaintedItem::itemChange(change, data);
    if ((change == ItemSceneChange && data.window && isVisible()) || (change == ItemVisibleHasChanged && data.boolValue))
        QMetaObject::invokeMethod(this, [this] { if (isVisible()) forceActiveFocus(); }, Qt::QueuedConnection);
}

void WheelControl::paint(QPainter* painter) {
    const double width = this->width(), height = this->height();
    QLinearGradient gradient(0, 10, width, 10);
    gradient.setColorAt(0, QColor::fromRgbF(0.1f, 0.1f, 0.1f));
    gradient.setColorAt(0.55, QColor::fromRgbF(0.6f, 0.6f, 0.6f));
    gradient.setColorAt(1, QColor::fromRgbF(0.1f, 0.1f, 0.1f));
    painter->fillRect(QRectF(0, 0, width, height), gradient);
    painter->fillRect(QRectF(0, 0, width, 1), Qt::white);
    painter->fillRect(QRectF(0, height - 2, width, 2), Qt::black);

    // Ticks every 20 points travel with the finger, light in the middle.
    const int count = int(width / 20);
    const double phase = std::fmod(offsetX_, 20.f);
    for (int i = 0; i <= count; ++i) {
        const float light = std::max(0.f, std::sin(float(i) / float(std::max(count - 1, 1)) * float(M_PI)));
        const float dark = 0.3f * light + 0.1f, edge = 0.6f * light + 0.4f;
        painter->fillRect(QRectF(20 * i + phase, 4, 2, height - 8), QColor::fromRgbF(dark, dark, dark, 0.8f));
        painter->fillRect(QRectF(20 * i + phase + 2, 4, 1, height - 8), QColor::fromRgbF(edge, edge, edge, 0.9f));
    }
}
