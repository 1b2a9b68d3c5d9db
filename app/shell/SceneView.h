#pragma once

#include "app/shell/SceneMark.h"
#include "app/shell/Screen.h"
#include "platform/scene/GestureRecognizer.h"
#include "platform/scene/OVSCNView.h"

#include <QImage>
#include <QPointF>
#include <QQuickItem>
#include <QTimer>

/// A screen with a 3D view. It owns scene and camera and needs neither window nor graphics card.
class SceneScreen : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QVariantList cameraButtons READ cameraButtons CONSTANT)   ///< {title, color}, for CameraControlView.qml
public:
    SceneScreen();

    OVSCNView sceneView;

    /// What fingers and mouse do on the view. The camera controller and touchable nodes get it unless a screen takes it.
    virtual void gesture(const view3d::Gesture& gesture) { sceneView.handle(gesture); }

    /// What is drawn over the next picture, for the camera as it stands now. Emit `sceneChanged` when it changed otherwise.
    virtual std::vector<SceneMark> marks() const { return {}; }

    QVariantList cameraButtons() const;
    /// Moves the camera as that button says.
    Q_INVOKABLE virtual void cameraButtonTapped(int button);
    /// What the buttons show: all there is, or the model.
    virtual const view3d::Node& cameraTarget() const { return *sceneView.scene->root; }

    /// A point of the world in the view, for marks; negative infinity for one behind the camera.
    QPointF place(const Eigen::Vector3f& world) const;

Q_SIGNALS:
    void sceneChanged();   ///< a new picture is due

private:
    void applyStyle();
};

/// Shows a SceneScreen's newest picture and turns touches, mouse and wheel into its gestures.
class SceneView : public QQuickItem {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(SceneScreen* screen READ screen WRITE setScreen NOTIFY screenChanged)
    Q_PROPERTY(QRectF free READ free WRITE setFree NOTIFY freeChanged)   ///< where labels may stand
    Q_PROPERTY(bool settled READ settled NOTIFY settledChanged)  ///< the newest scene shows in full quality
public:
    explicit SceneView(QQuickItem* parent = nullptr);
    ~SceneView() override;

    SceneScreen* screen() const { return screen_; }
    void setScreen(SceneScreen* screen);
    bool settled() const { return settled_; }
    QRectF free() const { return free_; }
    void setFree(const QRectF& place);
    SceneMarkLook markLook() const;
    const QImage& picture() const { return image_; }

Q_SIGNALS:
    void screenChanged();
    void settledChanged();
    void freeChanged();
    void pictureShown();

protected:
    void updatePolish() override;
    QSGNode* updatePaintNode(QSGNode* old, UpdatePaintNodeData*) override;
    void geometryChange(const QRectF& now, const QRectF& before) override;
    void mousePressEvent(QMouseEvent* event) override { mouse(event); }
    void mouseDoubleClickEvent(QMouseEvent* event) override { mouse(event); }  // the second press comes only here
    void mouseMoveEvent(QMouseEvent* event) override { mouse(event); }
    void mouseReleaseEvent(QMouseEvent* event) override { mouse(event); }
    void mouseUngrabEvent() override { hands_.cancel(); }
    void wheelEvent(QWheelEvent* event) override;
    void touchEvent(QTouchEvent* event) override;
    void touchUngrabEvent() override { hands_.cancel(); }

private:
    void changed();
    void request(bool resting);
    void show(view3d::Picture picture, bool resting, int version);

    void mouse(QMouseEvent* event);
    /// Hands an event to the recognizer; the camera stands still as soon as a finger is there.
    template <class Feed> void feed(Feed feed);

    QPointer<SceneScreen> screen_;
    QMetaObject::Connection link_;
    bool settled_ = false, dirty_ = false, fresh_ = false;
    int version_ = 0;                 // of the scene; a picture knows which one it shows
    QTimer rest_;
    QImage image_;
    QRectF free_;

    view3d::GestureRecognizer hands_;
    QTimer handsDue_;
};
