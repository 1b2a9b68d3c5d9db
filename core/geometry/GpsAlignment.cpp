#include "core/geometry/GpsAlignment.h"

#include "core/base/Log.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PoseFiles.h"

#include <ceres/ceres.h>
#include <cmath>
#include <numbers>

using Eigen::Matrix4d, Eigen::Vector3d;

namespace {
constexpr double radians = std::numbers::pi / 180, degrees = 57.29577951308232;

// Of the ellipsoid WGS 84.
constexpr double a = 6378137;
constexpr double e2 = 0.00669437999014;

struct LocalAxes { Vector3d east, north, up; };

LocalAxes axesAt(double latitude, double longitude) {
    const double sinLat = std::sin(latitude * radians), cosLat = std::cos(latitude * radians);
    const double sinLon = std::sin(longitude * radians), cosLon = std::cos(longitude * radians);
    return {{-sinLon, cosLon, 0}, {-sinLat * cosLon, -sinLat * sinLon, cosLat}, {cosLat * cosLon, cosLat * sinLon, sinLat}};
}

/// A point of the path, turned by parameters[3] about the vertical through the path's centre and then moved.
Vector3d moved(const Vector3d& center, const Vector3d& point, const double* parameters) {
    const double x = point.x() - center.x(), y = point.y() - center.y(), sine = std::sin(parameters[3]), cosine = std::cos(parameters[3]);
    return {center.x() + x * cosine - y * sine + parameters[0], center.y() + x * sine + y * cosine + parameters[1], point.z() + parameters[2]};
}
}

namespace CloudAlign {
struct PointCloudError {
    Vector3d center, point, target;
    bool operator()(const double* parameters, double* residuals) const {
        Vector3d::Map(residuals) = moved(center, point, parameters) - target;
        return true;
    }
};
}

Vector3d geodetic_to_ecef(double latitude, double longitude, double height) {
    const double phi = latitude * radians, lambda = longitude * radians, sine = std::sin(phi);
    const double n = a / std::sqrt(1 - e2 * sine * sine);
    return {(n + height) * std::cos(phi) * std::cos(lambda), (n + height) * std::cos(phi) * std::sin(lambda),
            (n * 0.99330562000986 + height) * sine};
}

bool ecef_to_geodetic(const Vector3d& ecef, GeodeticPosition& position) {
    constexpr double perA2 = 2.458172257647332e-14, restPerA2 = 2.441716318473417e-14, e4 = 4.481472345240446e-05,
                     quarterE4 = 1.1203680863101114e-05, halfE2 = 0.0033471899950706587, rest = 0.9933056200098587, least = 2.2501018203043026e-14;
    const double distance2 = ecef.x() * ecef.x() + ecef.y() * ecef.y(), distance = std::sqrt(distance2), z = ecef.z();
    const double p = distance2 * perA2, q = z * z * restPerA2, s = p + q, r = (s - e4) / 6;
    const double u = p * q * quarterE4, v = u + 2 * r * r * r;
    if (v < least) return false;
    const double g = std::cbrt(u + v + 2 * std::sqrt(u * v)) * std::exp2(-1.0 / 3);
    const double m = -quarterE4 - s / 2, k = m / 3 - g - r * r / g, o = (quarterE4 - s) * quarterE4;
    double kappa = std::sqrt(std::sqrt(k * k - o) - (m + k) / 2) + (p < q ? 1 : -1) * std::sqrt(std::abs((k - m) / 2));
    const double linear = (p - q) * 2 * halfE2, kappa2 = kappa * kappa;
    kappa -= (kappa2 * kappa2 + 2 * m * kappa2 + linear * kappa + o) / (4 * kappa2 * kappa + 4 * m * kappa + linear);
    const double t1 = kappa + halfE2, t2 = kappa - halfE2;
    const double height = std::hypot(distance - distance / t1, z - rest * z / t2);
    position = {std::atan2(z * t1, distance * t2) * degrees, std::atan2(ecef.y(), ecef.x()) * degrees, t1 < 1 ? -height : height};
    return true;
}

