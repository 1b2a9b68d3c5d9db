#include "core/geometry/SimpleCloud.h"

#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/geometry/PlyFile.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <open3d/geometry/KDTreeSearchParam.h>
#include <open3d/geometry/PointCloud.h>
#include <open3d/io/PointCloudIO.h>

namespace {
constexpr size_t largeCloud = 500'000;   // points

/// Points of a dense cloud share the normal of their cube of 4 cm: one for each takes minutes, and looks the same.
void estimateNormals(open3d::geometry::PointCloud& cloud) {
    const open3d::geometry::KDTreeSearchParamHybrid neighbours(0.09, 30);
    if (cloud.points_.size() <= largeCloud) {
        cloud.EstimateNormals(neighbours);
        return;
    }
    constexpr double cube = 0.04;
    const Eigen::Vector3d corner = cloud.GetMinBound();
    std::vector<std::pair<std::array<uint32_t, 3>, uint32_t>> order(cloud.points_.size());
    parallelFor(order.size(), [&](size_t i) {
        const Eigen::Vector3d place = ((cloud.points_[i] - corner) / cube).cwiseMin(4e9);
        order[i] = {{uint32_t(place.x()), uint32_t(place.y()), uint32_t(place.z())}, uint32_t(i)};
    }, 4096);
    std::sort(order.begin(), order.end());
    open3d::geometry::PointCloud middles;
    std::vector<uint32_t> cubeOf(order.size());
    for (size_t begin = 0, end = 0; begin < order.size(); begin = end) {
        Eigen::Vector3d sum = Eigen::Vector3d::Zero();
        for (; end < order.size() && order[end].first == order[begin].first; ++end) {
            sum += cloud.points_[order[end].second];
            cubeOf[order[end].second] = uint32_t(middles.points_.size());
        }
        middles.points_.push_back(sum / double(end - begin));
    }
    middles.EstimateNormals(neighbours);
    cloud.normals_.resize(cloud.points_.size());
    parallelFor(cubeOf.size(), [&](size_t i) { cloud.normals_[i] = middles.normals_[cubeOf[i]]; }, 4096);
}
}

Result<void> SimpleCloud::loadCloud(const std::filesystem::path& path, bool estimateNormals, bool voxelDownsample) {
    *this = {};
    open3d::geometry::PointCloud cloud;
    const Failure unreadable{"\"" + path.string() + "\" can't be read as a point cloud"};
    try {
        if (!std::filesystem::exists(path)) return Failure{"There is no \"" + path.string() + "\""};
        if (path.extension() == ".ply") {
            auto read = readPly(path);
            if (!read) return read.failure();
            cloud.points_ = std::move(read->points), cloud.normals_ = std::move(read->normals), cloud.colors_ = std::move(read->colors);
            cloud.RemoveNonFinitePoints();
        } else if (!open3d::io::ReadPointCloud(path.string(), cloud, {"auto", true, true, false})) {
            return unreadable;
        }
        logFormat(" o3d cloud %zu points ", cloud.points_.size());
        if (cloud.HasNormals()) logLine("has normals");
        if (cloud.HasColors()) logLine("has colors");
        if (voxelDownsample && !cloud.IsEmpty()) {
            const size_t before = cloud.points_.size();
            cloud = *cloud.VoxelDownSample(0.01);
            logFormat(" --> DS to o3d cloud to %zu points from %zu ", cloud.points_.size(), before);
        }
        if (!cloud.IsEmpty() && (estimateNormals || !cloud.HasNormals()))
            ::estimateNormals(cloud);
    } catch (const std::exception& error) {
        logFormat("[cloud] %s", error.what());
        return unreadable;
    }
    points_ = std::move(cloud.points_);
    if (cloud.normals_.size() == points_.size()) normals_ = std::move(cloud.normals_);
    if (cloud.colors_.size() == points_.size()) colors_ = std::move(cloud.colors_);
    Eigen::Vector3d sum = Eigen::Vector3d::Zero();
    for (const Eigen::Vector3d& point : points_) sum += point;
    if (!points_.empty()) centroid_ = (sum / double(points_.size())).cast<float>();
    return {};
}

Result<void> SimpleCloud::save(const std::filesystem::path& path) const {
    // The library takes a full disk for a success.
    if (path.extension() == ".ply") return writePly(path, points_, hasNormals() ? normals_ : decltype(normals_)(), hasColors() ? colors_ : decltype(colors_)());
    open3d::geometry::PointCloud cloud(points_);
    cloud.normals_ = normals_, cloud.colors_ = colors_;
    auto unwritten = [&](const std::string& reason) { return Failure{"Can't write \"" + path.string() + "\": " + reason}; };
    try {
        // The library chooses the format by the name, so it writes a file of that name elsewhere.
        TemporaryFolder folder(std::filesystem::absolute(path).parent_path());
        const auto written = folder.path() / path.filename();
        errno = 0;
        if (!open3d::io::WritePointCloud(written.string(), cloud)) return unwritten(errno ? std::strerror(errno) : "no such format");
        std::filesystem::rename(written, path);
    } catch (const std::filesystem::filesystem_error& error) {
        return unwritten(error.code().message());
    } catch (const std::exception& error) {
        return unwritten(error.what());
    }
    return {};
}

void SimpleCloud::transform(const Eigen::Matrix4f& transform) {
    const Eigen::Matrix3d turn = transform.topLeftCorner<3, 3>().cast<double>();
    const Eigen::Vector3d offset = transform.col(3).head<3>().cast<double>();
    for (Eigen::Vector3d& point : points_) point = turn * point + offset;
    for (Eigen::Vector3d& normal : normals_) normal = turn * normal;
}
