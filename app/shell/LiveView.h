#pragma once

#include "app/recording/LiveSession.h"
#include "app/shell/Screen.h"

#include <QImage>
#include <QPointF>
#include <QQuickItem>
#include <QSet>


/// A screen with a live picture.
class LiveScreen : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
public:
    using Viewer = capture::Renderer::Viewer;
    /// Who gets the pictures from now on.
    virtual void setViewer(Viewer viewer) = 0;
    /// Pixels of the next pictures.
    virtual void setViewport(ImageSize size) = 0;
    /// The session's newest; null before the first.
    virtual ar::FramePtr currentFrame() const = 0;
    /// Of the sensor whose pictures they are.
    virtual ar::Steering& steering() = 0;

protected:
    /// What the session has to tell or ask.
    static void ask(const std::string& title, const std::string& message, const std::vector<capture::AlertAction>& actions);
};

/// Shows what a LiveScreen's sensor sees, with what was captured drawn over it, and lays hands on the sensor:
/// dragging looks around, two fingers or W A S D and the arrow keys walk, Q and E or the wheel lower and lift it.
/// Keys need the focus, which a press on the picture takes.
class LiveView : public QQuickItem {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(LiveScreen* screen READ screen WRITE setScreen NOTIFY screenChanged)
    Q_PROPERTY(bool full READ full WRITE setFull NOTIFY fullChanged)                    ///< fills the item, and crops; else the whole picture shows
    Q_PROPERTY(QRectF picture READ picture NOTIFY pictureChanged)                       ///< where all of it lies on the item, or beyond
    Q_PROPERTY(bool hasPicture READ hasPicture NOTIFY pictureChanged)
    Q_PROPERTY(double picturesPerSecond READ picturesPerSecond NOTIFY rateChanged)      ///< new ones, of the last second
public:
    enum Gesture { Look = 1, Walk = 2, Lift = 4 };
    Q_ENUM(Gesture)
    explicit LiveView(QQuickItem* parent = nullptr);
    ~LiveView() override;

    LiveScreen* screen() const { return screen_; }
    void setScreen(LiveScreen* screen);
    bool full() const { return full_; }
    void setFull(bool full);
    QRectF picture() const;
    bool hasPicture() const { return !image_.isNull(); }
    double picturesPerSecond() const { return rate_; }

Q_SIGNALS:
    void screenChanged();
    void fullChanged();
    void pictureChanged();
    void rateChanged();
    void doubleTapped();
    void pictureShown(double time);   ///< of a frame of that time on the session's clock
    void steered(LiveView::Gesture gesture);   ///< with each touch of a key, mouse or finger

protected:
    QSGNode* updatePaintNode(QSGNode* old, UpdatePaintNodeData*) override;
    void geometryChange(const QRectF& now, const QRectF& before) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent*) override { Q_EMIT doubleTapped(); }
    void wheelEvent(QWheelEvent* event) override;
    void touchEvent(QTouchEvent* event) override;
    void touchUngrabEvent() override { letGo(); }
    void keyPressEvent(QKeyEvent* event) override { key(event, true); }
    void keyReleaseEvent(QKeyEvent* event) override { key(event, false); }
    void focusOutEvent(QFocusEvent*) override { letGo(); }

private:
    void watch();
    void resize();
    void show(QImage image, double time);
    void key(QKeyEvent* event, bool down);
    void look(QPointF moved);
    void letGo();
    ar::Steering& steering() { return screen_->steering(); }

    QPointer<LiveScreen> screen_;
    std::shared_ptr<bool> watching_;   ///< shared with the pictures on their way
    QImage image_;
    bool full_ = false, fresh_ = false;
    double shape_ = 0;                 ///< of the sensor's picture: width by height
    QSet<int> keys_;
    QPointF last_, began_;
    double spread_ = 0;                ///< between two fingers, when they came down
    int pictures_ = 0;
    double rate_ = 0, counted_ = 0;
};