Matrix4d fit_path_to_gps(const std::vector<Vector3d>& path, const std::vector<Vector3d>& targets, const std::vector<double>& weights) {
    Vector3d center = Vector3d::Zero();
    for (const Vector3d& point : path) center += point / double(path.size());

    using CloudAlign::PointCloudError;
    double parameters[4] = {};
    ceres::Problem problem;
    for (size_t i = 0; i < path.size(); ++i) {
        ceres::LossFunction* loss = new ceres::CauchyLoss(0.8f);
        const float weight = weights.size() == path.size() ? float(weights[i]) : 1;
        if (std::abs(weight - 1) > 1e-6f) loss = new ceres::ScaledLoss(loss, weight, ceres::TAKE_OWNERSHIP);
        problem.AddResidualBlock(new ceres::NumericDiffCostFunction<PointCloudError, ceres::CENTRAL, 3, 4>(
                                     new PointCloudError{center, path[i], targets[i]}), loss, parameters);
    }
    ceres::Solver::Summary summary;
    ceres::Solve({}, &problem, &summary);
    logLine(summary.BriefReport());
    logFormat(" >> Transform params:  %.4f %.4f %.4f  %.4f ", parameters[0], parameters[1], parameters[2], parameters[3]);

    Eigen::Matrix3Xd before(3, path.size()), after(3, path.size());
    for (size_t i = 0; i < path.size(); ++i) before.col(long(i)) = path[i], after.col(long(i)) = moved(center, path[i], parameters);
    return Find3DAffineTransform(before, after, false);
}

GeodeticPosition GeoReference::locate(const Vector3d& world) const {
    const Vector3d local = (localFromPath * pathPoint(world).homogeneous()).head<3>();
    GeodeticPosition position;
    ecef_to_geodetic(origin + east * local.x() + north * local.y() + up * local.z(), position);
    return position;
}

Result<GeoReference> compute_las_geo_reference(const std::string& scanFolder) try {
    const std::vector<FrameData> frames = LoadAll(scanFolder, "", "", false, true);
    std::vector<const Camera2*> fixes;
    double latitude = 0, longitude = 0, accuracy = 0, height = 0;
    for (const FrameData& frame : frames) {
        const Camera2& camera = frame.camera;
        if (!camera.hasGPS || !(camera.horizontalAccuracy < 100)) continue;
        fixes.push_back(&camera);
        latitude += camera.latitude, longitude += camera.longitude, accuracy += camera.horizontalAccuracy;
        height += camera.altitude - double(camera.position.y());
    }
    if (fixes.size() < 2) return Failure{"The scan has too few GPS fixes to place it on the earth"};
    const double count = double(fixes.size());
    latitude /= count, longitude /= count;
    logFormat(" mean lat: %.7f %.7f %.7f    for  %zu gps_frames out of %zu frames   ", latitude, longitude, 0.0, fixes.size(), frames.size());

    const auto [east, north, up] = axesAt(latitude, longitude);
    const Vector3d origin = geodetic_to_ecef(latitude, longitude, 0);
    std::vector<Vector3d> path, targets;
    std::vector<double> weights;
    for (const Camera2* camera : fixes) {
        path.push_back(GeoReference::pathPoint(camera->position.cast<double>()));
        path.back().z() = 0;
        const Vector3d offset = geodetic_to_ecef(camera->latitude, camera->longitude, camera->altitude) - origin;
        targets.emplace_back(east.dot(offset), north.dot(offset), 0);
        weights.push_back(1 / std::max(camera->horizontalAccuracy, 0.5));
    }
    Matrix4d transform = fit_path_to_gps(path, targets, weights);
    if (!transform.allFinite()) return Failure{"The scan's GPS fixes don't fit its path"};
    transform(2, 3) += height / count;   // the fit looks from above
    return GeoReference{transform, origin, east, north, up, accuracy / count};
} catch (const std::exception& error) {
    return Failure{error.what()};
}
