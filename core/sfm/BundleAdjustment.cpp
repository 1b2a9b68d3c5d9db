#include "core/sfm/BundleAdjustment.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"

#include <Eigen/Geometry>
#include <chrono>
#include <cmath>
#include <optional>
#include <stdexcept>

namespace sfm::ba {

namespace {
double meanSquaredError(const DenseVector& F) { return F.empty() ? 0 : dot(F, F) / (double(F.size()) / 2); }
}

BundleAdjustment::BundleAdjustment(const Options& options) : options_(options) {
    options_.linear_opts.camera_block_size = options.fixed_intrinsics ? 6 : 9;
}

BundleAdjustment::Status BundleAdjustment::optimize(const Job& job) {
    const auto start = std::chrono::steady_clock::now();
    sanity_checks();
    status_ = {};
    lm_optimize(job);
    status_.runtime_ms = uint64_t(std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start).count());
    return status_;
}

void BundleAdjustment::sanity_checks() const {
    auto require = [](bool holds, const char* message) {
        if (!holds) throw std::invalid_argument(message);
    };
    require(cameras_, "No cameras given");
    require(points_, "No tracks given");
    require(observations_, "No observations given");
    for (const Camera& camera : *cameras_) require(camera.focal_length > 0 && std::isfinite(camera.focal_length), "Camera with invalid focal length");
    for (const Observation& observation : *observations_) {
        require(observation.camera_id >= 0 && size_t(observation.camera_id) < cameras_->size(), "Observation with invalid camera ID");
        require(observation.point_id >= 0 && size_t(observation.point_id) < points_->size(), "Observation with invalid track ID");
    }
}

void BundleAdjustment::lm_optimize(const Job& job) {
    auto tell = [&](const char* format, auto... values) {
        if (options_.verbose) logFormat(format, values...);
    };
    // With both kinds to move, the system is large and formed block by block.
    std::optional<BlockSystem> blocks;
    if (options_.mode == BundleMode::CamerasAndPoints && !observations_->empty()) {
        std::vector<BlockSystem::Tie> ties;
        ties.reserve(observations_->size());
        for (const Observation& observation : *observations_) ties.push_back({observation.camera_id, observation.point_id});
        blocks.emplace(int(cameras_->size()), int(points_->size()), std::move(ties), options_.linear_opts.camera_block_size);
    }

    DenseVector F, newF, delta;
    compute_residuals(nullptr, &F);
    double mse = status_.initial_mse = status_.final_mse = meanSquaredError(F);
    LinearSolver::Options solving = options_.linear_opts;
    solving.trust_region_radius = 1000;
    for (int k = 0; !job.cancelled();) {
        if (k >= options_.min_lm_iterations && mse < options_.mse_threshold) {
            tell("BA: Satisfied MSE threshold.");
            break;
        }
        LinearSolver::Status solved;
        if (blocks) {
            parallelFor(observations_->size(), [&](size_t i) { observation_derivatives((*observations_)[i], blocks->by_camera(i), blocks->by_point(i)); }, 1024);
            solved = blocks->solve(solving, F, &delta);
        } else {
            SparseMatrix Jc, Jp;
            build_jacobians(&Jc, &Jp);
            solved = LinearSolver(solving).solve(Jc, Jp, F, &delta);
        }
        double newMse = mse;
        if (solved.success) {
            compute_residuals(&delta, &newF);
            newMse = meanSquaredError(newF);
            status_.cg_iterations += solved.cg_iterations;
        }
        const bool better = newMse < mse;
        double improvement = 0, factor = 0.5;
        ++status_.lm_iterations;
        if (better) {
            tell("BA: #%-2d success, MSE %11g -> %11g, CG %3d, TRR %g", k, mse, newMse, solved.cg_iterations, solving.trust_region_radius);
            ++status_.lm_successful_iterations;
            apply_update(delta, *cameras_, *points_);
            F.swap(newF);
            const double rho = (mse - newMse) * double(observations_->size()) / solved.predicted_error_decrease;
            factor = 1 / std::fmax(1.0 / 3, 1 - std::pow(2 * rho - 1, 3));
            improvement = 1 - newMse / mse;
            mse = newMse;
        } else {
            tell("BA: #%-2d failure, MSE %11g,    %11s CG %3d, TRR %g", k, mse, " ", solved.cg_iterations, solving.trust_region_radius);
            ++status_.lm_unsuccessful_iterations;
        }
        if (++k >= options_.min_lm_iterations) {
            if (k >= options_.max_lm_iterations) {
                tell("BA: Reached maximum LM iterations of %d", options_.max_lm_iterations);
                break;
            }
            if (better && improvement < options_.delta_mse_ratio_threshold) {
                tell("BA: Satisfied delta mse ratio threshold of %g", options_.delta_mse_ratio_threshold);
                break;
            }
        }
        solving.trust_region_radius *= factor;
    }
    status_.final_mse = mse;
}

