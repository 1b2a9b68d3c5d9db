#pragma once

#include "core/geometry/SimpleObjMesh.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <vector>

/// Points spread evenly over a surface, always the same ones. Vertices would tell more of places that have many.
inline std::vector<Eigen::Vector3f> surfacePoints(const SimpleObjMesh& mesh, size_t count = 300'000) {
    auto corner = [&](size_t face, size_t k) { return Eigen::Vector3f(&mesh.positions[3 * size_t(mesh.indices[3 * face + k])]); };
    std::vector<double> areas;   // of all faces so far
    for (size_t face = 0; face < mesh.numFaces(); ++face)
        areas.push_back((areas.empty() ? 0 : areas.back()) + double((corner(face, 1) - corner(face, 0)).cross(corner(face, 2) - corner(face, 0)).norm()));
    std::vector<Eigen::Vector3f> points;
    for (size_t i = 0; i < count && !areas.empty(); ++i) {
        const double at = (double(i) + 0.5) / double(count) * areas.back();
        const size_t face = std::min(size_t(std::lower_bound(areas.begin(), areas.end(), at) - areas.begin()), areas.size() - 1);
        float u = float(i * 7919 % 1009) / 1009, v = float(i * 104'729 % 2003) / 2003;
        if (u + v > 1) u = 1 - u, v = 1 - v;
        points.push_back(corner(face, 0) + u * (corner(face, 1) - corner(face, 0)) + v * (corner(face, 2) - corner(face, 0)));
    }
    return points;
}
