#pragma once

#include "core/Fusion/DepthView.h"
#include "core/base/Parallel.h"
#include "core/base/Pixels.h"

#include <Eigen/Geometry>
#include <cmath>
#include <random>

/// A room of 3 × 2.4 × 3 m around the origin with a ball of 0.4 m and a board of 3 cm, whose surface is known.
struct BallInRoom {
    static float distance(const Eigen::Vector3f& p) {
        const float ball = p.norm() - 0.4f;
        const float walls = (Eigen::Vector3f(1.5f, 1.2f, 1.5f) - p.cwiseAbs()).minCoeff();
        const Eigen::Vector3f q = (p - Eigen::Vector3f(0, -0.6f, 0)).cwiseAbs() - Eigen::Vector3f(0.6f, 0.015f, 0.5f);
        const float board = q.cwiseMax(0).norm() + std::min(q.maxCoeff(), 0.f);
        return std::min({ball, walls, board});
    }

    static CameraParameters camera(int width = 256, int height = 192) {
        return CameraParameters{256, 192, 190, 190, 127.5f, 95.5f}.scaledTo(width, height);
    }

    /// Camera number `i` of `count` on a circle around the ball, in image axes.
    static Eigen::Matrix4f pose(int i, int count, const Eigen::Vector3f& centre = {0, 0, 0}) {
        const float angle = 6.2832f * float(i) / float(count);
        const Eigen::Vector3f eye(1.2f * std::sin(angle), 0.9f * std::cos(angle * 3), 1.2f * std::cos(angle));
        const Eigen::Vector3f forward = (Eigen::Vector3f(0, -0.2f, 0) - eye).normalized();
        const Eigen::Vector3f right = forward.cross(Eigen::Vector3f::UnitY()).normalized();
        Eigen::Matrix4f pose = Eigen::Matrix4f::Identity();
        pose.block<3, 4>(0, 0) << right, forward.cross(right), forward, eye + centre;
        return pose;
    }

    static PixelsF depth(const CameraParameters& camera, const Eigen::Matrix4f& worldFromCamera, float noise = 0,
                         unsigned seed = 1) {
        PixelsF image(camera.image_width, camera.image_height);
        parallelFor(size_t(image.height), [&](size_t y) {
            for (int x = 0; x < image.width; ++x) {
                const Eigen::Vector3f ray((float(x) - camera.principal_x) / camera.focal_x,
                                          (float(y) - camera.principal_y) / camera.focal_y, 1);
                const Eigen::Vector3f direction = worldFromCamera.topLeftCorner<3, 3>() * ray.normalized();
                float along = 0;
                for (int step = 0; step < 200; ++step) {
                    const float free = distance(worldFromCamera.topRightCorner<3, 1>() + along * direction);
                    along += free;
                    if (free < 1e-4f) break;
                }
                image.at(x, int(y)) = along / ray.norm();
            }
        });
        std::mt19937 random(seed);
        std::normal_distribution<float> error(0, noise);
        if (noise > 0)
            for (float& d : image.data) d += error(random);
        return image;
    }
};