void BundleAdjustment::compute_residuals(const DenseVector* delta, DenseVector* F) const {
    std::vector<Camera> movedCameras;
    std::vector<Point> movedPoints;
    if (delta) apply_update(*delta, movedCameras = *cameras_, movedPoints = *points_);
    const std::vector<Camera>& cameras = delta ? movedCameras : *cameras_;
    const std::vector<Point>& points = delta ? movedPoints : *points_;
    F->resize(observations_->size() * 2);
    parallelFor(observations_->size(), [&](size_t i) {
        const Observation& observation = (*observations_)[i];
        const Camera& camera = cameras[size_t(observation.camera_id)];
        const Eigen::Vector3d x = camera.rotation * points[size_t(observation.point_id)].pos + camera.translation;
        const Eigen::Vector2d u = x.hnormalized();
        const double rr = u.squaredNorm(), distorted = 1 + rr * (camera.distortion[0] + camera.distortion[1] * rr);
        Eigen::Map<Eigen::Vector2d>(F->data() + i * 2) = camera.focal_length * distorted * u - observation.pos;
    }, 4096);
}

void BundleAdjustment::apply_update(const DenseVector& delta, std::vector<Camera>& cameras, std::vector<Point>& points) const {
    const double* next = delta.data();
    if (moves_cameras())
        for (Camera& camera : cameras) update_camera(next, camera), next += block_size();
    if (moves_points())
        for (Point& point : points) point.pos += Eigen::Map<const Eigen::Vector3d>(next), next += 3;
}

void BundleAdjustment::update_camera(const double* delta, Camera& camera) const {
    if (!options_.fixed_intrinsics) {
        camera.focal_length += delta[0];
        camera.distortion[0] += delta[1], camera.distortion[1] += delta[2];
        delta += 3;
    }
    camera.translation += Eigen::Map<const Eigen::Vector3d>(delta);
    const double x = delta[3], y = delta[4], z = delta[5], angle = std::sqrt(x * x + y * y + z * z);
    const double a = angle == 0 ? 1 : std::sin(angle) / angle, b = angle == 0 ? 0.5 : (1 - std::cos(angle)) / (angle * angle);
    Eigen::Matrix3d turn;
    turn << 1 - b * (y * y + z * z), b * x * y - a * z, b * x * z + a * y,
            b * x * y + a * z, 1 - b * (x * x + z * z), b * y * z - a * x,
            b * x * z - a * y, b * y * z + a * x, 1 - b * (x * x + y * y);
    camera.rotation = (turn * camera.rotation).eval();
}

