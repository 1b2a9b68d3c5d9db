/*
 * Declares the sphere and plane crop tools, which differ in the numbers they keep and in the
 * guides they show. Each change of a number is followed by an update that brings guides and shader
 * in line with it, and the base class runs the crop itself.
 */
#pragma once

#include "app/editor/BaseEditTool.h"
#include "platform/scene/Nodes.h"

/// Removes what lies inside or outside of a sphere.
class SphereCropTool : public BaseEditTool {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
public:
    SphereCropTool();
    void wheelMoved(double delta) override;

    const Eigen::Vector3f& center() const { return center_; }
    float radius() const { return radius_; }

protected:
    void setupTool() override;
    // Both segments end here. A change from "Inside" to "Outside" matters to the shader, while a
    // change of what the wheel moves leaves the picture as it is.
    void segmentChanged(int) override { updateUniforms(); }
    std::function<void(SimpleMesh&)> crop() const override;
    const char* cropEvent() const override { return "crop_mesh_sphere"; }
    void removeCropPreview() override;

private:
    void updateUniforms();
    Eigen::Vector3f center_{0, 0, 0};
    float radius_ = 1;
    view3d::NodePtr sphereNode_;
};

/// Removes what lies on one side of a plane across an axis. It starts on the floor.
class PlaneCropTool : public BaseEditTool {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
public:
    PlaneCropTool();
    void wheelMoved(double delta) override;
    void resetTapped() override;

    const Eigen::Vector3f& position() const { return position_; }   ///< a point of the plane

protected:
    void setupTool() override;
    void segmentChanged(int) override { updatePlane(); }
    std::function<void(SimpleMesh&)> crop() const override;
    const char* cropEvent() const override { return "crop_mesh_plane"; }
    void removeCropPreview() override;

    int axis() const { return segments[1].current; }
    bool above() const { return segments[0].current == 1; }
    // Needed when the axis or the model's bounds change, as it turns and sizes the square. It ends
    // with `updateUniforms`, which is enough when only the position changes.
    void updatePlane();
    void updateUniforms();
    // All three coordinates are kept, so after a move along X and a switch to Y, going back to X
    // finds the plane where it was.
    Eigen::Vector3f position_{0, 0, 0};
    view3d::NodePtr planeNode_;
    std::shared_ptr<SKLine> planeDirectionLine_;
};
