#pragma once

#include "app/maps/MapContent.h"
#include "app/maps/MapTiles.h"

#include <QElapsedTimer>
#include <QPointer>
#include <QQuickPaintedItem>
#include <QVariantAnimation>

/// A map that is moved by drag, wheel, pinch, double click and keys. All its pins stay visible: those at one place
/// lean apart, and a click on them fans them out.
/// Use it through MapArea.qml, which adds buttons and the callout.
class MapItem : public QQuickPaintedItem {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(MapContent* content READ content WRITE setContent NOTIFY contentChanged)
    Q_PROPERTY(bool dark MEMBER dark_ NOTIFY moved)
    Q_PROPERTY(bool embedded MEMBER embedded_)                ///< in a list, which keeps the wheel for itself
    Q_PROPERTY(double animationTime MEMBER animationTime_)    ///< ms
    Q_PROPERTY(bool canOpen READ canOpen NOTIFY selectedChanged)
    Q_PROPERTY(QString selectedTitle READ selectedTitle NOTIFY selectedChanged)
    Q_PROPERTY(QUrl selectedPicture READ selectedPicture NOTIFY selectedChanged)
    Q_PROPERTY(QPointF selectedHead READ selectedHead NOTIFY moved)   ///< where the selected pin's top appears
    Q_PROPERTY(QString gridText READ gridText NOTIFY moved)   ///< how wide a square of the grid is; empty without one
    Q_PROPERTY(QString credit READ credit NOTIFY moved)
    Q_PROPERTY(bool wantsTiles READ wantsTiles NOTIFY moved)  ///< no server for pictures of the ground is set
    Q_PROPERTY(bool settled READ settled)                     ///< nothing is being drawn or fetched
public:
    explicit MapItem(QQuickItem* parent = nullptr);

    MapContent* content() const { return content_; }
    void setContent(MapContent* content);
    const MapCamera& camera() const { return camera_; }
    /// Where a pin's head appears.
    QPointF headOf(int pin);

    Q_INVOKABLE void showAll();
    Q_INVOKABLE void zoomBy(double steps);
    Q_INVOKABLE void openSelected();
    /// Moves the map until a part of the view, such as a callout, lies within it.
    Q_INVOKABLE void makeRoom(double x, double y, double width, double height);

    bool canOpen() const { return selected() != nullptr; }
    QString selectedTitle() const { return selected() ? selected()->title : QString(); }
    QUrl selectedPicture() const { return selected() ? selected()->picture : QUrl(); }
    QPointF selectedHead();
    QString gridText() const;
    QString credit() const;
    bool wantsTiles() const;
    Q_INVOKABLE void showSettings();
    bool settled() const { return !drawing_ && !animation_.state() && !tiles_.busy() && ground_.camera.size.width() > 1; }

    void paint(QPainter* painter) override;

Q_SIGNALS:
    void contentChanged();
    void selectedChanged();
    void moved();

protected:
    void geometryChange(const QRectF& now, const QRectF& before) override;
    void itemChange(ItemChange change, const ItemChangeData& data) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseUngrabEvent() override { pressed_.clear(); }
    void touchEvent(QTouchEvent* event) override;
    void touchUngrabEvent() override { pressed_.clear(); }
    void wheelEvent(QWheelEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    /// A pin as it appears.
    struct Mark {
        QPointF tip;
        int lean = 0;         ///< degrees clockwise
        int group = -1;       ///< of the pins that share its place; -1 when it is alone
    };
    struct Ground {
        QImage image;
        MapCamera camera;
        bool dark = false, tiled = false;
    };

    const MapPin* selected() const { return content_ ? content_->selectedPin() : nullptr; }
    void changeCamera(const MapCamera& camera);
    void animateTo(MapCamera camera);
    MapCamera overview() const;
    void drawGround();
    /// Views ask for places within the signal, before any slot of the map's own runs.
    void tellMoved() { arranged_ = false; Q_EMIT moved(); }
    void arrange();
    int pinAt(QPointF point);
    void fanOut(std::vector<int> pins);
    void tap(QPointF point);
    /// Fingers or the mouse now touch these points.
    void touch(const QList<QPointF>& points);
    void drawPicture(QPainter& painter);
    void drawRoute(QPainter& painter) const;
    void drawPins(QPainter& painter);

    QPointer<MapContent> content_;
    MapCamera camera_;
    bool dark_ = false, embedded_ = false, untouched_ = true;
    double animationTime_ = 0;
    Ground ground_;
    bool drawing_ = false, outdated_ = true;
    MapTiles tiles_;
    QVariantAnimation animation_;
    std::vector<QPointF> places_;       ///< of the pins, on the map
    std::vector<Mark> marks_;
    std::vector<std::vector<int>> groups_;
    bool arranged_ = false;
    std::vector<int> fanned_;           ///< pins around the place that they share
    std::vector<QImage> picture_;       ///< the content's, each half as large as the one before
    QList<QPointF> pressed_;
    QPointF pressedAt_;
    bool still_ = false;                ///< the touch hasn't moved yet
    QPointF tappedAt_;
    QElapsedTimer tapped_;
};
