/*
 * Draws two controls with QPainter. Each constructor ties changed to update, so writing a property
 * asks for a repaint, and paint then works everything out afresh from the fields and the item's
 * size.
 */
#include "app/shell/PaintedControls.h"

#include <QPainter>
#include <QPainterPath>

#include <cmath>

ProgressCircle::ProgressCircle() {
    setAntialiasing(true);
    connect(this, &ProgressCircle::changed, this, [this] { update(); });
}

void ProgressCircle::paint(QPainter* painter) {
    // The pen is 1.1 ringWidth_ wide and straddles the circle, so half of it, 0.55, comes off to
    // keep the ring within the item.
    const double radius = std::min(width(), height()) * 0.5 - ringWidth_ * 0.55;
    const QRectF ring(width() / 2 - radius, height() / 2 - radius, 2 * radius, 2 * radius);
    const auto arc = [&](const QColor& color, double turns) {
        painter->setPen(QPen(color, ringWidth_ * 1.1, Qt::SolidLine, Qt::FlatCap));
        const double sixteenths = 16 * 360;   // of a degree, as Qt counts them: from three o'clock and against the clock
        // Without an offset a quarter turn is the top, and a negative span runs clockwise:
        // progress 0.25 starts at 1440 and sweeps -1440, to three o'clock.
        painter->drawArc(ring, int(std::lround(sixteenths * (0.25 - angleOffset_ / (2 * M_PI)))), -int(std::lround(sixteenths * turns)));
    };
    if (ringBackgroundColor_.alpha()) arc(ringBackgroundColor_, 1);
    if (progress_ > 0) arc(ringColor_, std::min(progress_, 1.0));
}

StepPlate::StepPlate() {
    setAntialiasing(true);
    connect(this, &StepPlate::changed, this, [this] { update(); });
}

void StepPlate::paint(QPainter* painter) {
    const double w = width() - 2 * shadow, h = height() - 2 * shadow, stroke = 16, inset = stroke / 2;
    const double right = arrowWidth_ > 0 ? w - arrowWidth_ + 4 : w - inset;
    QPainterPath plate({inset, inset});
    plate.lineTo(right, inset);
    if (arrowWidth_ > 0) plate.lineTo(w - inset, h / 2);
    plate.lineTo(right, h - inset);
    plate.lineTo(inset, h - inset);
    plate.closeSubpath();
    painter->translate(shadow, shadow);
    const auto draw = [&](const QColor& color, double width) {
        painter->setPen(QPen(color, width, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
        painter->drawPath(plate);
    };
    // Outlines 24, 22, 20 and 18 wide overlap, so the shadow is darkest next to the plate and ends
    // `shadow` beyond it. The brush is set only afterwards, which keeps these to outlines.
    for (double soft = 2 * shadow; soft > 1; soft -= 2) draw(QColor(0, 0, 0, 16), stroke + soft);
    painter->setBrush(color_);
    draw(color_, stroke);
}
