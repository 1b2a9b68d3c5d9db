/*
 * Copies a cloud into the float arrays of an observer's frame, keeping the order of its points; a
 * cloud without normals or colours leaves those arrays empty.
 */
#include "core/mvicp/ShownCloud.h"

#include <open3d/geometry/PointCloud.h>

namespace mvicp {

ShownFrame shownFrame(int index, const Eigen::Matrix4f& worldFromCamera, const open3d::geometry::PointCloud& cloud) {
    ShownFrame shown{.index = index, .worldFromCamera = worldFromCamera, .points = {}, .normals = {}, .colours = {}};
    for (const auto& point : cloud.points_) shown.points.push_back(point.cast<float>());
    for (const auto& normal : cloud.normals_) shown.normals.push_back(normal.cast<float>());
    for (const auto& colour : cloud.colors_) shown.colours.push_back(colour.cast<float>());
    return shown;
}

}
