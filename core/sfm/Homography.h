#pragma once

#include "core/sfm/Viewport.h"

#include <Eigen/Core>
#include <cstdint>
#include <vector>

namespace sfm {

/// The homography H with (p2, 1) ~ H · (p1, 1), fitted to all correspondences; its scale is arbitrary.
/// Throws std::invalid_argument for fewer than four.
Eigen::Matrix3d homography_dlt(const std::vector<Correspondence2D2D>& matches);

/// The homography that most correspondences agree with. Where it explains nearly all of them, the scene is flat or
/// the camera only turned, and the two views tell nothing of depth.
class RansacHomography {
public:
    struct Options {
        int iterations = 1000;
        double inlier_threshold = 0.005;   ///< units of the longer image side
        bool log_progress = false;
        size_t enough = SIZE_MAX;          ///< ends once that many correspondences agree
    };
    struct Result {
        Eigen::Matrix3d homography = Eigen::Matrix3d::Zero();
        std::vector<int> inliers;          ///< ascending
    };

    explicit RansacHomography(const Options& options) : options_(options) {}
    /// The same `seed` gives the same result. Throws std::invalid_argument for fewer than four correspondences.
    Result estimate(const std::vector<Correspondence2D2D>& matches, uint32_t seed) const;

private:
    Options options_;
};

}
