#pragma once

#include "core/base/Result.h"

#include <Eigen/Core>
#include <filesystem>
#include <vector>

/// A point cloud as the screens hold it. Metres, y up. Normals and colours (0 to 1) exist for every point or for none.
class SimpleCloud {
public:
    /// Reads PLY, PCD, PTS, XYZ and their kin by extension; points that aren't finite are left out. A cloud without
    /// normals gets estimated ones in any case. After a failure the cloud is empty.
    Result<void> loadCloud(const std::filesystem::path& path, bool estimateNormals = false, bool voxelDownsample = false);
    /// Writes the whole file or nothing, in the format that the extension names.
    Result<void> save(const std::filesystem::path& path) const;
    /// Moves points and turns normals; the centroid stays as it was loaded.
    void transform(const Eigen::Matrix4f& transform);

    size_t numPoints() const { return points_.size(); }
    bool hasNormals() const { return !points_.empty() && normals_.size() == points_.size(); }
    bool hasColors() const { return !points_.empty() && colors_.size() == points_.size(); }
    const std::vector<Eigen::Vector3d>& points() const { return points_; }
    const std::vector<Eigen::Vector3d>& normals() const { return normals_; }
    const std::vector<Eigen::Vector3d>& colors() const { return colors_; }
    const Eigen::Vector3f& cloudCentroid() const { return centroid_; }

private:
    std::vector<Eigen::Vector3d> points_, normals_, colors_;
    Eigen::Vector3f centroid_{0, 0, 0};
};
