#pragma once

#include <QColor>
#include <QFont>
#include <QImage>
#include <QPointF>
#include <QRectF>
#include <QString>

#include <vector>

/// A line over a 3D view with a label at its middle.
struct SceneMark {
    enum Kind {
        Measurement,   ///< a strong line between two dots; without a text only the first dot
        Dimension,     ///< a thin line with arrowheads
        Grip,          ///< a thumb to drag at `from`, which moves towards `to` and back
        Level,         ///< a dashed line
    } kind = Measurement;
    QPointF from, to;          ///< in the view's points
    QString text;
    QString letter = {};       ///< before the text, in a colour of its own
    QColor letterColor = {};
    double opacity = 1;
};

/// What marks share.
struct SceneMarkLook {
    QColor line, label, text, accent;
    QFont font;
    QRectF view;
    QRectF free;               ///< where labels may stand: clear of bars and panels

    /// Where the mark's label stands; empty for one without a label, or whose middle is out of sight.
    QRectF labelPlace(const SceneMark& mark) const;
    /// Works on any thread. `scale` is pixels per point.
    void draw(const std::vector<SceneMark>& marks, QImage& picture, double scale) const;
};
