#pragma once

#include <Eigen/Core>
#include <cstddef>
#include <memory>
#include <vector>

/// The working cloud of the template registration: metres, single precision.
struct FloatCloud {
    std::vector<Eigen::Vector3f> points;
    std::vector<Eigen::Vector3f> normals;   ///< one for each point, or they count for nothing

    bool hasNormals() const { return normals.size() == points.size(); }
};

struct NeighborEntry {
    size_t index;
    float squaredDistance;
};

/// The nearest neighbours of every point of a template, the point itself first.
using RegularizationGraph = std::vector<std::vector<NeighborEntry>>;

/// A rigid transform for every point of a template.
struct WarpField : std::vector<Eigen::Matrix4f> {
    using vector::vector;

    static WarpField identity(size_t count) { return WarpField(count, Eigen::Matrix4f::Identity()); }
    /// Each point moved by its own transform. Input and output may be the same.
    void applyToPoints(const std::vector<Eigen::Vector3f>& points, std::vector<Eigen::Vector3f>& moved) const;
    void applyToPointsAndNormals(const FloatCloud& cloud, FloatCloud& moved) const;
};

/// Exact searches among points, which must outlive the tree and stay as they are. They must be finite.
/// Every list is ordered by distance.
class PointTree {
public:
    explicit PointTree(const std::vector<Eigen::Vector3f>& points);
    ~PointTree();
    /// Up to `count` of the nearest points that lie closer than the root of `squaredRadius`.
    void nearest(const Eigen::Vector3f& place, size_t count, float squaredRadius, std::vector<NeighborEntry>& found) const;

private:
    struct Index;
    std::unique_ptr<Index> index_;
};

/// Gives each point the normal of the plane through its `count` nearest neighbours within `radius` metres, on the side of the
/// coordinates' origin. Points with fewer than three, themselves included, get NaN.
void computeNormals(FloatCloud& cloud, size_t count, float radius);

/// Leaves one point for every occupied cube of `binSize` metres: the mean of its points. Normals that face away from
/// the others of their cube count turned round.
void downsampleToGrid(FloatCloud& cloud, float binSize, size_t minPointsPerBin);

/// Takes out points whose place or normal isn't finite. Those from the end fill the holes.
void dropNonFinitePoints(FloatCloud& cloud);

RegularizationGraph buildRegularizationGraph(const std::vector<Eigen::Vector3f>& points, size_t neighbors);

/// A point of the warped template with the target point that lies nearest.
struct Correspondence {
    size_t dstIndex, srcIndex;
    float squaredDistance;
};

/// Finds where the points of a warped template belong on the target. Both clouds must outlive it and stay as they are.
class CorrespondenceSearch {
public:
    CorrespondenceSearch(const std::vector<Eigen::Vector3f>& target, const std::vector<Eigen::Vector3f>& source) : target_(target), source_(source) {}

    float maxSquaredDistance = 1e-4f;   ///< farther points belong together no more
    void findCorrespondences(const WarpField& warp);
    const std::vector<Correspondence>& correspondences() const { return correspondences_; }

private:
    const std::vector<Eigen::Vector3f>&target_, &source_;
    std::vector<Eigen::Vector3f> warped_;
    std::unique_ptr<PointTree> tree_;   // made at the first search
    std::vector<Correspondence> correspondences_;
};
