/*
 * Paints marks and their labels into a picture of the view. draw works in the view's points, which
 * the painter's scale turns into pixels, and goes over the marks twice: first lines, dots and
 * grips, then the labels, each where labelPlace puts it. Both measure words with the same font and
 * gap, so a change to one needs the same change in the other, or the plate no longer fits its
 * words.
 */
#include "app/shell/SceneMark.h"

#include <QFontMetricsF>
#include <QPainter>

#include <algorithm>
#include <cmath>

static const QString gap = "  ";

QRectF SceneMarkLook::labelPlace(const SceneMark& mark) const {
    const QPointF middle = (mark.from + mark.to) / 2;
    if (mark.text.isEmpty() || !view.contains(middle)) return {};
    // The label stands at the middle of what the picture shows of its line.
    double low = 0, high = 1;
    // Narrows low and high, fractions of the way from `from` to `to`, to what lies between two
    // edges. For x from 100 to 500 and free from 0 to 300, a is -0.25 and b is 0.5: 0 to 0.5
    // remains, and the label goes to 0.25, at x = 200. Sorting a and b lets the line run either
    // way.
    auto clip = [&](double start, double way, double least, double most) {
        // A line that runs along the other axis only would divide by zero here; the clamping at
        // the end covers this case.
        if (way == 0) return;
        const double a = (least - start) / way, b = (most - start) / way;
        low = std::max(low, std::min(a, b)), high = std::min(high, std::max(a, b));
    };
    const QPointF way = mark.to - mark.from;
    clip(mark.from.x(), way.x(), free.left(), free.right()), clip(mark.from.y(), way.y(), free.top(), free.bottom());
    // Where the line misses `free` altogether, low isn't below high, and the label starts from the
    // middle instead.
    const QPointF at = low < high ? mark.from + way * ((low + high) / 2) : middle;
    const double width = QFontMetricsF(font).horizontalAdvance(mark.letter.isEmpty() ? mark.text : mark.letter + gap + mark.text) + 24, height = 32;
    // The left and top edges are applied last, so a label too wide for `free` begins at its left
    // edge and runs over the right one.
    return {std::max(free.left(), std::min(free.right() - width, at.x() - width / 2)),
            std::max(free.top(), std::min(free.bottom() - height, at.y() - height / 2)), width, height};
}

void SceneMarkLook::draw(const std::vector<SceneMark>& marks, QImage& picture, double scale) const {
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.scale(scale, scale);
    painter.setFont(font);
    for (const SceneMark& mark : marks) {
        painter.setOpacity(mark.opacity);
        const QPointF way = mark.to - mark.from;
        const double length = std::hypot(way.x(), way.y());
        if (mark.kind == SceneMark::Measurement) {
            painter.setPen(QPen(accent, 3));
            if (!mark.text.isEmpty()) painter.drawLine(mark.from, mark.to);
            painter.setPen(QPen(Qt::white, 3));
            painter.setBrush(accent);
            painter.drawEllipse(mark.from, 6.5, 6.5);
            if (!mark.text.isEmpty()) painter.drawEllipse(mark.to, 6.5, 6.5);
        } else if (mark.kind == SceneMark::Grip) {
            painter.setPen(Qt::NoPen);
            painter.setBrush(QColor(230, 230, 230, 102));
            painter.drawEllipse(mark.from, 37.5, 37.5);
            painter.setPen(QPen(QColor(0, 0, 0, 128), 2));
            painter.setBrush(QColor(255, 255, 255, 191));
            painter.drawEllipse(mark.from, 18.75, 18.75);
            // A grip whose two points coincide has no direction; it is drawn as if it moved
            // vertically, which also avoids dividing by zero. Its three lines lie across the way.
            const QPointF along = length > 0 ? way / length : QPointF(0, 1), across(along.y(), -along.x());
            painter.setPen(QPen(QColor(110, 110, 116), 2, Qt::SolidLine, Qt::RoundCap));
            for (const int line : {-1, 0, 1}) painter.drawLine(mark.from + 5 * line * along - 8 * across, mark.from + 5 * line * along + 8 * across);
        } else if (mark.kind == SceneMark::Level) {
            painter.setPen(QPen(accent, 2, Qt::DashLine));
            painter.drawLine(mark.from, mark.to);
        } else if (length > 0) {
            painter.setPen(QPen(line, 1.5));
            painter.drawLine(mark.from, mark.to);
            painter.setPen(Qt::NoPen);
            painter.setBrush(line);
            const QPointF along = way / length, across(along.y(), -along.x());
            // `back` points from each tip into the line, so the same formula makes both heads, 10
            // points long and 12 wide.
            for (auto [tip, back] : {std::pair{mark.from, along}, {mark.to, -along}}) {
                const QPointF head[] = {tip, tip + 10 * back + 6 * across, tip + 10 * back - 6 * across};
                painter.drawConvexPolygon(head, 3);
            }
        }
    }
    for (const SceneMark& mark : marks) {   // above all lines
        const QRectF place = labelPlace(mark);
        if (place.isEmpty()) continue;
        painter.setOpacity(mark.opacity);
        painter.setPen(Qt::NoPen);
        painter.setBrush(mark.kind == SceneMark::Measurement ? accent : label);
        painter.drawRoundedRect(place, place.height() / 2, place.height() / 2);
        QRectF words = place.adjusted(12, 0, 0, 0);
        painter.setPen(mark.letterColor);
        if (!mark.letter.isEmpty()) {
            painter.drawText(words, Qt::AlignLeft | Qt::AlignVCenter, mark.letter);
            words.setLeft(words.left() + QFontMetricsF(font).horizontalAdvance(mark.letter + gap));
        }
        painter.setPen(mark.kind == SceneMark::Measurement ? QColor(Qt::white) : text);
        painter.drawText(words, Qt::AlignLeft | Qt::AlignVCenter, mark.text);
    }
}
