/*
 * Places a scan on the earth by fitting its camera path to the GPS fixes of its frames, as seen
 * from above. `Track` picks the usable fixes, `fitted` expresses path and fixes in flat metres
 * around the mean position, and `fit_path_to_gps` takes a closed-form start from `Plan` and
 * refines it with Ceres. The resulting `GeoReference` leads from scan points back to latitude and
 * longitude. Both functions that take a folder share this fit: one adds a mean height, the other
 * derives a heading and writes the tracks for maps.
 */
#include "core/geometry/GpsAlignment.h"

#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/geometry/FrameLoader.h"

#include <ceres/ceres.h>
#include <algorithm>
#include <cmath>
#include <complex>
#include <filesystem>
#include <nlohmann/json.hpp>
#include <numbers>

using Eigen::Matrix4d, Eigen::Vector3d;

namespace {
constexpr double radians = std::numbers::pi / 180, degrees = 57.29577951308232;

// Of the ellipsoid WGS 84.
constexpr double a = 6378137;
constexpr double e2 = 0.00669437999014;

/// A point of the path, turned by parameters[3] about the vertical through the path's centre and then moved.
Vector3d moved(const Vector3d& center, const Vector3d& point, const double* parameters) {
    // Turning the offset from the centre, not the point itself, keeps the shift from having to
    // make up for each change of the angle. With an angle of π/2, a point 1 m along x from the
    // centre comes to 1 m along y from it.
    const double x = point.x() - center.x(), y = point.y() - center.y(), sine = std::sin(parameters[3]), cosine = std::cos(parameters[3]);
    return {center.x() + x * cosine - y * sine + parameters[0], center.y() + x * sine + y * cosine + parameters[1], point.z() + parameters[2]};
}
}

namespace CloudAlign {
// The error of one path point: its three differences from the target, in metres, after the move
// that the four parameters describe. It works on plain doubles, so the solver has to differentiate
// it numerically.
struct PointCloudError {
    Vector3d center, point, target;
    bool operator()(const double* parameters, double* residuals) const {
        Vector3d::Map(residuals) = moved(center, point, parameters) - target;
        return true;
    }
};
}

// At latitude 0 and longitude 0, east is (0, 1, 0), north (0, 0, 1) and up (1, 0, 0). The three
// are perpendicular, so dot products with them give local coordinates and the weighted sum of them
// leads back.
LocalAxes::LocalAxes(double latitude, double longitude) {
    const double sinLat = std::sin(latitude * radians), cosLat = std::cos(latitude * radians);
    const double sinLon = std::sin(longitude * radians), cosLon = std::cos(longitude * radians);
    east = {-sinLon, cosLon, 0}, north = {-sinLat * cosLon, -sinLat * sinLon, cosLat}, up = {cosLat * cosLon, cosLat * sinLon, sinLat};
}

Vector3d geodetic_to_ecef(double latitude, double longitude, double height) {
    const double phi = latitude * radians, lambda = longitude * radians, sine = std::sin(phi);
    // The distance from the surface to the earth's axis, measured along the local vertical. For z
    // it is shortened by 1 - e2, the factor written out below, because the ellipsoid is flattened.
    const double n = a / std::sqrt(1 - e2 * sine * sine);
    return {(n + height) * std::cos(phi) * std::cos(lambda), (n + height) * std::cos(phi) * std::sin(lambda),
            (n * 0.99330562000986 + height) * sine};
}

bool ecef_to_geodetic(const Vector3d& ecef, GeodeticPosition& position) {
    // Ready-made combinations of the ellipsoid's constants: 1/a², (1 - e2)/a², e2², a quarter of
    // that, e2/2, 1 - e2 and a quarter of e2³.
    constexpr double perA2 = 2.458172257647332e-14, restPerA2 = 2.441716318473417e-14, e4 = 4.481472345240446e-05,
                     quarterE4 = 1.1203680863101114e-05, halfE2 = 0.0033471899950706587, rest = 0.9933056200098587, least = 2.2501018203043026e-14;
    const double distance2 = ecef.x() * ecef.x() + ecef.y() * ecef.y(), distance = std::sqrt(distance2), z = ecef.z();
    const double p = distance2 * perA2, q = z * z * restPerA2, s = p + q, r = (s - e4) / 6;
    const double u = p * q * quarterE4, v = u + 2 * r * r * r;
    // Near the centre the closed form has no dependable root. In the plane of the equator this
    // refuses points within about 85 km of the centre; places on the surface are far from the
    // limit.
    if (v < least) return false;
    const double g = std::cbrt(u + v + 2 * std::sqrt(u * v)) * std::exp2(-1.0 / 3);
    const double m = -quarterE4 - s / 2, k = m / 3 - g - r * r / g, o = (quarterE4 - s) * quarterE4;
    double kappa = std::sqrt(std::sqrt(k * k - o) - (m + k) / 2) + (p < q ? 1 : -1) * std::sqrt(std::abs((k - m) / 2));
    const double linear = (p - q) * 2 * halfE2, kappa2 = kappa * kappa;
    // One Newton step on kappa⁴ + 2m·kappa² + linear·kappa + o = 0, the equation kappa solves,
    // takes out rounding errors of the nested roots.
    kappa -= (kappa2 * kappa2 + 2 * m * kappa2 + linear * kappa + o) / (4 * kappa2 * kappa + 4 * m * kappa + linear);
    const double t1 = kappa + halfE2, t2 = kappa - halfE2;
    // The distance to the foot point on the ellipsoid, which has no sign yet. At the surface t1 is
    // 1 and both differences vanish; t1 below 1 means a point inside, so the height turns negative
    // below.
    const double height = std::hypot(distance - distance / t1, z - rest * z / t2);
    position = {std::atan2(z * t1, distance * t2) * degrees, std::atan2(ecef.y(), ecef.x()) * degrees, t1 < 1 ? -height : height};
    return true;
}

