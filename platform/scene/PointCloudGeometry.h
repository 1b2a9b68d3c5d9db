#pragma once

#include "core/geometry/SimpleCloud.h"
#include "platform/scene/Touch.h"

namespace view3d {

/// The points of a cloud with their normals and colours. They are drawn 1.5 to 7 pixels wide.
GeometryPtr cloudGeometry(const SimpleCloud& cloud);

}

struct PointCloudGeometry {
    view3d::GeometryPtr geometry;    ///< without points when the file can't be read
    bool hasNormals = false, hasColors = false;
    Eigen::Vector3f centroid{0, 0, 0};
};
PointCloudGeometry LoadPointCloudGeometry(const std::filesystem::path& path, bool estimateNormals, bool voxelDownsample);

/// The scan viewer's node of a cloud.
class SCNPointCloud : public SCNTouchableDelegateNode {
public:
    explicit SCNPointCloud(const std::filesystem::path& path);
    Eigen::Vector3f cloudCentroid;
    bool hasNormals, hasColors;
};

/// A cloud that can be shown in several ways. Reading takes time: make it on a worker, add it on the main thread.
/// Touches pass through until a screen allows them.
class SCNSimpleCloud : public SCNTouchableDelegateNode {
public:
    enum class VisualMode { rgb, normals, shiny, shinyGlow, darkGlow };   ///< the last two add to or take from what lies behind

    SCNSimpleCloud(const std::filesystem::path& path, bool estimateNormals, bool voxelDownsample);
    const std::shared_ptr<SimpleCloud> cloud;
    VisualMode vizMode = VisualMode::rgb;        ///< counts once `applyVisualMode` runs
    void applyVisualMode();
    const view3d::Color& colorOverride() const { return tint_; }
    void setColorOverride(const view3d::Color& tint);   ///< of the shiny and glowing modes

private:
    view3d::Color tint_{1, 0, 0};
};
