#include "core/geometry/SimpleCloud.h"

#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/geometry/OpenCloud.h"
#include "core/geometry/PlyFile.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <open3d/geometry/KDTreeSearchParam.h>
#include <open3d/io/PointCloudIO.h>
#include <tbb/parallel_sort.h>

using open3d::geometry::PointCloud;

namespace {
constexpr size_t largeCloud = 500'000;   // points

/// Points of a dense cloud share the normal of their cube of 4 cm: one for each takes minutes, and looks the same.
void estimateNormals(CloudPoints& cloud) {
    const open3d::geometry::KDTreeSearchParamHybrid neighbours(0.09, 30);
    if (cloud.points.size() <= largeCloud) {
        PointCloud open = openCloud(cloud);
        open.EstimateNormals(neighbours);
        for (const Eigen::Vector3d& normal : open.normals_) cloud.normals.push_back(normal.cast<float>());
        return;
    }
    Eigen::Vector3f corner = cloud.points[0];
    for (const Eigen::Vector3f& point : cloud.points) corner = corner.cwiseMin(point);
    std::vector<std::pair<std::array<uint32_t, 3>, uint32_t>> order(cloud.points.size());
    parallelFor(order.size(), [&](size_t i) {
        const Eigen::Vector3d place = ((cloud.points[i] - corner).cast<double>() / 0.04).cwiseMin(4e9);
        order[i] = {{uint32_t(place.x()), uint32_t(place.y()), uint32_t(place.z())}, uint32_t(i)};
    }, 4096);
    tbb::parallel_sort(order.begin(), order.end());
    std::vector<size_t> ends;
    PointCloud middles;
    for (size_t begin = 0, end = 0; begin < order.size(); begin = end) {
        Eigen::Vector3d sum = Eigen::Vector3d::Zero();
        for (; end < order.size() && order[end].first == order[begin].first; ++end) sum += cloud.points[order[end].second].cast<double>();
        middles.points_.push_back(sum / double(end - begin));
        ends.push_back(end);
    }
    middles.EstimateNormals(neighbours);
    cloud.normals.resize(cloud.points.size());
    parallelFor(ends.size(), [&](size_t cube) {
        const Eigen::Vector3f normal = middles.normals_[cube].cast<float>();
        for (size_t i = cube ? ends[cube - 1] : 0; i < ends[cube]; ++i) cloud.normals[order[i].second] = normal;
    }, 256);
}
}

SimpleCloud::SimpleCloud(CloudPoints points) : data_(std::move(points)) {
    data_.dropNonFinite();
    if (data_.points.empty()) return;
    Eigen::Vector3d sum = Eigen::Vector3d::Zero();
    for (const Eigen::Vector3f& point : data_.points) sum += point.cast<double>();
    centroid_ = (data_.origin + sum / double(data_.points.size())).cast<float>();
}

Result<void> SimpleCloud::loadCloud(const std::filesystem::path& path, bool estimateNormals, bool voxelDownsample) {
    *this = {};
    CloudPoints cloud;
    const Failure unreadable{"\"" + path.string() + "\" can't be read as a point cloud"};
    try {
        if (!std::filesystem::exists(path)) return Failure{"There is no \"" + path.string() + "\""};
        if (path.extension() == ".ply") {
            auto read = readPly(path);
            if (!read) return read.failure();
            cloud = std::move(*read);
        } else {
            PointCloud open;
            if (!open3d::io::ReadPointCloud(path.string(), open, {"auto", true, true, false})) return unreadable;
            cloud = ownCloud(open);
        }
        logFormat(" o3d cloud %zu points ", cloud.points.size());
        if (!cloud.normals.empty()) logLine("has normals");
        if (!cloud.colors.empty()) logLine("has colors");
        if (voxelDownsample) {
            const size_t before = cloud.points.size();
            cloud.dropNonFinite();
            cloud = ownCloud(*openCloud(cloud).VoxelDownSample(0.01));
            logFormat(" --> DS to o3d cloud to %zu points from %zu ", cloud.points.size(), before);
        }
        if (estimateNormals) cloud.normals = {};
        *this = SimpleCloud(std::move(cloud));
        if (estimateNormals) needNormals();
    } catch (const std::exception& error) {
        logFormat("[cloud] %s", error.what());
        return unreadable;
    }
    return {};
}

Result<void> SimpleCloud::save(const std::filesystem::path& path) const {
    // The library takes a full disk for a success.
    if (path.extension() == ".ply") return writePly(path, data_);
    const PointCloud cloud = openCloud(data_);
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

void SimpleCloud::needNormals() {
    if (numPoints() && !hasNormals()) estimateNormals(data_);
}

SimpleCloud SimpleCloud::thinned(size_t most) const {
    const size_t step = std::max<size_t>(1, (numPoints() + most - 1) / most);
    SimpleCloud some;
    some.data_.origin = data_.origin, some.centroid_ = centroid_;
    for (size_t i = 0; i < numPoints(); i += step) {
        some.data_.points.push_back(data_.points[i]);
        if (hasNormals()) some.data_.normals.push_back(data_.normals[i]);
        if (hasColors()) some.data_.colors.push_back(data_.colors[i]);
    }
    return some;
}

void SimpleCloud::transform(const Eigen::Matrix4f& transform) {
    const Eigen::Matrix3d turn = transform.topLeftCorner<3, 3>().cast<double>();
    parallelFor(data_.points.size(), [&](size_t i) { data_.points[i] = (turn * data_.points[i].cast<double>()).cast<float>(); }, 1 << 14);
    for (Eigen::Vector3f& normal : data_.normals) normal = (turn * normal.cast<double>()).cast<float>();
    data_.origin = turn * data_.origin + transform.col(3).head<3>().cast<double>();
    data_.moveOrigin(originNear(data_.origin));
}
