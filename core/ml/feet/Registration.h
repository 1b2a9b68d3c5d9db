#pragma once

#include "core/base/Job.h"

#include <Eigen/Core>
#include <vector>

/// Bends a placed template onto the vertices of a scanned mesh. Its points keep their number and order, and stay in single
/// precision. Without vertices near it the template stays as it is; a cancelled run leaves it bent halfway.
void nricp_align(std::vector<Eigen::Vector3d>& points, const std::vector<Eigen::Vector3d>& normals, const std::vector<float>& targetPositions, const Job& job = {});
