#include "core/ml/feet/PoseUtils.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/PoseFiles.h"

#include <algorithm>
#include <atomic>
#include <ceres/autodiff_cost_function.h>
#include <ceres/loss_function.h>
#include <ceres/problem.h>
#include <ceres/solver.h>
#include <cmath>

using Eigen::Vector3d, Eigen::Vector3f;

// --- heat maps ---

static constexpr int side = PoseUtils::POSE_NN_OUTSIZE;

static bool areHeatmaps(const ml::Tensor& maps) {
    size_t count = 1;
    for (int size : maps.shape) count *= size_t(std::max(size, 0));
    return maps.shape.size() >= 3 && std::equal(maps.shape.end() - 3, maps.shape.end(), std::begin({int(numFootKeypoints), side, side})) &&
           count == numFootKeypoints * side * side && maps.values.size() == count;
}
static const Failure otherShape{"The foot network gives heat maps of another shape"};

Result<std::vector<PoseUtils::MaxPoint>> PoseUtils::getMaxPoints(const ml::Tensor& heatmaps) {
    if (!areHeatmaps(heatmaps)) return otherShape;
    std::vector<MaxPoint> points(numFootKeypoints);
    for (size_t c = 0; c < points.size(); ++c) {
        const auto begin = heatmaps.values.begin() + long(c) * side * side, most = std::max_element(begin, begin + side * side);
        points[c] = {int(most - begin) % side, int(most - begin) / side, *most};
    }
    return points;
}

Result<Pixels8> PoseUtils::getHeatmapImage(const ml::Tensor& heatmaps) {
    if (!areHeatmaps(heatmaps)) return otherShape;
    Pixels8 image(side, side, 4);
    const float* value = heatmaps.values.data();
    for (size_t c = 0; c < numFootKeypoints; ++c)
        for (uint8_t* pixel = image.data.data(); pixel != image.data.data() + image.data.size(); pixel += 4) {
            const float v = std::clamp(*value++, 0.f, 1.f), before = float(pixel[3]) / 255, alpha = (1 - v) * before + v;
            if (alpha <= 0) continue;
            for (size_t k = 0; k < 3; ++k) pixel[k] = uint8_t(((1 - v) * float(pixel[k]) * before + float(FootDetector::keypointColors()[c][k]) * v) / alpha);
            pixel[3] = uint8_t(alpha * 255);
        }
    return image;
}

// --- key points in the world ---

/// The nearest surface around a place in the photograph, in metres; 0 without any.
static float depthAround(const PixelsF& depth, const Camera2& camera, const FootKeypoint& point) {
    const int column = int(std::lround(float(depth.width) / float(camera.imageWidth) * float(point.x)));
    const int row = int(std::lround(float(depth.height) / float(camera.imageHeight) * float(point.y)));
    float nearest = 0;
    for (int dy = -1; dy <= 1; ++dy)
        for (int dx = -1; dx <= 1; ++dx) {
            const float metres = depth.at(std::clamp(column + dx, 0, depth.width - 1), std::clamp(row + dy, 0, depth.height - 1));
            if (metres >= 0.05f && metres <= 15 && (nearest == 0 || metres < nearest)) nearest = metres;
        }
    return nearest;
}

std::vector<ScoredPoint3d> PoseUtils::estimate3dPoints(const std::vector<FrameData>& frames, const std::vector<FootKeypoints>& keypoints,
                                                       const std::function<PixelsF(const FrameData&)>& depthOf, const Job& job) {
    auto isSure = [](const FootKeypoint& point) { return point.score >= double(0.7f); };
    std::vector<std::array<ScoredPoint3d, numFootKeypoints>> seen(frames.size());
    std::atomic<size_t> done = 0;
    parallelFor(frames.size(), [&](size_t i) {
        if (!job.report(float(done++) / float(frames.size())) || std::none_of(keypoints[i].begin(), keypoints[i].end(), isSure)) return;
        const PixelsF depth = depthOf(frames[i]);
        if (depth.empty()) return;
        for (size_t k = 0; k < numFootKeypoints; ++k) {
            const FootKeypoint& point = keypoints[i][k];
            if (!isSure(point)) continue;
            if (const float metres = depthAround(depth, frames[i].camera, point); metres > 0)
                seen[i][k] = {frames[i].camera.unproject({float(point.x), float(point.y)}, metres), float(point.score)};
        }
    });
    std::vector<ScoredPoint3d> points(numFootKeypoints);
    for (size_t k = 0; k < numFootKeypoints; ++k) {
        std::vector<ScoredPoint3d> candidates;
        for (const auto& frame : seen)
            if (frame[k].score > 0) candidates.push_back(frame[k]);
        const KeypointVote vote = voteKeypointCandidates(candidates);
        logFormat(" $$$ ====> Keypoint %3zu  -  %3i inliers, score: %5.2f  ", k, vote.inliers, vote.valid ? 1. : 0.);
        points[k] = {vote.position, vote.valid ? 1.f : 0.f, vote.inliers};
    }
    return points;
}

