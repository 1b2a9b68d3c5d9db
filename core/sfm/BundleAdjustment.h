#pragma once

#include "core/base/Job.h"
#include "core/sfm/BlockSystem.h"
#include "core/sfm/LinearSolver.h"

#include <Eigen/Core>
#include <array>
#include <cstdint>
#include <vector>

namespace sfm::ba {

struct Camera {
    double focal_length = 0;                                   ///< in the units of the observations
    std::array<double, 2> distortion{0, 0};                    ///< factors of r² and r⁴
    Eigen::Vector3d translation = Eigen::Vector3d::Zero();     ///< camera from world
    Eigen::Matrix3d rotation = Eigen::Matrix3d::Identity();
};

struct Point {
    Eigen::Vector3d pos;
    bool is_constant = false;                                  ///< takes part and never moves
};

struct Observation {
    Eigen::Vector2d pos;
    int camera_id, point_id;
};

enum class BundleMode { Cameras = 1, Points = 2, CamerasAndPoints = 3 };

/// Moves cameras, points or both so that the points' images meet the observations as closely as possible
/// (Levenberg-Marquardt on the sum of squared distances).
class BundleAdjustment {
public:
    struct Options {
        bool verbose = false;
        BundleMode mode = BundleMode::CamerasAndPoints;
        bool fixed_intrinsics = false;                         ///< keep focal length and distortion
        int max_lm_iterations = 50;
        int min_lm_iterations = 0;                             ///< before these no rule ends the work
        double delta_mse_ratio_threshold = 1e-4;               ///< end when a round improves by a smaller part
        double mse_threshold = 1e-8;                           ///< end below this error
        LinearSolver::Options linear_opts = {};                ///< the adjustment sets the radius and the block size
    };
    struct Status {
        double initial_mse = 0, final_mse = 0;                 ///< squared distance, mean over the observations
        int lm_iterations = 0, lm_successful_iterations = 0, lm_unsuccessful_iterations = 0;
        int cg_iterations = 0;
        uint64_t runtime_ms = 0;
    };

    explicit BundleAdjustment(const Options& options);

    // The caller keeps these; `optimize` changes cameras and points in place.
    void set_cameras(std::vector<Camera>* cameras) { cameras_ = cameras; }
    void set_points(std::vector<Point>* points) { points_ = points; }
    void set_observations(const std::vector<Observation>* observations) { observations_ = observations; }

    /// Throws std::invalid_argument for input that makes no sense. A cancelled job ends it after the present round.
    Status optimize(const Job& job = {});
    void print_status(bool detailed = false) const;

private:
    void sanity_checks() const;
    void lm_optimize(const Job& job);
    /// The errors, two an observation, after a step that is not taken yet. Null: as things are.
    void compute_residuals(const DenseVector* delta, DenseVector* F) const;
    void apply_update(const DenseVector& delta, std::vector<Camera>& cameras, std::vector<Point>& points) const;
    void update_camera(const double* delta, Camera& camera) const;
    /// `by_camera` 2 × block and `by_point` 2 × 3, row by row.
    void observation_derivatives(const Observation& observation, double* by_camera, double* by_point) const;
    void build_jacobians(SparseMatrix* Jc, SparseMatrix* Jp) const;

    bool moves_cameras() const { return int(options_.mode) & 1; }
    bool moves_points() const { return int(options_.mode) & 2; }
    size_t block_size() const { return size_t(options_.linear_opts.camera_block_size); }

    Options options_;
    Status status_;
    std::vector<Camera>* cameras_ = nullptr;
    std::vector<Point>* points_ = nullptr;
    const std::vector<Observation>* observations_ = nullptr;
};

}
