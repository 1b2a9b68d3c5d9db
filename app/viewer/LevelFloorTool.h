#pragma once

#include "app/storage/FloorLevel.h"
#include "app/viewer/GeneralTool.h"
#include "platform/scene/Scene.h"

#include <QObject>

#include <functional>
#include <memory>

/// Shows a scan turned level on a grid. From the front or the side a drag or the wheel tilts it against a level line;
/// otherwise the view is free. Nothing is stored before "Save".
class LevelFloorTool : public QObject, public GeneralTool {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(int side READ side NOTIFY changed)
    Q_PROPERTY(QString angle READ angle NOTIFY changed)
public:
    enum View { Free = -1, FromFront, FromSide };

    /// Tells the move that the user saved, and closes the tool if it worked out.
    using Save = std::function<void(const ScanMove& level)>;

    /// `textured`: the node shows the textured model, which an editor may have moved.
    LevelFloorTool(const FloorLevel& floor, view3d::NodePtr modelNode, bool textured, Save save);
    ~LevelFloorTool() override;

    void start(OVSCNView& view) override;
    bool gesture(const view3d::Gesture& gesture) override;
    void finish() override { cancel(); }
    ToolBottomBar* toolbar() const override { return toolbar_.get(); }
    std::vector<SceneMark> marks() const override;
    QString view() const override { return "LevelFloorView"; }
    QObject* model() override { return this; }

    int side() const { return side_; }
    QString angle() const;                       ///< how far the user tilted it
    ScanMove level() const { return floor_.move(tilt_, textured_); }
    /// The camera flies there in half a second; the side that it is on already lets it go again.
    Q_INVOKABLE void sideTapped(int side);
    Q_INVOKABLE void wheelMoved(double delta);   ///< a point of the wheel is a twentieth of a degree
    void autoTapped();                           ///< back to the floor as it was found
    void cancel();
    /// After a save: takes the guides away.
    void close();

Q_SIGNALS:
    void changed();

private:
    void turnOnScreen(float clockwise);
    void place();
    /// The camera goes along with the floor, so that the scan stays in view.
    void lift(float height);
    void flyTo(const Eigen::Matrix4f& pose);
    void arrive();
    void leaveSide();

    FloorLevel floor_;
    view3d::NodePtr modelNode_, grid_;
    bool textured_;
    Eigen::Vector3f middle_;                     ///< of the level floor, which tilts turn about
    Eigen::Matrix4f placeBefore_, cameraBefore_;
    Save save_;
    OVSCNView* sceneView_ = nullptr;
    std::unique_ptr<ToolBottomBar> toolbar_;
    Eigen::Quaternionf tilt_ = Eigen::Quaternionf::Identity();
    int side_ = Free;
    Eigen::Matrix4f target_;                     ///< of the camera's flight
    bool flying_ = false;
};
