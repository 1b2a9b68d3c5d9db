#include "core/ml/feet/FloatCloud.h"

#include "core/base/Parallel.h"

#include <Eigen/Eigenvalues>
#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>
#include <nanoflann.hpp>

using Eigen::Matrix3f, Eigen::Vector3f;

void WarpField::applyToPoints(const std::vector<Vector3f>& points, std::vector<Vector3f>& moved) const {
    moved.resize(size());
    for (size_t i = 0; i < size(); ++i) moved[i] = ((*this)[i].topLeftCorner<3, 3>() * points[i] + (*this)[i].topRightCorner<3, 1>()).eval();
}

void WarpField::applyToPointsAndNormals(const FloatCloud& cloud, FloatCloud& moved) const {
    applyToPoints(cloud.points, moved.points);
    moved.normals.resize(size());
    for (size_t i = 0; i < size(); ++i) moved.normals[i] = ((*this)[i].topLeftCorner<3, 3>() * cloud.normals[i]).eval();
}

// --- searches ---

struct PointTree::Index {
    struct Points {
        const std::vector<Vector3f>& all;
        size_t kdtree_get_point_count() const { return all.size(); }
        float kdtree_get_pt(size_t i, size_t axis) const { return all[i][Eigen::Index(axis)]; }
        template <class Box> bool kdtree_get_bbox(Box&) const { return false; }
    } points;
    nanoflann::KDTreeSingleIndexAdaptor<nanoflann::L2_Simple_Adaptor<float, Points>, Points, 3, uint32_t> tree;

    explicit Index(const std::vector<Vector3f>& all) : points{all}, tree(3, points, nanoflann::KDTreeSingleIndexAdaptorParams(10)) {}
};

PointTree::PointTree(const std::vector<Vector3f>& points) : index_(std::make_unique<Index>(points)) {}
PointTree::~PointTree() = default;

void PointTree::nearest(const Vector3f& place, size_t count, float squaredRadius, std::vector<NeighborEntry>& found) const {
    struct Nearest {
        std::vector<NeighborEntry>& list;
        size_t most;
        float limit;

        size_t size() const { return list.size(); }
        bool full() const { return list.size() == most; }
        float worstDist() const { return full() ? list.back().squaredDistance : limit; }
        bool addPoint(float distance, uint32_t index) {
            if (!(distance < worstDist())) return true;
            if (full()) list.pop_back();
            auto after = std::upper_bound(list.begin(), list.end(), distance, [](float a, const NeighborEntry& b) { return a < b.squaredDistance; });
            list.insert(after, {index, distance});
            return true;
        }
    };
    found.clear();
    if (!count || index_->points.all.empty()) return;
    Nearest nearest{found, count, squaredRadius};
    index_->tree.findNeighbors(nearest, place.data(), {});
}

// --- clouds ---

void computeNormals(FloatCloud& cloud, size_t count, float radius) {
    const PointTree tree(cloud.points);
    cloud.normals.resize(cloud.points.size());
    parallelRanges(cloud.points.size(), 512, [&](size_t begin, size_t end) {
        std::vector<NeighborEntry> near;
        for (size_t i = begin; i < end; ++i) {
            const Vector3f& point = cloud.points[i];
            tree.nearest(point, count, radius * radius, near);
            if (near.size() < 3) {
                cloud.normals[i].setConstant(NAN);
                continue;
            }
            Vector3f mean = Vector3f::Zero();
            for (const NeighborEntry& one : near) mean += cloud.points[one.index];
            mean /= float(near.size());
            Matrix3f covariance = Matrix3f::Zero();
            for (const NeighborEntry& one : near) {
                const Vector3f away = cloud.points[one.index] - mean;
                covariance += away * away.transpose();
            }
            covariance /= float(near.size() - 1);
            const Vector3f normal = Eigen::SelfAdjointEigenSolver<Matrix3f>(covariance).eigenvectors().col(0);
            cloud.normals[i] = normal.dot(-point) < 0 ? Vector3f(-normal) : normal;
        }
    });
}

void downsampleToGrid(FloatCloud& cloud, float binSize, size_t minPointsPerBin) {
    const float scale = 1 / binSize;
    struct Place {
        std::array<int64_t, 3> cell;
        uint32_t point;
        bool operator<(const Place& other) const { return cell != other.cell ? cell < other.cell : point < other.point; }
    };
    std::vector<Place> order(cloud.points.size());
    parallelFor(order.size(), [&](size_t i) {
        order[i].point = uint32_t(i);
        for (int k = 0; k < 3; ++k) order[i].cell[size_t(k)] = int64_t(std::clamp(std::floor(cloud.points[i][k] * scale), -9e18f, 9e18f));
    }, 4096);
    std::sort(order.begin(), order.end());

    const bool normals = cloud.hasNormals();
    FloatCloud thin;
    for (size_t begin = 0, end = 0; begin < order.size(); begin = end) {
        Vector3f point = Vector3f::Zero(), normal = Vector3f::Zero();
        for (; end < order.size() && order[end].cell == order[begin].cell; ++end) {
            point += cloud.points[order[end].point];
            if (!normals) continue;
            const Vector3f& next = cloud.normals[order[end].point];
            if (normal.dot(next) < 0) normal -= next;
            else normal += next;
        }
        if (end - begin < minPointsPerBin) continue;
        const float share = 1 / float(end - begin);
        thin.points.push_back(point * share);
        if (!normals) continue;
        normal *= share;
        if (normal.squaredNorm() > 0) normal.normalize();
        thin.normals.push_back(normal);
    }
    cloud = std::move(thin);
}

void dropNonFinitePoints(FloatCloud& cloud) {
    const bool normals = cloud.hasNormals();
    auto isFinite = [&](size_t i) { return cloud.points[i].allFinite() && (!normals || cloud.normals[i].allFinite()); };
    size_t end = cloud.points.size();
    for (size_t i = 0; i < end; ++i) {
        if (isFinite(i)) continue;
        do --end; while (end > i && !isFinite(end));
        if (end == i) break;
        cloud.points[i] = cloud.points[end];
        if (normals) cloud.normals[i] = cloud.normals[end];
    }
    cloud.points.resize(end);
    if (normals) cloud.normals.resize(end);
}

RegularizationGraph buildRegularizationGraph(const std::vector<Vector3f>& points, size_t neighbors) {
    const PointTree tree(points);
    RegularizationGraph graph(points.size());
    parallelFor(points.size(), [&](size_t i) { tree.nearest(points[i], neighbors, FLT_MAX, graph[i]); }, 128);
    return graph;
}

void CorrespondenceSearch::findCorrespondences(const WarpField& warp) {
    warp.applyToPoints(source_, warped_);
    if (!tree_) tree_ = std::make_unique<PointTree>(target_);
    std::vector<Correspondence> all(source_.size());
    constexpr size_t none = SIZE_MAX;
    parallelRanges(all.size(), 256, [&](size_t begin, size_t end) {
        std::vector<NeighborEntry> near;
        for (size_t i = begin; i < end; ++i) {
            tree_->nearest(warped_[i], 1, maxSquaredDistance, near);
            all[i] = near.empty() ? Correspondence{none, i, 0} : Correspondence{near[0].index, i, near[0].squaredDistance};
        }
    });
    std::erase_if(all, [](const Correspondence& one) { return one.dstIndex == none; });
    correspondences_ = std::move(all);
}
