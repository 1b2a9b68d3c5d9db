#pragma once

#include <QElapsedTimer>
#include <QQuickPaintedItem>

/// The jog wheel of the tools: turning it nudges a position, an angle or a size. WheelControlView.qml is it with its shadow.
///
///     WheelControlView { onWheelMoved: delta => page.tool.wheelMoved(delta) }
///
/// A drag tells its steps in points, positive to the right. A short tap near an end, a notch of the mouse wheel
/// and an arrow key each tell -1 or 1. The keys work wherever the focus is, unless a control there needs them.
class WheelControl : public QQuickPaintedItem {
    Q_OBJECT
    QML_ELEMENT
public:
    explicit WheelControl(QQuickItem* parent = nullptr);
    void paint(QPainter* painter) override;
    Q_INVOKABLE void move(double delta);   ///< as if a hand had turned it

Q_SIGNALS:
    void wheelMoved(double delta);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void itemChange(ItemChange change, const ItemChangeData& data) override;

private:
    float offsetX_ = 0;          ///< all of its travel; the ticks follow it
    double lastX_ = 0;
    int notches_ = 0;            ///< of the mouse wheel, in eighths of a degree that make no whole notch yet
    QElapsedTimer touchDown_;
};
