/*
 * Supplies the true cameras and points that the tests of geometry and reconstruction are measured
 * against, and projects a point into a camera, with noise if asked. Points and noise come from one
 * seeded generator, so results repeat as long as the calls keep their order.
 */
#pragma once

#include "core/sfm/Viewport.h"

#include <Eigen/Geometry>
#include <random>

/// Cameras on an arc round a cloud of points, as a reconstruction should find them.
struct KnownScene {
    std::vector<sfm::CameraPose> poses;
    std::vector<Eigen::Vector3d> points;
    double noise = 0;   ///< of the observations, in units of the image
    std::mt19937 random{5};

    KnownScene(size_t cameras, size_t count, double noise = 0, double focal_length = 0.8) : noise(noise) {
        std::uniform_real_distribution<double> side(-1, 1);
        for (size_t i = 0; i < count; ++i) points.emplace_back(side(random), side(random), side(random));
        for (size_t i = 0; i < cameras; ++i) {
            const double angle = 1.5 * double(i) / double(cameras);
            const Eigen::Vector3d center(5 * std::sin(angle), 0.7 * std::sin(3 * angle), -5 * std::cos(angle));
            sfm::CameraPose& pose = poses.emplace_back();
            pose.set_focal_length(focal_length);
            // The camera looks at the origin. The rows of R are its axes in the world, and t = -R
            // * center puts the centre at zero.
            const Eigen::Vector3d z = -center.normalized(), x = Eigen::Vector3d::UnitY().cross(z).normalized();
            pose.R << x.transpose(), z.cross(x).transpose(), z.transpose();
            pose.t = -pose.R * center;
        }
    }

    Eigen::Vector2d seen(size_t camera, size_t point) {
        std::normal_distribution<double> error(0, noise);
        const sfm::CameraPose& pose = poses[camera];
        const Eigen::Vector2d exact = (pose.K * (pose.R * points[point] + pose.t)).hnormalized();
        // Without noise the generator is not advanced.
        return noise > 0 ? Eigen::Vector2d(exact.x() + error(random), exact.y() + error(random)) : exact;
    }
};
