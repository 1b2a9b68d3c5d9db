#pragma once

#include "platform/scene/Scene.h"
#include "platform/scene/Shapes.h"

/// A straight line between two points of the world, as thick as twice its radius in metres.
class SKLine : public view3d::Node {
public:
    SKLine(const view3d::Color& color, float radius);

    const Eigen::Vector3f& startPos() const { return start_; }
    const Eigen::Vector3f& endPos() const { return end_; }
    void setStartPos(const Eigen::Vector3f& point) { start_ = point, update(); }
    void setEndPos(const Eigen::Vector3f& point) { end_ = point, update(); }
    void setColor(const view3d::Color& color);   ///< the arrow head keeps the colour it was made with
    float radius() const { return radius_; }
    void setRadius(float radius) { radius_ = radius, update(); }
    bool hasEndArrow() const { return hasEndArrow_; }
    void setHasEndArrow(bool shown);
    /// Places the line again, for instance after its parent moved.
    void update();
    void setReadsDepth(bool reads);

private:
    Eigen::Vector3f start_{0, 0, 0}, end_{0, 0, 0};
    view3d::Color color_;
    float radius_;
    bool hasEndArrow_ = false;
    view3d::NodePtr capsuleNode_, endArrowNode_;
};

/// Three lines from the origin along x (red), y (green) and z (blue).
class AxisGrid : public view3d::Node {
public:
    AxisGrid(float radius, float length);
};

/// The pyramid that a camera sees, `size` metres deep, with its picture on the far side.
class SCNFrustrum : public view3d::Node {
public:
    /// `selected` adds axes at the camera.
    SCNFrustrum(const Eigen::Matrix4f& worldFromCamera, view3d::TexturePtr image, bool selected, const view3d::Color& color, float size);
};

/// The frustums of a scan's frames, `size` tenths of their size, with the path of the camera as a green line.
/// `pictures` may hold null pointers, or be shorter.
view3d::NodePtr makeCamerasNode(const std::vector<Eigen::Matrix4f>& worldFromCamera, const std::vector<view3d::TexturePtr>& pictures, float size = 1);

/// A faint ground grid of 1 m cells through the origin, 50 m wide; the x axis is red, the z axis blue.
class GridPlane : public view3d::Node {
public:
    GridPlane();
};

// The scan viewer's display modes.
enum class MeshVizMode { untextured, textured, normals, chartIndex, camIndex, camCounts };

/// Dresses the model, and turns the camera's shade in corners on for `untextured` only. `image` is the texture
/// or the diagnostic picture that the mode shows. Ends wireframe drawing.
void applyVizMode(MeshVizMode mode, view3d::Node& model, view3d::Node& camera, view3d::TexturePtr image);
/// Edges only: in the colours of the texture while `mode` is `textured`, else blue.
void applyWireframe(MeshVizMode mode, view3d::Node& model);
