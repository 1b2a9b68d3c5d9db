#pragma once

#include "core/base/Result.h"
#include "core/geometry/CloudPoints.h"

#include <filesystem>

/// A point cloud as the screens hold it. Metres, y up.
class SimpleCloud {
public:
    SimpleCloud() = default;
    /// Points that aren't finite are left out.
    explicit SimpleCloud(CloudPoints points);
    /// Reads PLY, PCD, PTS, XYZ and their kin by extension; `estimateNormals` replaces those of the file. After a failure the
    /// cloud is empty.
    Result<void> loadCloud(const std::filesystem::path& path, bool estimateNormals = false, bool voxelDownsample = false);
    /// Writes the whole file or nothing, in the format that the extension names.
    Result<void> save(const std::filesystem::path& path) const;
    /// Estimates normals, which takes a while, unless there are some.
    void needNormals();
    /// Evenly picked points, at most so many.
    SimpleCloud thinned(size_t most) const;
    /// Moves points and turns normals; the centroid stays as it was loaded.
    void transform(const Eigen::Matrix4f& transform);

    size_t numPoints() const { return data_.points.size(); }
    bool hasNormals() const { return !data_.normals.empty(); }
    bool hasColors() const { return !data_.colors.empty(); }
    Eigen::Vector3d point(size_t i) const { return data_.point(i); }
    const Eigen::Vector3f& normal(size_t i) const { return data_.normals[i]; }
    const CloudPoints::Color& color(size_t i) const { return data_.colors[i]; }
    const Eigen::Vector3f& cloudCentroid() const { return centroid_; }

private:
    CloudPoints data_;
    Eigen::Vector3f centroid_{0, 0, 0};
};
