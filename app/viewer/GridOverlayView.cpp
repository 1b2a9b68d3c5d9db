/*
 * Paints a cross, a grid and a ring with tick marks around the centre of the item. Only the ticks
 * follow wheelAngle_; a changed property emits changed(), which the constructor ties to a repaint.
 */
#include "app/viewer/GridOverlayView.h"

#include <QPainter>

#include <cmath>

GridOverlayView::GridOverlayView(QQuickItem* parent) : QQuickPaintedItem(parent) {
    connect(this, &GridOverlayView::changed, this, [this] { update(); });
}

void GridOverlayView::paint(QPainter* painter) {
    auto faint = [](QColor color, double alpha) { color.setAlphaF(float(alpha)); return color; };
    // The wheel may reach past the edges: 400 x 800 gives a size of 640 and a ring radius of 262,
    // more than half the width.
    const double w = width(), h = height(), x = w / 2, y = h / 2, size = h > w ? 0.8 * h : w;
    painter->fillRect(QRectF(x - 2, 0, 4, h), faint(line_, 0.3));
    painter->fillRect(QRectF(0, y - 2, w, 4), faint(line_, 0.3));
    // Counts outwards from the middle, so the grid stays centred at every width: 500 gives lines
    // at 50, 150, 250, 350 and 450.
    for (double k = 0; x + k <= w; k += 100)
        for (double side : {x + k, x - k}) painter->fillRect(QRectF(side - 1, 0, 2, h), faint(soft_, 0.4));
    for (double k = 0; y + k <= h; k += 100)
        for (double side : {y + k, y - k}) painter->fillRect(QRectF(0, side - 1, w, 2), faint(soft_, 0.4));

    painter->setRenderHint(QPainter::Antialiasing);
    painter->setBrush(Qt::NoBrush);
    painter->setPen(QPen(faint(ring_, 0.5), 0.16 * size));
    painter->drawEllipse(QPointF(x, y), 0.41 * size, 0.41 * size);
    auto ticks = [&](int step, double to, double width, double alpha) {
        painter->setPen(QPen(faint(line_, alpha), width, Qt::SolidLine, Qt::FlatCap));
        for (int i = 0; i < 360; i += step) {
            // With y pointing down, growing angles turn clockwise.
            const double angle = (wheelAngle_ + i) * M_PI / 180;
            const QPointF out(std::cos(angle), std::sin(angle));
            painter->drawLine(QPointF(x, y) + (0.33 * size + 8) * out, QPointF(x, y) + to * out);
        }
    };
    ticks(1, 0.33 * size + 32, 1, 0.15);
    ticks(6, 0.49 * size - 8, 1.5, 0.1);
    ticks(12, 0.3895 * size, 3, 0.5);
}
