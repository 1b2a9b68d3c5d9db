#pragma once

#include "app/viewer/GeneralTool.h"

#include <QPointF>

#include <memory>
#include <optional>
#include <vector>

/// One point-to-point measurement, in world coordinates.
struct LineSegmentMeasurement {
    Eigen::Vector3f start;
    std::optional<Eigen::Vector3f> end;  ///< empty until the second tap
    bool inMillimetres = false;          ///< shoe sizes lie closer together than whole centimetres tell

    float length() const { return end ? (*end - start).norm() : 0; }
    std::string lengthText() const;
};

/// Measures between two tapped points of the model. Finished measurements stay in `measures`,
/// which belongs to the screen and ends with it.
class MeasureTool : public GeneralTool {
public:
    MeasureTool(std::vector<LineSegmentMeasurement>& measures, std::function<void()> changed);

    void start(OVSCNView& view) override;
    bool gesture(const view3d::Gesture& gesture) override;
    void finish() override;
    void back() override;   ///< a point without its second one goes first
    ToolBottomBar* toolbar() const override { return toolbar_.get(); }

private:
    void clearAll();
    void sceneTapped(const Eigen::Vector2f& point);
    bool unfinished() const { return !measures_.empty() && !measures_.back().end; }

    std::vector<LineSegmentMeasurement>& measures_;
    std::function<void()> changed_;
    std::unique_ptr<ToolBottomBar> toolbar_;
    OVSCNView* sceneView_ = nullptr;
};