bool isGpsFix(const GeodeticPosition& position, double horizontalAccuracy) {
    // Each comparison is false for NaN, so a position or accuracy that isn't a number is no fix.
    // An accuracy of exactly 0 counts as one.
    return std::abs(position.latitude) <= 90 && std::abs(position.longitude) <= 180 && std::abs(position.height) < 100'000 && horizontalAccuracy >= 0;
}

// Needs at least one place, since longitudes are averaged as differences from the first.
GeodeticPosition meanPosition(const std::vector<GeodeticPosition>& places) {
    GeodeticPosition sum;
    for (const GeodeticPosition& place : places) {
        sum.latitude += place.latitude, sum.height += place.height;
        // The remainder takes the short way round: for 179.9 and -179.7 the difference is 0.4, not
        // -359.6. The mean is then 179.9 + 0.2 = 180.1, which the second remainder below brings
        // back to -179.9.
        sum.longitude += std::remainder(place.longitude - places[0].longitude, 360);
    }
    const double count = double(places.size());
    return {sum.latitude / count, std::remainder(places[0].longitude + sum.longitude / count, 360), sum.height / count};
}

namespace {
/// A path and its fixes seen from above, each around its centre.
struct Plan {
    Vector3d pathCentre, targetCentre;
    std::complex<double> product = 0;   ///< its angle is the best turn
    double pathNorm = 0, targetNorm = 0;

    // Needs at least one path point, and a target at the same index for each.
    Plan(const std::vector<Vector3d>& path, const std::vector<Vector3d>& targets) {
        const auto centreOf = [](const std::vector<Vector3d>& points) {
            Vector3d sum = Vector3d::Zero();
            for (const Vector3d& point : points) sum += point;
            return Vector3d(sum / double(points.size()));
        };
        pathCentre = centreOf(path), targetCentre = centreOf(targets);
        for (size_t i = 0; i < path.size(); ++i) {
            const Vector3d p = path[i] - pathCentre, t = targets[i] - targetCentre;
            const std::complex<double> from(p.x(), p.y()), to(t.x(), t.y());
            // The conjugate subtracts the angle of the path point from that of its target: 1 and i
            // give i, a quarter turn to the left. Long offsets weigh more in the sum, as they tell
            // the direction better.
            product += std::conj(from) * to;
            pathNorm += std::norm(from), targetNorm += std::norm(to);
        }
        pathNorm = std::sqrt(pathNorm), targetNorm = std::sqrt(targetNorm);
    }
    /// Whether the fixes show the path's shape and size, rather than the receiver's drift.
    bool isAlike() const {
        // The product can't exceed the two norms multiplied, and reaches them when one shape is a
        // turned and scaled copy of the other. As scale doesn't show in it, the sizes are compared
        // separately. A path without extent would pass the other tests with zeros, hence the check
        // for more than 0.
        return std::abs(product) >= 0.75 * pathNorm * targetNorm && pathNorm > 0 && targetNorm <= 1.6 * pathNorm && pathNorm <= 1.6 * targetNorm;
    }
};
}

