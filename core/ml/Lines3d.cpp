#include "core/ml/Lines3d.h"

#include "core/base/Log.h"

#include <Eigen/Eigenvalues>
#include <open3d/geometry/Line3D.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cmath>
#include <numeric>
#include <random>

namespace ml {
namespace {
using Eigen::Vector3d;
using open3d::geometry::Line3D;
using open3d::geometry::Segment3D;

constexpr size_t sampleCount = 10, fittedCount = 4;
constexpr int attempts = 5;
constexpr float sameSurface = 0.04f;   // how much farther, as a part of the depth
constexpr double inlierDistance = 0.008, overlapDistance = 0.1, beyondDepth = 0.1;   // metres

/// The angle between two directions or their reverse, degrees. 0 when one has none.
double foldedAngle(const Vector3d& a, const Vector3d& b) {
    if (a.isZero() || b.isZero()) return 0;
    return std::acos(std::min(std::abs(a.dot(b)), 1.)) * 180 / M_PI;
}

Segment3D asSegment(const ScoredSegment& segment) { return {segment.start, segment.end}; }
}

std::optional<Eigen::Vector3f> sample_depth(const Eigen::Vector2f& pixel, const Camera2& camera, const PixelsF& depth) {
    const auto column = std::lround(double(depth.width) / camera.imageWidth * pixel.x());
    const auto row = std::lround(double(depth.height) / camera.imageHeight * pixel.y());
    std::array<float, 9> around;
    float nearest = INFINITY;
    for (int i = 0; i < 9; ++i) {
        around[size_t(i)] = depth.at(int(std::clamp(column + i / 3 - 1, 0l, long(depth.width) - 1)), int(std::clamp(row + i % 3 - 1, 0l, long(depth.height) - 1)));
        if (around[size_t(i)] > 0) nearest = std::min(nearest, around[size_t(i)]);
    }
    if (!std::isfinite(nearest)) return {};
    // The smallest alone would lie before a surface that is seen aslant: 3 cm on a floor 3 m away.
    float sum = 0;
    int count = 0;
    for (float metres : around)
        if (metres > 0 && metres < nearest * (1 + sameSurface)) sum += metres, ++count;
    return camera.unproject(pixel, sum / float(count));
}

std::pair<Vector3d, Vector3d> fit_line_3d(const std::vector<Vector3d>& points) {
    Vector3d mean = Vector3d::Zero();
    for (const Vector3d& p : points) mean += p / double(points.size());
    Eigen::Matrix3d scatter = Eigen::Matrix3d::Zero();
    for (const Vector3d& p : points) scatter += (p - mean) * (p - mean).transpose();
    return {mean, Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d>(scatter).eigenvectors().col(2)};
}

ScoredSegment lift_line_to_3d(const DetectedLine& line, const Camera2& camera, const PixelsF& depth, double& support) {
    static std::atomic<bool> told = false;
    if (line.score > 0.8f && line.length > 100 && !told.exchange(true)) logLine("Lone line... ");

    // Without depth a place says nothing about the line.
    std::vector<Vector3d> samples;
    for (size_t i = 0; i < sampleCount; ++i) {
        const Eigen::Vector2d pixel = line.start.cast<double>() + (line.end - line.start).cast<double>() * double(i) / double(sampleCount - 1);
        if (auto point = sample_depth(pixel.cast<float>(), camera, depth)) samples.push_back(point->cast<double>());
    }
    support = 0;
    const ScoredSegment none{line.score, Vector3d::Zero(), Vector3d::Zero()};
    if (samples.size() < fittedCount) return none;

    auto bits = [](float coordinate) { return std::bit_cast<uint32_t>(coordinate); };
    std::seed_seq own{bits(line.start.x()), bits(line.start.y()), bits(line.end.x()), bits(line.end.y())};
    std::mt19937 random(own);   // a scan has the same lines each time
    std::vector<Vector3d> inliers, shuffled = samples;
    for (int attempt = 0; attempt < attempts; ++attempt) {
        std::shuffle(shuffled.begin(), shuffled.end(), random);
        const auto [point, direction] = fit_line_3d({shuffled.begin(), shuffled.begin() + fittedCount});
        const Line3D fitted(point, direction);
        std::vector<Vector3d> near;
        for (const Vector3d& sample : samples)
            if ((sample - fitted.Projection(sample)).norm() < inlierDistance) near.push_back(sample);
        if (near.size() > inliers.size()) inliers = std::move(near);
    }
    if (inliers.empty()) return none;

    // The ends lie where the rays through the line's ends pass it, but hardly beyond what the depth bears out: two edges at
    // different distances can look like one.
    const auto [point, direction] = fit_line_3d(inliers);
    const Line3D fitted(point, direction);
    const auto [first, last] = std::minmax({fitted.ProjectionParameter(inliers.front()), fitted.ProjectionParameter(inliers.back())});
    auto end = [&](const Eigen::Vector2f& pixel) -> Vector3d {
        const Segment3D ray(camera.unproject(pixel, 0.01f).cast<double>(), camera.unproject(pixel, 10).cast<double>());
        const double along = fitted.ProjectionParameter(ray.ClosestPoints(fitted).second);
        return fitted.Line().pointAt(std::clamp(along, first - beyondDepth, last + beyondDepth));
    };
    support = double(inliers.size()) / double(sampleCount);
    return {line.score, end(line.start), end(line.end)};
}

bool is_overlapping(const ScoredSegment& a, const ScoredSegment& b) {
    const double lengthA = a.length(), lengthB = b.length();
    const double apart = ((a.start + a.end) - (b.start + b.end)).norm() / 2 - (lengthA + lengthB) / 2;
    if (apart >= overlapDistance) return false;   // most pairs
    const Segment3D first = asSegment(a), second = asSegment(b);
    const double limit = 5 - std::min(1.25 * std::min(lengthA, lengthB), 4.);   // degrees
    return foldedAngle(first.Direction(), second.Direction()) < limit && first.DistanceTo(second) < overlapDistance;
}

ScoredSegment merge_segments(const ScoredSegment& a, const ScoredSegment& b) {
    const double together = a.length() + b.length();
    const double weight = together > 0 ? a.length() / together : 0.5;
    const Vector3d along = asSegment(a).Direction();
    Vector3d across = asSegment(b).Direction();
    if (along.dot(across) < 0) across = -across;
    Vector3d direction = weight * along + (1 - weight) * across;
    if (direction.isZero()) direction = b.start - a.start;   // of two points
    std::array ends{a.start, a.end, b.start, b.end};
    std::stable_sort(ends.begin(), ends.end(), [&](const Vector3d& p, const Vector3d& q) { return direction.dot(p - a.start) < direction.dot(q - a.start); });
    return {std::max(a.score, b.score), ends.front(), ends.back()};
}

std::vector<ScoredSegment> merge_segments(const std::vector<ScoredSegment>& segments, const Job& job) {
    constexpr int none = -1;
    std::vector<ScoredSegment> merged = segments;
    std::vector<int> group(segments.size(), none);
    std::vector<size_t> representative;   // of each group: where its merged segment stands
    auto standing = [&](size_t i) { return group[i] == none ? i : representative[size_t(group[i])]; };
    for (size_t i = 0; i < segments.size(); ++i) {
        if (!job.report(float(i) / float(segments.size()))) return {};
        for (size_t j = i + 1; j < segments.size(); ++j) {
            if (group[i] != none && group[j] != none) continue;
            const size_t a = standing(i), b = standing(j);
            if (!is_overlapping(merged[a], merged[b])) continue;
            const ScoredSegment both = merge_segments(merged[a], merged[b]);
            if (group[i] == none && group[j] == none) {
                group[i] = int(representative.size());
                representative.push_back(i);
            }
            group[i] = group[j] = std::max(group[i], group[j]);
            representative[size_t(group[i])] = i;
            merged[i] = merged[j] = both;
        }
    }
    logFormat("  Current merge seg idx: %i ", int(representative.size()) - 1);

    std::vector<ScoredSegment> result;
    std::vector<bool> taken(representative.size());
    for (size_t i = 0; i < segments.size(); ++i) {
        if (group[i] != none && taken[size_t(group[i])]) continue;
        if (group[i] != none) taken[size_t(group[i])] = true;
        result.push_back(merged[standing(i)]);
    }
    logFormat(" Merged %zu segments into %zu ", segments.size(), result.size());
    return result;
}

}  // namespace ml
