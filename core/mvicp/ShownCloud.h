#pragma once

#include "core/mvicp/Observer.h"

namespace open3d::geometry { class PointCloud; }

namespace mvicp {

/// A cloud in the camera's axes as an observer gets it.
ShownFrame shownFrame(int index, const Eigen::Matrix4f& worldFromCamera, const open3d::geometry::PointCloud& cloud);

}
