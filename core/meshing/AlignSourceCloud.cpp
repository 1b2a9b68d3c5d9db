#include "core/meshing/AlignSourceCloud.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/meshing/PlaceSearch.h"

#include <algorithm>
#include <open3d/geometry/PointCloud.h>

using open3d::geometry::PointCloud;
using Eigen::AlignedBox3d, Eigen::Isometry3d, Eigen::Vector3d;

namespace {
constexpr double fine = 0.03, rough = 0.08;   // metres between points

PointCloud placed(const SimpleCloud& cloud, const Eigen::Matrix4d& transform, bool colored) {
    PointCloud all;
    all.points_.resize(cloud.numPoints());
    const Eigen::Affine3d place(transform);
    if (colored) all.colors_.resize(cloud.numPoints());
    parallelFor(all.points_.size(), [&](size_t i) {
        all.points_[i] = place * cloud.point(i);
        if (colored) all.colors_[i] = cloud.color(i).cast<double>() / 255;
    }, 4096);
    return all;
}

/// One point for every `voxel` metres.
SurfacePoints thinned(const PointCloud& cloud, double voxel) {
    const auto thin = cloud.VoxelDownSample(voxel);
    thin->EstimateNormals(open3d::geometry::KDTreeSearchParamHybrid(3 * voxel, 30));
    return {std::move(thin->points_), std::move(thin->normals_), std::move(thin->colors_)};
}

struct Place {
    Isometry3d move;   ///< of the source from where it started
    PlaceFit fit;
    bool isUpright() const { return move(1, 1) > 0.985; }   // within 10 degrees
    bool holds(bool colored) const {
        // A plain wall lies on any other, also from behind, and a strip of floor and walls anywhere along them: up to 0.015 firm.
        if (fit.pairs < 300 || fit.paired < 0.03 || fit.firm < 0.02 || !isUpright()) return false;
        if (fit.lever > 20) return false;   // cuts that only touch are drawn over each other until they share a rim: 25 and more
        const bool exact = fit.contradicting <= 0.005;   // a pale room 28 cm off had 0.008
        if (!colored) return exact && fit.paired >= 2.0 / 3;
        if (exact && fit.agreeing >= 0.8 && fit.alike >= 0.6) return true;
        // A real camera's poses drift and its white wanders; then the patterns must meet. A like corner of one room was 0.75 alike.
        return fit.contradicting <= 0.03 && fit.alike >= 0.78 && fit.detail >= 0.4;
    }
    double looks() const { return fit.alike + fit.agreeing; }
    double worth(bool colored) const {
        return std::sqrt(double(fit.pairs)) * (colored ? std::atanh(std::clamp(fit.alike, 0.0, 0.99)) : fit.paired) * std::max(0.0, 1 - 3 * fit.contradicting);
    }
};

/// The source in both finenesses.
struct Source {
    SurfacePoints fine, rough;
    AlignedBox3d box;   ///< of its largest part
    bool colored = !fine.colors.empty();

    Place finish(const PlaceTarget& target, const Isometry3d& begin) const {
        Place place{target.settle(fine, target.settle(rough, begin, {0.06, 0.03}), {0.03}), {}};
        place.fit = target.fit(fine, place.move, ::fine);
        const PlaceFit& fit = place.fit;
        const Vector3d by = place.move.translation();
        logFormat(" [icp] %zu pairs (%.3f), agreeing %.2f, alike %.2f, detail %.2f, firm %.3f, lever %.0f, contradicting %.3f, "
                  "moved by %.2f %.2f %.2f", fit.pairs, fit.paired, fit.agreeing, fit.alike, fit.detail, fit.firm, fit.lever,
                  fit.contradicting, by.x(), by.y(), by.z());
        return place;
    }
    /// Adds a place unless it is among them.
    void keep(std::vector<Place>& places, const Place& place) const {
        const auto isSame = [&](const Place& other) {
            for (const auto corner : {AlignedBox3d::BottomLeftFloor, AlignedBox3d::TopRightCeil, AlignedBox3d::BottomRightFloor})
                if ((place.move * box.corner(corner) - other.move * box.corner(corner)).norm() > 0.15) return false;
            return true;
        };
        if (std::none_of(places.begin(), places.end(), isSame)) places.push_back(place);
    }
};

/// The places that hold, of those that the source comes to from where it is. What is almost in place mustn't be drawn from afar.
std::vector<Place> placesNearby(const Source& source, const PlaceTarget& target) {
    constexpr double near = 1;   // metre
    std::vector<Place> found;
    for (const std::vector<double>& reaches : {std::vector<double>{0.1}, {0.4, 0.2, 0.1}}) {
        const Place place = source.finish(target, target.settle(source.rough, Isometry3d::Identity(), reaches));
        if (place.holds(source.colored) && (place.move * source.box.center() - source.box.center()).norm() < near) source.keep(found, place);
    }
    return found;
}

/// The places that hold, wherever they are. `best` becomes the likeliest, whether it holds or not.
std::vector<Place> placesAnywhere(const Source& source, const PlaceTarget& target, const SurfacePoints& roughTarget, Place& best, const Job& job) {
    const auto begins = likelyPlaces(source.rough, roughTarget, 28, job);
    if (!job.report(0.5f)) return {};
    std::vector<Place> settled(begins.size());
    parallelFor(settled.size(), [&](size_t i) {
        if (job.cancelled()) return;
        settled[i].move = target.settle(source.rough, begins[i], {0.3, 0.15, 0.08});
        settled[i].fit = target.fit(source.rough, settled[i].move, 0.04);
    });
    std::stable_sort(settled.begin(), settled.end(), [&](const Place& a, const Place& b) { return a.worth(source.colored) > b.worth(source.colored); });
    std::vector<Place> distinct, found;
    for (const Place& place : settled)
        if (place.fit.pairs && place.isUpright() && distinct.size() < 6) source.keep(distinct, place);
    for (size_t i = 0; i < distinct.size() && job.report(0.7f + 0.3f * float(i) / float(distinct.size())); ++i) {
        const Place place = source.finish(target, distinct[i].move);
        if (place.worth(source.colored) > best.worth(source.colored)) best = place;
        if (place.holds(source.colored)) source.keep(found, place);
    }
    return found;
}
}

