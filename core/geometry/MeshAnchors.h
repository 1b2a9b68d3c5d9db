#pragma once

#include "core/base/Job.h"
#include "core/geometry/SaveAnchorReturnInfo.h"

#include <Eigen/Core>
#include <cstdint>
#include <string>
#include <vector>

/// A piece of the room as the AR session sees it, in coordinates of its own.
struct MeshAnchor {
    Eigen::Matrix4f transform = Eigen::Matrix4f::Identity();  ///< world from anchor
    std::vector<float> vertices;                              ///< x, y, z per vertex
    std::vector<uint32_t> faces;                              ///< three vertex numbers per triangle
};

/// Writes all anchors into one OBJ file in world coordinates. With `centerMesh` the floor comes to
/// y = 0 and the middle over the origin; the result's `offset` tells how far that moved the vertices.
/// `job` has the reason of a failure.
SaveAnchorReturnInfo saveMeshAnchors(const std::vector<MeshAnchor>& anchors, const std::string& path, bool centerMesh, const Job& job = {});
