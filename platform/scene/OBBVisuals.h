#pragma once

#include "core/geometry/OrientedBoundingBox.h"
#include "platform/scene/Nodes.h"
#include "platform/scene/OVSCNView.h"

#include <array>
#include <functional>
#include <memory>
#include <string>

class DimensionOverlayView;

/// Draws a box as twelve lines that keep their thickness on the screen. The owner adds `linesNode` to the scene.
class OBBVisuals {
public:
    enum class OBBVisualState { viewing, editing };   ///< editing: green, and seen through the model

    explicit OBBVisuals(std::shared_ptr<const OrientedBoundingBox> obb) : obb(std::move(obb)) {}

    const std::shared_ptr<const OrientedBoundingBox> obb;
    view3d::NodePtr linesNode;
    std::shared_ptr<DimensionOverlayView> dimensionOverlay;

    /// Makes the lines and follows the camera of `view` for as long as this object lives.
    void build(OVSCNView& view);
    /// Moves the lines and dimensions onto the box's corners.
    void update();
    void updateScaleForCamera(bool isOrthographic, const Eigen::Vector3f& position, float scale);
    void applyDefaultColors();
    OBBVisualState visualState() const { return state_; }
    void setVisualState(OBBVisualState state);
    bool isHidden() const { return hidden_; }
    void setHidden(bool hidden);

private:
    std::vector<std::shared_ptr<SKLine>> lines_;
    OBBVisualState state_ = OBBVisualState::viewing;
    bool hidden_ = false;
    float lineOpacity_ = 0.7f, lineRadius_ = 0.003f;
    std::shared_ptr<void> subscription_;
};

/// The three dimensions of a box, each beside what the picture shows of the edge that suits the camera best.
/// It only reckons; the window draws.
class DimensionOverlayView {
public:
    struct Dimension {
        std::string letter, length;        ///< "W", "0.85 m"
        view3d::Color letterColor;
        Eigen::Vector2f from{0, 0}, to{0, 0}, middle{0, 0};   ///< points of the view; the label is centred on the middle
        float alpha = 0;                   ///< of line and label
    };

    /// `formatLength` writes metres as the user wants them.
    DimensionOverlayView(std::weak_ptr<const OrientedBoundingBox> obb, std::function<std::string(float)> formatLength);

    void updateLabels();                       ///< after the box changed
    void layout(const OVSCNView& view);        ///< after the camera moved
    bool isHidden = false;
    const std::array<Dimension, 3>& dimensions() const { return dimensions_; }   ///< width, length, height

private:
    std::weak_ptr<const OrientedBoundingBox> obb_;
    std::function<std::string(float)> formatLength_;
    std::array<Dimension, 3> dimensions_;
};
