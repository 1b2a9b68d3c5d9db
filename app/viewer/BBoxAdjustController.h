#pragma once

#include "app/viewer/GeneralTool.h"
#include "core/base/Result.h"
#include "platform/scene/OBBVisuals.h"

#include <QObject>
#include <QVariant>

#include <functional>
#include <memory>
#include <optional>

class DefaultCameraController;

/// Leads the user through the box of a scan in four steps: turn and centre it from above, drag its length and width,
/// then its height from the side, review and save.
class BBoxAdjustController : public QObject, public GeneralTool {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QStringList steps READ steps CONSTANT)
    Q_PROPERTY(int step READ step NOTIFY changed)
    Q_PROPERTY(bool turning READ turning NOTIFY changed)        ///< grid, wheel and direction labels show
    Q_PROPERTY(double wheelAngle READ wheelAngle NOTIFY changed)
public:
    enum AdjustmentStep { Initial = -1, Orientation, LengthWidth, Height, Review };
    using Save = std::function<Result<void>(const OrientedBoundingBox& box)>;

    /// Changes the box in place; cancelling takes all back. `visuals` draw it and outlive the tool. When `save` fails
    /// the tool stays open.
    BBoxAdjustController(std::shared_ptr<OrientedBoundingBox> obb, std::shared_ptr<OBBVisuals> visuals, Save save);

    void start(OVSCNView& view) override;
    bool gesture(const view3d::Gesture& gesture) override;
    void finish() override { cancel(); }
    ToolBottomBar* toolbar() const override { return toolbar_.get(); }
    std::vector<SceneMark> marks() const override;
    QString view() const override { return "BBoxAdjustView"; }
    QObject* model() override { return this; }

    QStringList steps() const { return {"Orientation", "Length & Width", "Height", "Review"}; }
    AdjustmentStep step() const { return currentStep_; }
    bool turning() const { return currentStep_ == Orientation; }
    double wheelAngle() const { return wheelAngle_; }   ///< degrees
    Q_INVOKABLE void stepTapped(int step) { goToStep(AdjustmentStep(step)); }
    void save();
    void cancel();

    /// The handles that can be dragged now, those of the face towards the camera.
    struct Thumb {
        int handle;
        Eigen::Vector2f place, direction;   ///< in the view; the handle moves along the direction
    };
    std::vector<Thumb> visibleFaceHandles() const;

Q_SIGNALS:
    void changed();

private:
    enum class OrientationGesture { None, Rotation, Pan };

    void goToStep(AdjustmentStep step);
    void setCameraForStep();
    void lookAtBox();
    void placeCamera(const Eigen::Matrix4f& pose, float orthographicScale, float widest);
    void alignWidthToView();
    void handlePan(const view3d::Gesture& pan);
    void handleThumbPan(const view3d::Gesture& pan);
    void rotateWithWheel(const view3d::Gesture& pan);
    void handlePinch(const view3d::Gesture& pinch);
    Eigen::Vector3f inWorld(const Eigen::Vector2f& by) const;   ///< a way on the screen in the orthographic view
    void close();

    std::shared_ptr<OrientedBoundingBox> obb_;
    std::shared_ptr<OBBVisuals> visuals_;
    Save save_;
    std::array<Eigen::Vector3f, 8> originalObbPoints_;
    OVSCNView* sceneView_ = nullptr;
    std::unique_ptr<ToolBottomBar> toolbar_;
    AdjustmentStep currentStep_ = Initial;
    OrientationGesture orientationGesture_ = OrientationGesture::None;
    double wheelAngle_ = 0;
    // The thumb that is dragged, with the box and the finger at its beginning.
    std::optional<int> draggedHandle_;
    std::array<Eigen::Vector3f, 8> dragPoints_;
    Eigen::Vector2f dragged_{0, 0};
};
