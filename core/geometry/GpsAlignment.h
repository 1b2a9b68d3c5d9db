#pragma once

#include "core/base/Result.h"

#include <Eigen/Core>
#include <string>
#include <vector>

/// Earth-centred position in metres (WGS 84) of degrees and metres.
Eigen::Vector3d geodetic_to_ecef(double latitude, double longitude, double height);

struct GeodeticPosition {
    double latitude = 0, longitude = 0, height = 0;  ///< degrees, degrees, metres
};
/// The way back. False, with `position` as it was, for points near the earth's centre.
bool ecef_to_geodetic(const Eigen::Vector3d& ecef, GeodeticPosition& position);

/// Turns the path about the vertical and moves it onto the targets. Weights count when there is one for every point.
Eigen::Matrix4d fit_path_to_gps(const std::vector<Eigen::Vector3d>& path, const std::vector<Eigen::Vector3d>& targets,
                                const std::vector<double>& weights);

/// Where a scan lies on the earth.
struct GeoReference {
    Eigen::Matrix4d localFromPath;                  ///< `pathPoint` to metres east, north and up of `origin`
    Eigen::Vector3d origin, east, north, up;        ///< earth-centred
    double meanAccuracy = 100;                      ///< metres

    /// The axes in which a scan's path is fitted: forward, left, up.
    static Eigen::Vector3d pathPoint(const Eigen::Vector3d& world) { return {-world.z(), -world.x(), world.y()}; }
    /// The place of a point of the scan on the earth.
    GeodeticPosition locate(const Eigen::Vector3d& world) const;
};

/// Fits the camera path of a scan to the GPS fixes of its frames. It needs two fixes of 100 m accuracy or better.
Result<GeoReference> compute_las_geo_reference(const std::string& scanFolder);