bool isPainted(const SimpleCloud& cloud) {
    for (size_t i = 0; cloud.hasColors() && i < cloud.numPoints(); ++i)
        if (cloud.color(i) != cloud.color(0)) return true;
    return false;
}

ICPResult alignSourceCloud(const SimpleCloud& source, const SimpleCloud& target, const Eigen::Matrix4f& start, const Job& job) try {
    ICPResult result{start, false, 0, "No place was found where both scans surely fit. "
                                      "It helps if they share more than a wall and the floor: a corner, or furniture."};
    const bool colored = isPainted(source) && isPainted(target);
    // Upright is what the source has upright, as it is placed.
    Eigen::Matrix4d upright = Eigen::Matrix4d::Identity();
    upright.topLeftCorner<3, 3>() = Eigen::Quaterniond::FromTwoVectors(Vector3d(start.cast<double>().col(1).head<3>()), Vector3d::UnitY()).toRotationMatrix();
    const PointCloud from = placed(source, upright * start.cast<double>(), colored);
    if (from.IsEmpty() || !job.report(0.05f)) return result;
    SurfacePoints few = thinned(from, rough);
    const auto parts = few.parts();
    if (parts.empty()) return result;
    const Source moving{thinned(from, fine), std::move(few), parts[0]};
    const PointCloud to = placed(target, upright, colored);
    if (to.IsEmpty() || !job.report(0.15f)) return result;
    const SurfacePoints all = thinned(to, fine);
    if (!job.report(0.25f)) return result;

    const AlignedBox3d around(moving.box.min() - Vector3d::Constant(1), moving.box.max() + Vector3d::Constant(1));
    std::vector<Place> found;
    Place best{Isometry3d::Identity(), {}};
    if (SurfacePoints near = all.within(around); !near.points.empty()) found = placesNearby(moving, PlaceTarget(std::move(near), fine));
    if (!job.report(0.4f)) return result;
    // Of places that look the same, the one where it was put is meant. But it may lie in a like room or storey by chance: then another
    // looks better. Without colours one place proves nothing: there must be no other.
    const bool wasPut = colored && found.size() == 1;
    for (const Place& place : placesAnywhere(moving, PlaceTarget(all, fine), thinned(to, rough), best, job.part(0.4f, 1)))
        if (!wasPut || place.looks() > found[0].looks() + 0.02) moving.keep(found, place);
    // The true place may fail because something was moved there; that doesn't make a lesser one right.
    if (!wasPut && found.size() == 1 && best.worth(colored) > found[0].worth(colored)) moving.keep(found, best);
    if (job.cancelled()) return result;

    const Place& place = found.empty() ? best : found[0];
    result.fitness = float(colored ? place.fit.agreeing : place.fit.paired);
    result.success = found.size() == 1;
    if (found.size() > 1) result.reason = "The scans fit in several places.";
    if (found.size() > 1 && colored) result.reason += " Move one close to its true place, then align again.";
    if (!result.success) return result;
    result.transform = (upright.inverse() * place.move.matrix() * upright * start.cast<double>()).cast<float>();
    result.reason.clear();
    return result;
} catch (const std::exception& error) {
    logLine(std::string("[icp] ") + error.what());
    return {start, false, 0, "The scans can't be compared."};
}