void BundleAdjustment::observation_derivatives(const Observation& observation, double* by_camera, double* by_point) const {
    const Camera& camera = (*cameras_)[size_t(observation.camera_id)];
    const Point& point = (*points_)[size_t(observation.point_id)];
    const Eigen::Vector3d turned = camera.rotation * point.pos, x = turned + camera.translation;
    const Eigen::Vector2d u = x.hnormalized();
    const double f = camera.focal_length, k1 = camera.distortion[0], k2 = camera.distortion[1];
    const double rr = u.squaredNorm(), D = 1 + rr * (k1 + k2 * rr);

    // The image by u, in which a fixed lens counts its distortion as constant; then u by the point in camera axes.
    Eigen::Matrix2d image = f * D * Eigen::Matrix2d::Identity();
    if (!options_.fixed_intrinsics) image += f * (2 * k1 + 4 * k2 * rr) * u * u.transpose();
    Eigen::Matrix<double, 2, 3> along;
    along << 1 / x.z(), 0, -u.x() / x.z(),
             0, 1 / x.z(), -u.y() / x.z();
    along = (image * along).eval();

    const size_t size = block_size(), first = size - 6;
    if (!options_.fixed_intrinsics)
        for (size_t row = 0; row < 2; ++row) {
            double* out = by_camera + row * size;
            const double side = u[Eigen::Index(row)];
            out[0] = side * D, out[1] = f * side * rr, out[2] = f * side * rr * rr;
        }
    for (size_t row = 0; row < 2; ++row) {
        const Eigen::Vector3d to = along.row(Eigen::Index(row));
        Eigen::Map<Eigen::Vector3d>(by_camera + row * size + first) = to;
        Eigen::Map<Eigen::Vector3d>(by_camera + row * size + first + 3) = turned.cross(to);
        Eigen::Map<Eigen::Vector3d>(by_point + row * 3) = point.is_constant ? Eigen::Vector3d::Zero().eval() : (camera.rotation.transpose() * to).eval();
    }
}

void BundleAdjustment::build_jacobians(SparseMatrix* Jc, SparseMatrix* Jp) const {
    if (!moves_cameras() && !moves_points()) throw std::runtime_error("Invalid bundle mode");
    const size_t size = block_size();
    std::vector<SparseMatrix::Triplet> byCamera, byPoint;
    if (moves_cameras()) byCamera.reserve(observations_->size() * 2 * size);
    if (moves_points()) byPoint.reserve(observations_->size() * 6);
    for (size_t i = 0; i < observations_->size(); ++i) {
        const Observation& observation = (*observations_)[i];
        double camera[18], point[6];
        observation_derivatives(observation, camera, point);
        for (size_t row = 0; row < 2; ++row) {
            for (size_t k = 0; moves_cameras() && k < size; ++k) byCamera.push_back({2 * i + row, size_t(observation.camera_id) * size + k, camera[row * size + k]});
            for (size_t k = 0; moves_points() && k < 3; ++k) byPoint.push_back({2 * i + row, size_t(observation.point_id) * 3 + k, point[row * 3 + k]});
        }
    }
    auto build = [&](SparseMatrix* matrix, size_t cols, const auto& triplets) {
        *matrix = SparseMatrix(observations_->size() * 2, cols);
        matrix->set_from_triplets(triplets);
    };
    if (moves_cameras()) build(Jc, cameras_->size() * size, byCamera);
    if (moves_points()) build(Jp, points_->size() * 3, byPoint);
}

void BundleAdjustment::print_status(bool detailed) const {
    if (!detailed) {
        return logFormat("BA: MSE %g -> %g, %d LM iters, %d CG iters, %llums.", status_.initial_mse, status_.final_mse, status_.lm_iterations,
                         status_.cg_iterations, static_cast<unsigned long long>(status_.runtime_ms));
    }
    logLine("Bundle Adjustment Status:");
    logFormat("  Initial MSE: %g", status_.initial_mse);
    logFormat("  Final MSE: %g", status_.final_mse);
    logFormat("  LM iterations: %d (%d successful, %d unsuccessful)", status_.lm_iterations, status_.lm_successful_iterations, status_.lm_unsuccessful_iterations);
    logFormat("  CG iterations: %d", status_.cg_iterations);
}

}
