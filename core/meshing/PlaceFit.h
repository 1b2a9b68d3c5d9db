#pragma once

#include "core/geometry/KDTreeVectorOfVectorsAdaptor.h"

#include <Eigen/Geometry>
#include <vector>

/// Points, one for every few centimetres, with normals of either sign. Colours exist for all or for none.
struct SurfacePoints {
    std::vector<Eigen::Vector3d> points, normals, colors;

    /// Boxes around the parts that lie many metres apart, the one with most points first. Stray points, nearly alone in their
    /// cubic metre, belong to none.
    std::vector<Eigen::AlignedBox3d> parts() const;
    SurfacePoints within(const Eigen::AlignedBox3d& box) const;
};

/// How a cloud lies on another. No single figure tells right from wrong: in a pale room all colours agree everywhere, in a
/// corridor the next door is like this one, and what overlaps little can lie over anything.
struct PlaceFit {
    size_t pairs = 0;
    double paired = 0;          ///< share of the source's points that lie on the target
    double agreeing = 0;        ///< share of these whose colour is the same within a tenth, in the same light
    double alike = 0;           ///< correlation of their colours, means removed
    double detail = 0;          ///< the same with the means of each 25 cm removed: patterns, whatever the light and the paint
    double firm = 0;            ///< share of the pairs that face the direction which the fewest face: a third at most, 0 if it can slide
    double lever = 0;           ///< how many times as far the source can move as the pairs then part: high if they are a narrow rim
    double contradicting = 0;   ///< share of points shortly before or behind a parallel surface of the target
};

/// What other clouds are laid on.
class PlaceTarget {
public:
    /// With one point for every `spacing` metres.
    PlaceTarget(SurfacePoints surface, double spacing);
    const SurfacePoints& surface() const { return surface_; }

    /// Where the source comes to rest on the target from `begin`. Surfaces draw it from as far as `reaches` says, in metres, one
    /// after the other; where the target ends, nothing draws. Colours count too.
    Eigen::Isometry3d settle(const SurfacePoints& source, Eigen::Isometry3d begin, const std::vector<double>& reaches) const;

    /// `reach` is the distance up to which points lie on each other.
    PlaceFit fit(const SurfacePoints& source, const Eigen::Isometry3d& place, double reach) const;

private:
    SurfacePoints surface_;
    double spacing_;
    mvicp::KDTreeVectorOfVectorsAdaptor<Eigen::Vector3d> tree_;
    std::vector<Eigen::Matrix3d> slopes_;   ///< how the colour changes along the surface, a row for each channel
};
