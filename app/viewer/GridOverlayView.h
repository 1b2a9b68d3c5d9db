#pragma once

#include <QColor>
#include <QQuickPaintedItem>

/// The centre cross, the grid and the wheel with its scale, over a 3D view that is turned below them.
class GridOverlayView : public QQuickPaintedItem {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(double wheelAngle MEMBER wheelAngle_ NOTIFY changed)   ///< degrees, clockwise
    Q_PROPERTY(QColor line MEMBER line_ NOTIFY changed)
    Q_PROPERTY(QColor soft MEMBER soft_ NOTIFY changed)
    Q_PROPERTY(QColor ring MEMBER ring_ NOTIFY changed)
public:
    explicit GridOverlayView(QQuickItem* parent = nullptr);
    void paint(QPainter* painter) override;

Q_SIGNALS:
    void changed();

private:
    double wheelAngle_ = 0;
    QColor line_, soft_, ring_;
};
