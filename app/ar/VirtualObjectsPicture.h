#pragma once

#include "app/ar/VirtualObjectsViewController.h"
#include "platform/scene/GestureRecognizer.h"

#include <QTimer>

/// The live picture with placed objects. Hands on an object move it; over one the wheel resizes, with Shift it turns.
/// Beside all objects they steer the sensor, as the keys and the right button do anywhere. A tap there sends the selected object to it.
class VirtualObjectsPicture : public LiveView {
    Q_OBJECT
    QML_ELEMENT
public:
    explicit VirtualObjectsPicture(QQuickItem* parent = nullptr);
    ~VirtualObjectsPicture() override { setScreen(nullptr); }   // while what hears of that is still whole

protected:
    void geometryChange(const QRectF& now, const QRectF& before) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override { mousePressEvent(event); }   // the second press comes only here
    void mouseUngrabEvent() override { cancel(); }
    void wheelEvent(QWheelEvent* event) override;
    void touchEvent(QTouchEvent* event) override;
    void touchUngrabEvent() override { cancel(); }

private:
    VirtualObjectsViewController* place() const { return qobject_cast<VirtualObjectsViewController*>(screen()); }
    /// New fingers or a button came down there.
    void touched(const std::vector<Eigen::Vector2f>& touches);
    template <class Feed> void feed(Feed feed);
    void cancel();

    view3d::GestureRecognizer hands_;
    QTimer handsDue_;
    std::vector<Eigen::Vector2f> touches_;   ///< where the present fingers came down
    bool onObject_ = false;
};