Matrix4d fit_path_to_gps(const std::vector<Vector3d>& path, const std::vector<Vector3d>& targets, const std::vector<double>& weights) {
    // The refinement only finds the turn from near it.
    const Plan plan(path, targets);
    const Vector3d& center = plan.pathCentre;
    double parameters[4] = {0, 0, 0, std::arg(plan.product)};
    // Writes the first three parameters only; the angle in the fourth stays.
    Vector3d::Map(parameters) = plan.targetCentre - center;

    using CloudAlign::PointCloudError;
    ceres::Problem problem;
    for (size_t i = 0; i < path.size(); ++i) {
        // Keeps stray fixes from pulling the path away. Errors well below 0.8 m count almost as
        // their square, larger ones grow only logarithmically: 8 m cost about 3 instead of 64.
        ceres::LossFunction* loss = new ceres::CauchyLoss(0.8f);
        const float weight = weights.size() == path.size() ? float(weights[i]) : 1;
        // The wrapper owns the loss inside it, and the problem owns what it is given, so nothing
        // here is deleted by hand.
        if (std::abs(weight - 1) > 1e-6f) loss = new ceres::ScaledLoss(loss, weight, ceres::TAKE_OWNERSHIP);
        problem.AddResidualBlock(new ceres::NumericDiffCostFunction<PointCloudError, ceres::CENTRAL, 3, 4>(
                                     new PointCloudError{center, path[i], targets[i]}), loss, parameters);
    }
    ceres::Solver::Summary summary;
    ceres::Solve({}, &problem, &summary);
    logLine(summary.BriefReport());
    logFormat(" >> Transform params:  %.4f %.4f %.4f  %.4f ", parameters[0], parameters[1], parameters[2], parameters[3]);

    // Not fitted to moved points: those of a straight walk would leave it free to turn over.
    Matrix4d transform = Matrix4d::Identity();
    transform.topLeftCorner<3, 3>() = Eigen::AngleAxisd(parameters[3], Vector3d::UnitZ()).toRotationMatrix();
    // The move is a turn plus a constant, so where it puts the path's zero point is the matrix's
    // translation. This already includes the turn about the centre rather than about zero.
    transform.topRightCorner<3, 1>() = moved(center, Vector3d::Zero(), parameters);
    return transform;
}

GeodeticPosition GeoReference::locate(const Vector3d& world) const {
    // The matrix was fitted in the axes of `pathPoint`, so world points must pass through it
    // first.
    const Vector3d local = (localFromPath * pathPoint(world).homogeneous()).head<3>();
    GeodeticPosition position;
    ecef_to_geodetic(origin + axes.east * local.x() + axes.north * local.y() + axes.up * local.z(), position);
    return position;
}

namespace {
GeodeticPosition placeOf(const Camera2& camera) { return {camera.latitude, camera.longitude, camera.altitude}; }

/// The fixes that count.
struct Track {
    // Points into the frames given to the constructor, which must outlive the track.
    std::vector<const Camera2*> fixes;
    double meanAccuracy = 100;
    GeodeticPosition middle;

    explicit Track(const std::vector<FrameData>& frames) {
        double sum = 0;
        std::vector<GeodeticPosition> places;
        for (const FrameData& frame : frames) {
            const Camera2& camera = frame.camera;
            // Written as "not below 100" so that NaN is left out too.
            if (!camera.hasGPS || !(camera.horizontalAccuracy < 100) || !isGpsFix(placeOf(camera), camera.horizontalAccuracy)) continue;
            fixes.push_back(&camera);
            places.push_back(placeOf(camera));
            sum += camera.horizontalAccuracy;
        }
        // A single fix stays in the list, but the accuracy keeps its 100 and the middle its zeros.
        // Users have to check the count, as `fitted` does.
        if (fixes.size() < 2) {
            logLine(" NO Valid GPS ");
            return;
        }
        meanAccuracy = sum / double(fixes.size());
        middle = meanPosition(places);
        logFormat(" mean lat: %.7f %.7f %.7f    for  %zu gps_frames out of %zu frames   ", middle.latitude, middle.longitude, 0.0, fixes.size(), frames.size());
    }
};

Result<GeoReference> fitted(const Track& track) {
    if (track.fixes.size() < 2) return Failure{"The scan has too few GPS fixes to place it on the earth"};
    const LocalAxes axes(track.middle.latitude, track.middle.longitude);
    // Height 0 puts the origin on the ellipsoid, so local heights near it are practically heights
    // above WGS 84.
    const Vector3d origin = geodetic_to_ecef(track.middle.latitude, track.middle.longitude, 0);
    std::vector<Vector3d> path, targets;
    std::vector<double> weights;
    for (const Camera2* camera : track.fixes) {
        path.push_back(GeoReference::pathPoint(camera->position.cast<double>()));
        // Path and targets both lie at height 0, so the fit finds no vertical shift and the path's
        // own heights survive it.
        path.back().z() = 0;
        const Vector3d offset = geodetic_to_ecef(camera->latitude, camera->longitude, camera->altitude) - origin;
        targets.emplace_back(axes.east.dot(offset), axes.north.dot(offset), 0);
        // A fix good to 5 m weighs 0.2. The floor of 0.5 m limits the weight to 2 and avoids a
        // division by zero.
        weights.push_back(1 / std::max(camera->horizontalAccuracy, 0.5));
    }
    const Matrix4d transform = fit_path_to_gps(path, targets, weights);
    if (!transform.allFinite()) {
        logLine(" NaN transform !! ");
        return Failure{"The scan's GPS fixes don't fit its path"};
    }
    // Two points can be turned onto the direction of any two fixes, so their agreement proves
    // nothing; it takes a third.
    return GeoReference{transform, origin, axes, track.meanAccuracy, path.size() > 2 && Plan(path, targets).isAlike()};
}

/// Places as a line for maps.
std::string geoJson(const std::vector<GeodeticPosition>& line) {
    nlohmann::json coordinates = nlohmann::json::array();
    // GeoJSON wants longitude before latitude. Heights are left out.
    for (const GeodeticPosition& place : line) coordinates.push_back({place.longitude, place.latitude});
    return nlohmann::json{{"type", "Feature"}, {"geometry", {{"type", "LineString"}, {"coordinates", std::move(coordinates)}}}}.dump(1) + "\n";
}
}

