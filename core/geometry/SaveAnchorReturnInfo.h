#pragma once

#include <Eigen/Core>
#include <cstdint>

/// What every operation that writes a mesh tells its caller.
struct SaveAnchorReturnInfo {
    Eigen::Vector3f offset = Eigen::Vector3f::Zero();  ///< translation reported with the written vertices
    uint64_t numVerts = 0;       ///< of the mesh that was written
    uint64_t numFaces = 0;
    uint64_t inputNumVerts = 0;  ///< of the mesh as loaded, where the operation records them
    uint64_t inputNumFaces = 0;
    int32_t success = 0;         ///< 1 when the output file was written
};
