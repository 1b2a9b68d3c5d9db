#pragma once

#include <Eigen/Core>
#include <array>
#include <cstdint>
#include <vector>

/// The points of a cloud in at most 27 bytes each. Normals and colours exist for every point or for none.
struct CloudPoints {
    using Color = Eigen::Matrix<uint8_t, 3, 1>;   ///< red, green, blue

    std::vector<Eigen::Vector3f> points, normals;
    std::vector<Color> colors;
    Eigen::Vector3d origin{0, 0, 0};        ///< of all points: world coordinates have more digits than a float; else zero

    Eigen::Vector3d point(size_t i) const { return origin + points[i].cast<double>(); }
    /// Gives the points another origin. They stay where they are.
    void moveOrigin(const Eigen::Vector3d& to);
    /// Leaves out points that aren't finite.
    void dropNonFinite();
};

/// The origin that suits points around this one.
Eigen::Vector3d originNear(const Eigen::Vector3d& middle);
