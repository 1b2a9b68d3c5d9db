#pragma once

#include "core/sfm/Viewport.h"

#include <Eigen/Core>
#include <cstdint>
#include <vector>

namespace sfm {

// A fundamental matrix F ties the places where two views show one point: (p2, 1)ᵀ · F · (p1, 1) = 0.

using Points8 = Eigen::Matrix<double, 3, 8>;     ///< columns (x, y, 1)

/// From exactly eight correspondences.
void fundamental_8_point(const Points8& points_1, const Points8& points_2, Eigen::Matrix3d* fundamental);
/// From eight or more, else throws std::invalid_argument. Not yet of rank 2.
void fundamental_least_squares(const std::vector<Correspondence2D2D>& correspondences, Eigen::Matrix3d* fundamental);
/// Gives the matrix rank 2.
void enforce_fundamental_constraints(Eigen::Matrix3d* fundamental);
/// The squared distance of a correspondence from F, in image units.
double sampson_distance(const Eigen::Matrix3d& fundamental, const Correspondence2D2D& correspondence);

/// The four placings of the second camera that an essential matrix allows; their K stays zero.
/// Throws std::runtime_error for a matrix that is none.
void pose_from_essential(const Eigen::Matrix3d& essential, std::vector<CameraPose>* poses);

/// The fundamental matrix that most correspondences agree with.
class RansacFundamental {
public:
    struct Options {
        int iterations = 1000;
        double inlier_threshold = 0.0015;
        bool log_progress = false;
    };
    struct Result {
        Eigen::Matrix3d fundamental = Eigen::Matrix3d::Zero();
        std::vector<int> inliers;                ///< ascending
    };

    explicit RansacFundamental(const Options& options) : options_(options) {}
    /// The same `seed` gives the same result. Throws std::invalid_argument for fewer than eight correspondences.
    void estimate(const std::vector<Correspondence2D2D>& correspondences, uint32_t seed, Result* result) const;

private:
    Options options_;
};

}
