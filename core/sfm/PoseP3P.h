#pragma once

#include "core/sfm/Viewport.h"

#include <Eigen/Core>
#include <cstdint>
#include <vector>

namespace sfm {

using Matrix34 = Eigen::Matrix<double, 3, 4>;   ///< [R | t], camera from world

/// The four cameras that see three points in the given directions (of any length). Some may be imaginary: those come
/// back as poor poses or not finite. None when the points lie on one line.
void pose_p3p(const Eigen::Vector3d (&points)[3], const Eigen::Vector3d (&directions)[3], std::vector<Matrix34>* poses);

/// The pose from which most correspondences of points and image positions are explained.
class RansacPoseP3P {
public:
    struct Options {
        int iterations = 1000;
        double inlier_threshold = 0.005;   ///< units of the longer image side
        bool log_progress = false;
    };
    struct Result {
        Matrix34 pose = Matrix34::Zero();
        std::vector<int> inliers;          ///< ascending; empty when no pose explains anything
    };

    explicit RansacPoseP3P(const Options& options) : options_(options) {}
    /// Works on all cores; the same `seed` gives the same result. Throws std::invalid_argument for fewer than three
    /// correspondences.
    Result estimate(const std::vector<Correspondence2D3D>& matches, const Eigen::Matrix3d& K, uint32_t seed) const;

private:
    Options options_;
};

}
