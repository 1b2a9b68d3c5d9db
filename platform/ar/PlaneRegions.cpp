/*
 * Splits a depth image into flat regions by growing them from its flattest blocks. A plane is
 * first fitted to each block of pixels; starting at the blocks with the least deviation,
 * neighbouring blocks that agree are merged and the plane is solved again after each. The finished
 * plane then collects single points from its blocks and beyond them, which gives finer edges than
 * blocks could. Two grids record which blocks and points are taken, so earlier, flatter regions
 * have the first choice.
 */
#include "platform/ar/PlaneRegions.h"

#include <Eigen/Eigenvalues>
#include <algorithm>
#include <cmath>

namespace ar {
namespace {
using Eigen::Matrix3d;
using Eigen::Vector2i;
using Eigen::Vector3d;

constexpr int side = 16, every = 4;          // pixels of a block, and between the points that are kept
constexpr int spots = side / every;
// 64 points, as many as four full blocks hold.
constexpr int leastPoints = 4 * spots * spots;
constexpr double reach = 0.015;              // metres from the plane: of a point, and of a block on the mean
const double alike = std::cos(10 * M_PI / 180);   // the normals of a block and its plane
const Vector2i neighbours[] = {{1, 0}, {-1, 0}, {0, 1}, {0, -1}};

/// The best plane through points that were added up.
struct Fit {
    Vector3d sum = Vector3d::Zero(), mean = Vector3d::Zero(), normal = Vector3d::Zero();
    Matrix3d products = Matrix3d::Zero();
    int count = 0;
    // Stays infinite until solved, so a block with too little depth fails every test against
    // `reach`.
    double deviation = INFINITY;

    void add(const Fit& other) { sum += other.sum, products += other.products, count += other.count; }
    // The normal is the direction in which the points scatter least: the eigenvector of the
    // covariance's smallest eigenvalue, which Eigen puts first. Rounding can make that eigenvalue
    // slightly negative, hence the limit at 0 before the root. Needs a count above 0.
    void solve() {
        mean = sum / count;
        Eigen::SelfAdjointEigenSolver<Matrix3d> axes;
        axes.computeDirect(products / count - mean * mean.transpose());
        normal = axes.eigenvectors().col(0);
        deviation = std::sqrt(std::max(0., axes.eigenvalues()[0]));
    }
    double distance(const Vector3d& point) const { return std::abs(normal.dot(point - mean)); }
};

Vector3d pointAt(const PixelsF& metres, const CameraParameters& camera, int x, int y) {
    const double z = metres.at(x, y);
    return {(x - camera.principal_x) / camera.focal_x * z, (y - camera.principal_y) / camera.focal_y * z, z};
}

Fit fitBlock(const PixelsF& metres, const CameraParameters& camera, int left, int top) {
    Fit fit;
    for (int y = top; y < top + side; ++y)
        for (int x = left; x < left + side; ++x) {
            if (!(metres.at(x, y) > 0)) continue;
            const Vector3d point = pointAt(metres, camera, x, y);
            fit.sum += point, fit.products += point * point.transpose(), ++fit.count;
        }
    // At least 128 of the 256 pixels must have depth.
    if (fit.count >= side * side / 2) fit.solve();
    return fit;
}

/// Calls `take` with the neighbours of places, and with those of each one it says yes to, the near ones first.
template <class Take>
void spread(std::vector<Vector2i> places, const Take& take) {
    // Goes by index because `places` grows during the loop, which would invalidate iterators.
    // `take` must refuse what it has accepted before, or this never ends.
    for (size_t i = 0; i < places.size(); ++i)
        for (const Vector2i& step : neighbours)
            if (const Vector2i next = places[i] + step; take(next)) places.push_back(next);
}
}

std::vector<PlaneRegion> findPlaneRegions(const PixelsF& metres, const CameraParameters& camera) {
    // Pixels left over at the right and lower borders belong to no block, but the points there can
    // still be reached in the second step.
    Pixels<Fit> blocks(metres.width / side, metres.height / side);
    std::vector<Vector2i> seeds;
    for (int y = 0; y < blocks.height; ++y)
        for (int x = 0; x < blocks.width; ++x)
            if ((blocks.at(x, y) = fitBlock(metres, camera, x * side, y * side)).deviation < reach) seeds.push_back({x, y});
    const auto deviation = [&](const Vector2i& at) { return blocks.at(at.x(), at.y()).deviation; };
    std::stable_sort(seeds.begin(), seeds.end(), [&](const Vector2i& a, const Vector2i& b) { return deviation(a) < deviation(b); });

    const auto isIn = [](const auto& grid, const Vector2i& at) { return at.x() >= 0 && at.y() >= 0 && at.x() < grid.width && at.y() < grid.height; };
    Pixels8 blockTaken(blocks.width, blocks.height), pointTaken(metres.width / every, metres.height / every);
    std::vector<PlaneRegion> regions;
    for (const Vector2i& seed : seeds) {
        if (blockTaken.at(seed.x(), seed.y())) continue;
        // First whole blocks, each of which makes the plane better known.
        Fit plane = blocks.at(seed.x(), seed.y());
        std::vector<Vector2i> own{seed};
        blockTaken.at(seed.x(), seed.y()) = 1;
        spread(own, [&](const Vector2i& at) {
            if (!isIn(blocks, at) || blockTaken.at(at.x(), at.y())) return false;
            const Fit& block = blocks.at(at.x(), at.y());
            // The sign of a fitted normal is arbitrary, so only the size of the product counts.
            if (!(block.deviation < reach) || plane.distance(block.mean) > reach || std::abs(plane.normal.dot(block.normal)) < alike) return false;
            plane.add(block);
            plane.solve();
            own.push_back(at);
            blockTaken.at(at.x(), at.y()) = 1;
            return true;
        });

        // Then the points in them and around, up to the plane's edges.
        PlaneRegion region{plane.normal.cast<float>(), {}};
        std::vector<Vector2i> places;
        const auto take = [&](const Vector2i& at) {
            if (!isIn(pointTaken, at) || pointTaken.at(at.x(), at.y())) return false;
            // The pixel in the middle of each 4 by 4 cell: 2, 6, 10 and 14 within a block.
            const int x = at.x() * every + every / 2, y = at.y() * every + every / 2;
            if (!(metres.at(x, y) > 0)) return false;
            const Vector3d point = pointAt(metres, camera, x, y);
            if (plane.distance(point) > reach) return false;
            region.points.push_back(point.cast<float>());
            places.push_back(at);
            pointTaken.at(at.x(), at.y()) = 1;
            return true;
        };
        // Block (2, 1) starts at point (8, 4). Points that are taken, unmeasured or off the plane
        // are refused here too.
        for (const Vector2i& block : own)
            for (int i = 0; i < spots * spots; ++i) take(block * spots + Vector2i(i % spots, i / spots));
        spread(places, take);
        // A region that is too small gives its points back for later planes; its blocks stay taken
        // and start no other region.
        if (region.points.size() >= leastPoints) regions.push_back(std::move(region));
        else for (const Vector2i& at : places) pointTaken.at(at.x(), at.y()) = 0;
    }
    return regions;
}

}
