#pragma once

#include "core/geometry/CloudPoints.h"

#include <open3d/geometry/PointCloud.h>

/// A cloud as the library takes it, in doubles, and back.
open3d::geometry::PointCloud openCloud(const CloudPoints& cloud);
CloudPoints ownCloud(const open3d::geometry::PointCloud& open);
