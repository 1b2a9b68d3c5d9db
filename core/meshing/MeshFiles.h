#pragma once

#include "core/base/Job.h"
#include "core/geometry/SaveAnchorReturnInfo.h"

#include <string>

// Operations from mesh file to mesh file, OBJ text on both sides. Input and output may be the same file.
// `success` is 0 when anything failed: the output file is then as it was, and `job` has the reason.

/// Merges equal vertices, in place; the second also adds `offset` to every vertex.
SaveAnchorReturnInfo UndupeVertsFile(const std::string& path, const Job& job = {});
SaveAnchorReturnInfo UndupeVertsFileWithOffset(const std::string& path, const Eigen::Vector3f& offset, const Job& job = {});

/// Merges equal vertices, then moves each to the mean of itself and its neighbours, `iterations` times.
SaveAnchorReturnInfo SmoothMeshFile(const std::string& input, const std::string& output, int iterations, const Job& job = {});

/// Smooths with OpenMesh's Laplacian, which shrinks less and keeps the vertices as they are numbered.
SaveAnchorReturnInfo SmoothMeshFileOpenMesh(const std::string& input, const std::string& output, int iterations,
                                            const Job& job = {});
