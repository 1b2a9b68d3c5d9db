#pragma once

#include "core/sfm/Viewport.h"

#include <Eigen/Core>
#include <cmath>
#include <vector>

namespace sfm {

/// The point that two or more views see at `positions`. Not finite where the rays are parallel.
/// Throws std::invalid_argument for fewer than two views or lists of different lengths.
Eigen::Vector3d triangulate_linear(const std::vector<Eigen::Vector2f>& positions, const std::vector<const CameraPose*>& poses);
Eigen::Vector3d triangulate_pair(const Correspondence2D2D& match, const CameraPose& pose_1, const CameraPose& pose_2);

/// Whether the point of `triangulate_pair` lies before both cameras.
bool is_in_front_of_both(const Correspondence2D2D& match, const CameraPose& pose_1, const CameraPose& pose_2);

/// Finds the place of a track some of whose observations may be wrong.
class Triangulate {
public:
    struct Options {
        double max_error = 0.01;                   ///< farthest that an observation may lie from the point's image
        double min_ray_angle = M_PI / 180;         ///< radians between the two rays that place the point; 0: any
        int min_views = 2;                         ///< observations that must agree
    };
    struct Statistics {
        int new_tracks = 0, rejected_large_error = 0, rejected_unstable_angle = 0;
        Statistics& operator+=(const Statistics& other);
    };

    explicit Triangulate(const Options& options) : options_(options), cos_min_ray_angle_(std::cos(options.min_ray_angle)) {}

    /// The point of the pair of observations that most others agree with; `outliers` receives the places of those that
    /// don't. False, with position and outliers untouched, when no pair is good enough.
    bool triangulate(const std::vector<const CameraPose*>& poses, const std::vector<Eigen::Vector2f>& positions, Eigen::Vector3f* position,
                     Statistics* statistics = nullptr, std::vector<size_t>* outliers = nullptr) const;

    static void print_statistics(const Statistics& statistics);

private:
    Options options_;
    double cos_min_ray_angle_;
};

}
