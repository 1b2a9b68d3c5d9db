#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"
#include "core/geometry/SaveAnchorReturnInfo.h"

#include <filesystem>
#include <vector>

struct SimpleObjMesh;
struct PlyContent;

/// Makes a mesh of a PLY cloud in metres, y up: evened out, closed where there are points, and simplified to a fifth.
/// A cloud without normals gets estimated ones. The reconstruction itself can't be cancelled; on one thread, so that
/// the same cloud gives the same mesh. After a failure an earlier file stays.
Result<SaveAnchorReturnInfo> ConvertCloudToMesh(const std::filesystem::path& cloud, const std::filesystem::path& mesh, const Job& job = {});

/// The same before it is simplified. The points need normals.
Result<SimpleObjMesh> poisson_mesh_from_cloud(const PlyContent& cloud, const Job& job = {});

/// Whether it has normals that say anything.
bool hasUsefulNormals(const PlyContent& cloud);

/// Gives the points normals that look out of the surface, to the cameras near them. Where none are known, neighbours
/// agree and the lowest level surface looks up.
void estimateCloudNormals(PlyContent& cloud, const std::vector<Eigen::Vector3d>& cameras = {});
