#pragma once

#include "core/geometry/SimpleObjMesh.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>

inline double areaOf(const SimpleObjMesh& mesh) {
    auto corner = [&](size_t i) { return Eigen::Vector3d(Eigen::Vector3f(&mesh.positions[3 * size_t(mesh.indices[i])]).cast<double>()); };
    double area = 0;
    for (size_t i = 0; i < mesh.indices.size(); i += 3) area += (corner(i + 1) - corner(i)).cross(corner(i + 2) - corner(i)).norm() / 2;
    return area;
}

/// How far a vertex may go, in the mean, from the planes that it stands for: less than a wanted face is wide, more than noise needs.
/// Rims, tunnels and crumbs can't always shrink as much as the target asks; the other faces must not pay for them.
inline double farthestMove(double area, size_t targetFaces) { return 0.3 * std::sqrt(area / double(std::max(targetFaces, size_t(1)))); }
