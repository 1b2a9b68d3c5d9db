#include "core/sfm/Triangulate.h"

#include "core/base/Log.h"
#include "core/sfm/MatrixSvd.h"

#include <Eigen/Geometry>
#include <stdexcept>

namespace sfm {

namespace {
using Projection = Eigen::Matrix<double, 3, 4>;

Projection projectionOf(const CameraPose& pose) {
    Projection P;
    P << pose.K * pose.R, pose.K * pose.t;
    return P;
}

/// The two conditions that an observation sets for the point.
void addRows(const Projection& P, double x, double y, double* rows) {
    for (int k = 0; k < 4; ++k) {
        rows[k] = x * P(2, k) - P(0, k);
        rows[4 + k] = y * P(2, k) - P(1, k);
    }
}

Eigen::Vector3d solve(const double* rows, int count) {
    double V[16];
    matrix_svd(rows, count, 4, nullptr, nullptr, V);
    return Eigen::Vector3d(V[3], V[7], V[11]) / V[15];
}

Eigen::Vector3d solvePair(const Projection& P1, double x1, double y1, const Projection& P2, double x2, double y2) {
    double rows[16];
    addRows(P1, x1, y1, rows);
    addRows(P2, x2, y2, rows + 8);
    return solve(rows, 4);
}
}

Eigen::Vector3d triangulate_linear(const std::vector<Eigen::Vector2f>& positions, const std::vector<const CameraPose*>& poses) {
    if (positions.size() < 2 || positions.size() != poses.size()) throw std::invalid_argument("Invalid number of positions/poses");
    std::vector<double> rows(positions.size() * 8);
    for (size_t i = 0; i < positions.size(); ++i) addRows(projectionOf(*poses[i]), double(positions[i].x()), double(positions[i].y()), &rows[i * 8]);
    return solve(rows.data(), int(positions.size()) * 2);
}

Eigen::Vector3d triangulate_pair(const Correspondence2D2D& match, const CameraPose& pose_1, const CameraPose& pose_2) {
    return solvePair(projectionOf(pose_1), match.p1.x(), match.p1.y(), projectionOf(pose_2), match.p2.x(), match.p2.y());
}

bool is_in_front_of_both(const Correspondence2D2D& match, const CameraPose& pose_1, const CameraPose& pose_2) {
    const Eigen::Vector3d point = triangulate_pair(match, pose_1, pose_2);
    return (pose_1.R * point + pose_1.t).z() > 0 && (pose_2.R * point + pose_2.t).z() > 0;
}

Triangulate::Statistics& Triangulate::Statistics::operator+=(const Statistics& other) {
    new_tracks += other.new_tracks;
    rejected_large_error += other.rejected_large_error;
    rejected_unstable_angle += other.rejected_unstable_angle;
    return *this;
}

bool Triangulate::triangulate(const std::vector<const CameraPose*>& poses, const std::vector<Eigen::Vector2f>& positions, Eigen::Vector3f* position,
                              Statistics* statistics, std::vector<size_t>* outliers) const {
    if (poses.size() < 2) throw std::invalid_argument("At least two poses required");
    if (poses.size() != positions.size()) throw std::invalid_argument("Poses and positions size mismatch");
    const size_t count = poses.size();
    struct Observer {
        Projection P;
        Eigen::Vector3d center;
    };
    std::vector<Observer> observers;
    observers.reserve(count);
    for (const CameraPose* pose : poses) observers.push_back({projectionOf(*pose), pose->center()});

    Eigen::Vector3f best = Eigen::Vector3f::Zero();
    std::vector<size_t> bestOutliers(count), found;
    found.reserve(count);
    for (size_t i = 0; i + 1 < count && !bestOutliers.empty(); ++i)
        for (size_t j = i + 1; j < count && !bestOutliers.empty(); ++j) {
            const Eigen::Vector3d point = solvePair(observers[i].P, double(positions[i].x()), double(positions[i].y()),
                                                    observers[j].P, double(positions[j].x()), double(positions[j].y()));
            if (!point.allFinite()) continue;
            if (options_.min_ray_angle > 0 &&
                (point - observers[i].center).normalized().dot((point - observers[j].center).normalized()) > cos_min_ray_angle_) continue;
            found.clear();
            for (size_t k = 0; k < count && found.size() < bestOutliers.size(); ++k) {
                const Eigen::Vector3d image = observers[k].P * point.homogeneous();   // its depth is the camera's own: K ends in 0 0 1
                if (image.z() <= 0 || (image.hnormalized().cast<float>() - positions[k]).norm() > float(options_.max_error)) found.push_back(k);
            }
            if (found.size() >= bestOutliers.size()) continue;
            best = point.cast<float>();
            bestOutliers.swap(found);
        }

    if (best.isZero(0)) {
        if (statistics) ++statistics->rejected_unstable_angle;
        return false;
    }
    if (int(count) < int(bestOutliers.size()) + options_.min_views) {
        if (statistics) ++statistics->rejected_large_error;
        return false;
    }
    *position = best;
    if (statistics) ++statistics->new_tracks;
    if (outliers) *outliers = std::move(bestOutliers);
    return true;
}

void Triangulate::print_statistics(const Statistics& statistics) {
    logFormat("Triangulated %d new tracks, rejected %d bad tracks.", statistics.new_tracks, statistics.rejected_large_error + statistics.rejected_unstable_angle);
    if (statistics.rejected_large_error > 0) logFormat("  Rejected %d tracks with large error.", statistics.rejected_large_error);
    if (statistics.rejected_unstable_angle > 0) logFormat("  Rejected %d tracks with unstable angle.", statistics.rejected_unstable_angle);
}

}
