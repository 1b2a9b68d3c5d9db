#pragma once

#include <Eigen/Core>
#include <nanoflann.hpp>
#include <optional>
#include <span>
#include <vector>

namespace mvicp {

/// Finds the nearest of some points. Refers to the caller's points, which must stay as they are, at least one.
/// Any number of threads may ask at once.
template <class Vector>
class KDTreeVectorOfVectorsAdaptor {
public:
    static constexpr int dimensions = Vector::RowsAtCompileTime;
    using Scalar = typename Vector::Scalar;
    using Found = std::vector<std::pair<uint32_t, Scalar>>;   ///< places in the list with squared distances

    explicit KDTreeVectorOfVectorsAdaptor(std::span<const Vector> points, size_t leafSize = 10)
        : points_(points), index_(dimensions, *this, nanoflann::KDTreeSingleIndexAdaptorParams(leafSize)) {}
    KDTreeVectorOfVectorsAdaptor(const KDTreeVectorOfVectorsAdaptor&) = delete;

    struct Nearest {
        uint32_t place;
        Scalar squaredDistance;
    };
    /// The nearest point that is closer than the root of `squaredLimit`.
    std::optional<Nearest> nearest(const Vector& point, Scalar squaredLimit = std::numeric_limits<Scalar>::max()) const {
        Nearest found{};
        nanoflann::KNNResultSet<Scalar, uint32_t> result(1);
        result.init(&found.place, &found.squaredDistance);
        found.squaredDistance = squaredLimit;   // the search skips whatever lies beyond
        index_.findNeighbors(result, point.data(), nanoflann::SearchParams());
        if (!result.size()) return {};
        return found;
    }

    /// All points closer than the root of `squaredRadius`, in no order that means anything.
    void within(const Vector& point, Scalar squaredRadius, Found& found) const {
        index_.radiusSearch(point.data(), squaredRadius, found, nanoflann::SearchParams(32, 0, false));
    }

    // What the index asks for.
    size_t kdtree_get_point_count() const { return points_.size(); }
    Scalar kdtree_get_pt(size_t place, size_t dimension) const { return points_[place][Eigen::Index(dimension)]; }
    template <class Box>
    bool kdtree_get_bbox(Box&) const { return false; }

private:
    std::span<const Vector> points_;
    nanoflann::KDTreeSingleIndexAdaptor<nanoflann::L2_Simple_Adaptor<Scalar, KDTreeVectorOfVectorsAdaptor>, KDTreeVectorOfVectorsAdaptor, dimensions, uint32_t> index_;
};

}
