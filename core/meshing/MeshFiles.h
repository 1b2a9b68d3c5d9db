#pragma once

#include "core/base/Job.h"
#include "core/geometry/SaveAnchorReturnInfo.h"

#include <string>

// Operations from mesh file to mesh file, OBJ text on both sides, all in the frame of `editMeshFile`, which merges
// equal vertices first. Input and output may be the same file.

/// Only that, in place; the second also adds `offset` to every vertex.
SaveAnchorReturnInfo UndupeVertsFile(const std::string& path, const Job& job = {});
SaveAnchorReturnInfo UndupeVertsFileWithOffset(const std::string& path, const Eigen::Vector3f& offset, const Job& job = {});

/// Moves each vertex to the mean of itself and its neighbours, `iterations` times.
SaveAnchorReturnInfo SmoothMeshFile(const std::string& input, const std::string& output, int iterations, const Job& job = {});

/// Smooths with OpenMesh's Laplacian, which shrinks less.
SaveAnchorReturnInfo SmoothMeshFileOpenMesh(const std::string& input, const std::string& output, int iterations,
                                            const Job& job = {});