Result<GeoReference> fitToFixes(const std::vector<FrameData>& frames) { return fitted(Track(frames)); }

Result<GeoReference> compute_las_geo_reference(const std::string& scanFolder) try {
    const LoadedFrames frames = LoadWithPosesInUse(scanFolder);
    const Track track(frames);
    auto reference = fitted(track);
    if (!reference) return reference;
    double height = 0;
    // The fit ignored heights, so their mean difference is added afterwards: altitudes of 52 and
    // 54 m with cameras at y = 1 and 2 raise the path by 51.5 m. `fitToFixes` leaves this out.
    for (const Camera2* camera : track.fixes) height += camera->altitude - double(camera->position.y());
    reference->localFromPath(2, 3) += height / double(track.fixes.size());
    return reference;
} catch (const std::exception& error) {
    return Failure{error.what()};
}

GeoAlignInfo get_arkit_to_gps_alignment(const char* scanFolder, GeoTracks* tracks) {
    GeoAlignInfo info;
    try {
        const LoadedFrames frames = LoadWithPosesInUse(scanFolder);
        const Track track(frames);
        // Set before the fit, so that it reaches the caller even when the fit fails.
        info.meanAccuracy = track.meanAccuracy;
        const auto reference = fitted(track);
        if (!reference) return info;
        const GeodeticPosition origin = reference->locate(Vector3d::Zero());
        info.latitude = origin.latitude, info.longitude = origin.longitude;

        // Neither iterator can be the end: a successful fit has at least two frames behind it.
        const auto [lowest, highest] = std::minmax_element(frames.begin(), frames.end(), [](const FrameData& a, const FrameData& b) {
            return a.camera.position.y() < b.camera.position.y();
        });
        constexpr double heldAbove = 1.22;   // the floor, by who scans
        const double low = double(lowest->camera.position.y());
        logFormat(" Min Y in arkit:  %5.3f   max:  %5.3f ", low - heldAbove, double(highest->camera.position.y()));
        // With the lowest camera at y = -0.1 the floor is taken to be at -1.32, and the offset is
        // 1.32.
        info.heightOffset = heldAbove - low;

        // North as the path sees it: forward and left.
        const Vector3d north = reference->localFromPath.topLeftCorner<3, 3>().transpose() * Vector3d::UnitY();
        // Rounding may push the cosine just past 1, where the arc cosine would be NaN. It gives no
        // side, so the sign comes from the left component: north exactly to the left is -π/2, as
        // the heading counts clockwise.
        const double angle = std::acos(std::clamp(north.x(), -1.0, 1.0));
        info.heading = north.y() > 0 ? -angle : angle;
        info.isDirectionCertain = reference->isDirectionCertain;
        // Set before the files are written: a failed write is logged, but the alignment still
        // counts.
        info.success = true;

        GeoTracks found;
        for (const Camera2* camera : track.fixes) found.fixes.push_back(placeOf(*camera));
        for (const FrameData& frame : frames) found.path.push_back(reference->locate(frame.camera.position.cast<double>()));
        const std::filesystem::path folder = scanFolder;
        for (const auto& [name, line] : {std::pair("scan_path.json", &found.fixes), {"scan_path_arkit.json", &found.path}})
            if (const auto written = writeFile(folder / name, geoJson(*line)); !written) logLine("[gps] " + written.reason());
        // Moved out last, because the loop above writes from it. When the fit fails, the caller's
        // tracks stay as they were.
        if (tracks) *tracks = std::move(found);
    } catch (const std::exception& error) {
        logLine(std::string("[gps] ") + error.what());
    }
    return info;
}