KeypointVote PoseUtils::voteKeypointCandidates(const std::vector<ScoredPoint3d>& candidates) {
    std::vector<ScoredPoint3d> points;   // those at the same place count as one
    for (const ScoredPoint3d& one : candidates) {
        auto same = std::find_if(points.begin(), points.end(), [&](const ScoredPoint3d& other) { return other.position == one.position; });
        if (same == points.end()) points.push_back(one);
        else same->score += one.score;
    }
    KeypointVote best;
    float leastCost = 1e7f;
    for (const ScoredPoint3d& one : points) {
        float cost = 0, weights = 1;
        Vector3f sum = one.position;
        int inliers = 0;
        for (const ScoredPoint3d& other : points) {
            if (&other == &one) continue;
            const float distance = (one.position - other.position).norm();
            cost += distance / (other.score * one.score + 1);
            if (!(distance < 0.05f)) continue;
            const float weight = other.score / distance;
            sum += weight * other.position, weights += weight;
            ++inliers;
        }
        if (!(cost < leastCost)) continue;
        leastCost = cost;
        best = {sum / weights, one.score > 0.1f, one.score, inliers};
    }
    return best;
}

// --- placing the template ---

namespace CloudAlign {
/// How far a point lies off after a turn about the vertical axis through the cloud's centre, a scale and a shift.
struct PointCloudError_YLock {
    Vector3d center, from, to;

    /// `x`: shift, angle, scale. The last residual holds the scale near 1.
    template <class T> bool operator()(const T* x, T* residuals) const {
        const T dx(from.x() - center.x()), dy(from.y() - center.y()), dz(from.z() - center.z()), c = cos(x[3]), s = sin(x[3]);
        residuals[0] = center.x() + x[4] * (dx * c - dz * s) + x[0] - to.x();
        residuals[1] = center.y() + x[4] * dy + x[1] - to.y();
        residuals[2] = center.z() + x[4] * (dx * s + dz * c) + x[2] - to.z();
        const T off = (1. - x[4]) * (1. - x[4]);
        residuals[3] = off * off;
        return true;
    }
};
}

static Eigen::Matrix3Xd columns(const std::vector<Vector3f>& points) {
    Eigen::Matrix3Xd matrix(3, points.size());
    for (size_t i = 0; i < points.size(); ++i) matrix.col(long(i)) = points[i].cast<double>();
    return matrix;
}

TransformResult PoseUtils::estimateTransform(const std::vector<Vector3f>& from, const std::vector<Vector3f>& to, const std::vector<double>& weights) {
    const Eigen::Matrix3Xd source = columns(from), target = columns(to);
    const Vector3d center = source.rowwise().mean();
    double x[5] = {0, 0, 0, 0, 1};
    ceres::Problem problem;
    for (long i = 0; i < source.cols(); ++i) {
        const float weight = float(weights[size_t(i)]);
        auto* error = new CloudAlign::PointCloudError_YLock{center, source.col(i), target.col(i)};
        problem.AddResidualBlock(new ceres::AutoDiffCostFunction<CloudAlign::PointCloudError_YLock, 4, 5>(error),
                                 std::abs(weight - 1) > 1e-6f ? new ceres::ScaledLoss(nullptr, double(weight), ceres::TAKE_OWNERSHIP) : nullptr, x);
    }
    ceres::Solver::Options options;
    options.logging_type = ceres::SILENT;
    ceres::Solver::Summary summary;
    ceres::Solve(options, &problem, &summary);
    logLine(summary.BriefReport());
    logFormat(" >> Transform params:  %.4f %.4f %.4f  %.4f  scale: %.4f ", x[0], x[1], x[2], x[3], x[4]);

    Eigen::Matrix3Xd moved = source;
    for (long i = 0; i < source.cols(); ++i) {
        double off[4];
        CloudAlign::PointCloudError_YLock{center, source.col(i), Vector3d::Zero()}(x, off);
        moved.col(i) = Vector3d::Map(off);
    }
    TransformResult result;
    result.transform = Find3DAffineTransform(source, moved, true).cast<float>();
    result.success = !std::isnan(result.transform(0, 0));
    return result;
}

Eigen::Matrix4f PoseUtils::estimateTransform_OLD(const std::vector<Vector3f>& from, const std::vector<Vector3f>& to, bool withScale) {
    return Find3DAffineTransform(columns(from), columns(to), withScale).cast<float>();
}
