/*
 * Moves a cloud's origin while its points stay in place, drops non-finite points in order, and
 * picks an origin for far-off coordinates.
 */
#include "core/geometry/CloudPoints.h"

#include "core/base/Parallel.h"

#include <algorithm>

void CloudPoints::moveOrigin(const Eigen::Vector3d& to) {
    if (to == origin) return;
    parallelFor(points.size(), [&](size_t i) { points[i] = (point(i) - to).cast<float>(); }, 1 << 14);
    // Must come after the loop, where point(i) still adds the old origin.
    origin = to;
}

void CloudPoints::dropNonFinite() {
    size_t kept = 0;
    for (size_t i = 0; i < points.size(); ++i) {
        if (!points[i].allFinite()) continue;
        if (kept != i) {
            points[kept] = points[i];
            if (!normals.empty()) normals[kept] = normals[i];
            if (!colors.empty()) colors[kept] = colors[i];
        }
        ++kept;
    }
    points.resize(kept);
    if (!normals.empty()) normals.resize(kept);
    if (!colors.empty()) colors.resize(kept);
}

Eigen::Vector3d originNear(const Eigen::Vector3d& middle) {
    constexpr double exact = 8000;   // metres within which a float has half a millimetre
    // Near the world's zero no origin is needed; a middle at x = 500000.4 gives 500000.
    if (!(middle.cwiseAbs().maxCoeff() > exact)) return Eigen::Vector3d::Zero();
    return middle.array().round();
}
