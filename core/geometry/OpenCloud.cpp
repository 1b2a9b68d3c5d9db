#include "core/geometry/OpenCloud.h"

#include "core/base/Parallel.h"

namespace {
template <class To, class Convert>
void convert(std::vector<To>& to, size_t count, const Convert& converted) {
    to.resize(count);
    parallelFor(count, [&](size_t i) { to[i] = converted(i); }, 1 << 14);
}
}

open3d::geometry::PointCloud openCloud(const CloudPoints& cloud) {
    open3d::geometry::PointCloud open;
    convert(open.points_, cloud.points.size(), [&](size_t i) { return cloud.point(i); });
    convert(open.normals_, cloud.normals.size(), [&](size_t i) { return cloud.normals[i].cast<double>().eval(); });
    convert(open.colors_, cloud.colors.size(), [&](size_t i) { return (cloud.colors[i].cast<double>() / 255).eval(); });
    return open;
}

CloudPoints ownCloud(const open3d::geometry::PointCloud& open) {
    CloudPoints cloud;
    if (open.IsEmpty()) return cloud;
    cloud.origin = originNear(open.GetCenter());
    convert(cloud.points, open.points_.size(), [&](size_t i) { return (open.points_[i] - cloud.origin).cast<float>().eval(); });
    if (open.HasNormals()) convert(cloud.normals, open.normals_.size(), [&](size_t i) { return open.normals_[i].cast<float>().eval(); });
    if (open.HasColors()) convert(cloud.colors, open.colors_.size(), [&](size_t i) {
        return (open.colors_[i] * 255).cwiseMax(0).cwiseMin(255).array().round().cast<uint8_t>().matrix().eval();
    });
    return cloud;
}
