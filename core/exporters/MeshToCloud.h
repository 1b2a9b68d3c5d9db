#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"
#include "core/geometry/ColorCloud.h"
#include "core/geometry/SimpleObjMesh.h"

#include <Eigen/Core>
#include <filesystem>

struct PointCloudExportOptions {
    bool colorsCommaSeparated = false;  ///< ".xyz" as x,y,z,r,g,b
    bool colorsSpaceSeparated = false;  ///< ".xyz" as x y z r g b
    bool geoReferenced = false;         ///< ".las" as longitude, latitude, height, from the GPS fixes of the mesh's folder
    Eigen::Matrix4f transform = Eigen::Matrix4f::Identity();   ///< moves the mesh before, for instance an edited one to its true place
};

/// Scatters points over a mesh, one for every square of `voxelSize` metres, and writes them in the format that the
/// extension names: ply, pcd, xyz, e57, pts or las, in small letters. Without a texture file all points are black.
Result<void> convert_mesh_to_cloud(const std::filesystem::path& obj, const std::filesystem::path& texture, const std::filesystem::path& output,
                                   float voxelSize, PointCloudExportOptions options, const Job& job = {});

/// Writes a cloud likewise; `scanFolder` is where a geo-referenced one finds its GPS fixes. An empty cloud makes
/// an ".xyz" or ".pts" file and is a failure otherwise.
Result<void> saveCloud(const ColorCloud& cloud, const std::filesystem::path& output, PointCloudExportOptions options,
                       const std::filesystem::path& scanFolder);
