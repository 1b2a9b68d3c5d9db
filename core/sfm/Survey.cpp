// Surveyed points give a reconstruction its place, size and direction.
#include "core/sfm/Incremental.h"

#include "core/base/Log.h"
#include "core/sfm/MatrixSvd.h"
#include "core/sfm/Triangulate.h"

#include <Eigen/LU>
#include <stdexcept>

namespace sfm {

/// Where the placed views see the point; false when fewer than two do.
static bool triangulated(const SurveyPoint& point, const ViewportList& viewports, Eigen::Vector3d* position) {
    std::vector<Eigen::Vector2f> positions;
    std::vector<const CameraPose*> poses;
    for (const SurveyObservation& observation : point.observations) {
        const Viewport& viewport = viewports.at(size_t(observation.view_id));
        if (viewport.pose.is_valid()) positions.push_back(observation.pos), poses.push_back(&viewport.pose);
    }
    if (poses.size() < 2) return false;
    *position = triangulate_linear(positions, poses);
    return position->allFinite();
}

void Incremental::align_to_survey() {
    std::vector<Eigen::Vector3d> found, surveyed;
    for (const SurveyPoint& point : *survey_points_)
        if (Eigen::Vector3d position; triangulated(point, *viewports_, &position)) found.push_back(position), surveyed.push_back(point.pos.cast<double>());
    Eigen::Matrix3d rotation;
    Eigen::Vector3d translation;
    double scale;
    if (found.size() < 3 || !similarity_from_points(found, surveyed, &rotation, &scale, &translation)) return;
    scale_scene(scale);
    move_scene(rotation, translation);
    survey_aligned_ = true;
}

void Incremental::reconstruct_survey_points() const {
    double sum = 0;
    size_t count = 0;
    for (const SurveyPoint& point : *survey_points_)
        if (Eigen::Vector3d position; triangulated(point, *viewports_, &position)) sum += (position - point.pos.cast<double>()).squaredNorm(), ++count;
    if (count) logFormat("Reconstructed %zu survey points with a MSE of %g", count, sum / double(count));
    else logLine("Failed to reconstruct all survey points.");
}

bool similarity_from_points(const std::vector<Eigen::Vector3d>& from, const std::vector<Eigen::Vector3d>& to,
                            Eigen::Matrix3d* rotation, double* scale, Eigen::Vector3d* translation) {
    if (from.size() != to.size()) throw std::invalid_argument("Dimension size mismatch");
    if (from.size() < 3) throw std::invalid_argument("At least three correspondences required");
    const double count = double(from.size());
    Eigen::Vector3d middle1 = Eigen::Vector3d::Zero(), middle2 = middle1;
    for (size_t i = 0; i < from.size(); ++i) middle1 += from[i] / count, middle2 += to[i] / count;
    Eigen::Matrix<double, 3, 3, Eigen::RowMajor> covariance = Eigen::Matrix3d::Zero(), U, V;
    double variance = 0;
    for (size_t i = 0; i < from.size(); ++i) {
        covariance += (from[i] - middle1) * (to[i] - middle2).transpose() / count;
        variance += (from[i] - middle1).squaredNorm() / count;
    }
    Eigen::Vector3d d;
    matrix_svd(covariance.data(), 3, 3, U.data(), d.data(), V.data());
    if (!(d[1] >= 1e-12)) return false;   // on one line; points of one plane do
    if ((U * V.transpose()).determinant() < 0) V.col(2) *= -1, d[2] *= -1;
    *rotation = V * U.transpose();
    *scale = d.sum() / variance;
    *translation = middle2 - *scale * (*rotation * middle1);
    return true;
}

}
