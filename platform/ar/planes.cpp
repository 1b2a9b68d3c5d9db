/*
 * Turns the depth regions of one frame into level or upright planes, and lets plane anchors grow
 * with what is seen later. `findPlanes` gives planes with sample points in the world, `anchorOf`
 * makes an anchor from one, and `isSame` tells whether a known anchor can take it in through
 * `merged`. An anchor's origin is the middle of its rectangle, with x and z along the sides and y
 * along the normal, and its extent holds full side lengths. `asSeen` leads back from an anchor to
 * the seen form.
 */
#include "platform/ar/planes.h"

#include "platform/ar/PlaneRegions.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>

namespace ar {
namespace {
using Eigen::Matrix4f;
using Eigen::Vector2f;
using Eigen::Vector3f;

constexpr float leastLength = 0.25f, leastWidth = 0.12f;   // metres: smaller ones are mostly pieces of something round
constexpr float samePlane = 0.02f, sameBand = 0.3f;   // metres across the plane, and along it
// Compared with the dot product of two unit normals, so larger means closer; opposite normals
// never match.
const float sameNormal = std::cos(3 * float(M_PI) / 180);
constexpr float mostWeight = 1e6f;                    // old views fade, as tracking may drift

struct Extent {
    Vector2f low = Vector2f::Constant(INFINITY), high = Vector2f::Constant(-INFINITY);   // along x and z
};

/// Without the outermost points, which may be others that happen to lie in the plane.
Extent extentIn(const Matrix4f& transform, const std::vector<Vector3f>& points) {
    const Matrix4f inverse = transform.inverse();
    Extent extent;
    for (int axis = 0; axis < 2; ++axis) {
        std::vector<float> values;
        for (const Vector3f& point : points) values.push_back(inverse.row(2 * axis).dot(point.homogeneous()));
        // Two in a hundred are dropped at either end: of 200 points, `low` is the fifth smallest
        // and `high` the fifth largest. Below 50 points nothing is dropped. There must be at least
        // one.
        const size_t strays = values.size() / 50;
        std::nth_element(values.begin(), values.begin() + ptrdiff_t(strays), values.end());
        extent.low[axis] = values[strays];
        std::nth_element(values.begin(), values.end() - 1 - ptrdiff_t(strays), values.end());
        extent.high[axis] = values[values.size() - 1 - strays];
    }
    return extent;
}

Extent extentOf(const Anchor& anchor) { return {-anchor.plane->extent / 2, anchor.plane->extent / 2}; }

Vector3f mean(const std::vector<Vector3f>& points) {
    Vector3f sum = Vector3f::Zero();
    for (const Vector3f& point : points) sum += point;
    return sum / float(points.size());
}

/// Keeps the heading of `transform`.
void setNormal(Matrix4f& transform, const Vector3f& normal) {
    // Takes the part along the normal out of the old x axis, so `normal` must have unit length and
    // not be parallel to x. The cross product then keeps the axes right-handed.
    const Vector3f x = transform.col(0).head<3>(), across = (x - x.dot(normal) * normal).normalized();
    transform.col(0).head<3>() = across, transform.col(1).head<3>() = normal, transform.col(2).head<3>() = across.cross(normal);
}

Anchor placed(Anchor anchor, const Extent& extent) {
    // The origin has to be in the middle again, as `extentOf` counts half the size either way.
    // From -0.2 to 0.6 along x, it moves by 0.2 and the extent is 0.8.
    const Vector2f middle = (extent.low + extent.high) / 2;
    anchor.transform.col(3) += anchor.transform.col(0) * middle.x() + anchor.transform.col(2) * middle.y();
    anchor.plane->extent = extent.high - extent.low;
    return anchor;
}
}

std::vector<SeenPlane> findPlanes(const DepthSurface& surface) {
    const Matrix4f& worldFromImage = surface.worldFromImage();
    const Vector3f eye = worldFromImage.col(3).head<3>();
    std::vector<SeenPlane> planes;
    for (const PlaneRegion& region : findPlaneRegions(surface.metres(), surface.camera())) {
        SeenPlane plane{leveled(worldFromImage.topLeftCorner<3, 3>() * region.normal), {}, 0};
        for (const Vector3f& point : region.points) {
            plane.points.push_back((worldFromImage * point.homogeneous()).head<3>());
            // A point at 1 m counts 0.5, one at 2 m only about 0.06.
            plane.weight += 1 / (1 + std::pow(point.z(), 4.f));
        }
        if (plane.normal.dot(eye - plane.points.front()) < 0) plane.normal *= -1;
        if (!isAligned(plane.normal, RaycastAlignment::Horizontal) && !isAligned(plane.normal, RaycastAlignment::Vertical)) continue;
        const Vector2f size = anchorOf(plane).plane->extent;
        if (size.maxCoeff() >= leastLength && size.minCoeff() >= leastWidth) planes.push_back(std::move(plane));
    }
    return planes;
}

Anchor anchorOf(const SeenPlane& plane) {
    Anchor anchor;
    anchor.plane = Plane{.horizontal = isAligned(plane.normal, RaycastAlignment::Horizontal), .extent = Vector2f::Zero(), .weight = plane.weight};
    anchor.transform = surfaceAxes(mean(plane.points), plane.normal, -Vector3f::UnitZ());
    return placed(anchor, extentIn(anchor.transform, plane.points));
}

bool isSame(const Anchor& anchor, const SeenPlane& plane) {
    const Vector3f normal = anchor.transform.col(1).head<3>();
    if (!anchor.plane || normal.dot(plane.normal) < sameNormal) return false;
    if (std::abs(normal.dot(mean(plane.points) - anchor.transform.col(3).head<3>())) > samePlane) return false;
    const Extent known = extentOf(anchor), seen = extentIn(anchor.transform, plane.points);
    return ((seen.low - known.high).array() < sameBand).all() && ((known.low - seen.high).array() < sameBand).all();
}

Anchor merged(const Anchor& anchor, const SeenPlane& plane) {
    Anchor better = anchor;
    // With weights of 30 seen and 90 known, the anchor goes a quarter of the way to the new plane.
    const float share = plane.weight / (plane.weight + anchor.plane->weight);
    const Vector3f before = anchor.transform.col(1).head<3>(), normal = leveled((before + share * (plane.normal - before)).normalized());
    const Vector3f middle = anchor.transform.col(3).head<3>();
    setNormal(better.transform, normal);
    // Moves only along the normal, so the known extent still counts from the same origin when the
    // two are joined below.
    better.transform.col(3).head<3>() += share * normal.dot(mean(plane.points) - middle) * normal;
    better.plane->weight = std::min(anchor.plane->weight + plane.weight, mostWeight);
    const Extent known = extentOf(anchor), seen = extentIn(better.transform, plane.points);
    return placed(better, {known.low.cwiseMin(seen.low), known.high.cwiseMax(seen.high)});
}

SeenPlane asSeen(const Anchor& anchor) {
    // Four points are too few for `extentIn` to drop one, so the whole rectangle counts.
    SeenPlane plane{anchor.transform.col(1).head<3>(), {}, anchor.plane->weight};
    for (const float x : {-0.5f, 0.5f})
        for (const float z : {-0.5f, 0.5f})
            plane.points.push_back((anchor.transform * Eigen::Vector4f(x * anchor.plane->extent.x(), 0, z * anchor.plane->extent.y(), 1)).head<3>());
    return plane;
}

}
