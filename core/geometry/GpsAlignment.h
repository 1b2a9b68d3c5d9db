#pragma once

#include "core/base/Result.h"
#include "core/geometry/Camera2.h"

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

/// Unit vectors to the east, to the north and up at a place, earth-centred.
struct LocalAxes {
    Eigen::Vector3d east, north, up;
    LocalAxes(double latitude, double longitude);
};

/// Whether a receiver knew where it was. Without a fix, some report a negative accuracy.
bool isGpsFix(const GeodeticPosition& position, double horizontalAccuracy);
/// The middle of places near each other, which may lie on both sides of the date line.
GeodeticPosition meanPosition(const std::vector<GeodeticPosition>& places);

/// Turns the path about the vertical and moves it onto the targets. Weights count when there is one for every point.
Eigen::Matrix4d fit_path_to_gps(const std::vector<Eigen::Vector3d>& path, const std::vector<Eigen::Vector3d>& targets,
                                const std::vector<double>& weights);

/// Where a scan lies on the earth.
struct GeoReference {
    Eigen::Matrix4d localFromPath;                  ///< `pathPoint` to metres east, north and up of `origin`
    Eigen::Vector3d origin;                         ///< earth-centred
    LocalAxes axes;                                 ///< at the origin
    double meanAccuracy = 100;                      ///< metres
    bool isDirectionCertain = false;                ///< false: the walk was too short for the fixes' errors

    /// The axes in which a scan's path is fitted: forward, left, up.
    static Eigen::Vector3d pathPoint(const Eigen::Vector3d& world) { return {-world.z(), -world.x(), world.y()}; }
    /// The place of a point of the scan on the earth.
    GeodeticPosition locate(const Eigen::Vector3d& world) const;
};

/// Fits the camera path of a scan to the GPS fixes of its frames, seen from above: heights stay the path's own.
/// It needs two fixes of better than 100 m.
Result<GeoReference> fitToFixes(const std::vector<FrameData>& frames);
/// The same for the frames of a folder, with heights above WGS 84.
Result<GeoReference> compute_las_geo_reference(const std::string& scanFolder);

/// How a scan's model is put on a map.
struct GeoAlignInfo {
    double latitude = 0, longitude = 0;             ///< degrees, of the scan's origin
    double heightOffset = 0;                        ///< metres, puts the floor at the height of the origin
    double heading = 0;                             ///< radians from the scan's -z axis to north, clockwise seen from above
    double meanAccuracy = 100;                      ///< metres
    bool success = false;
    bool isDirectionCertain = false;                ///< as in GeoReference
};

/// A scan's GPS fixes, and the way of its camera as it was fitted to them.
struct GeoTracks {
    std::vector<GeodeticPosition> fixes, path;
};

/// The same fit, for maps. Writes both tracks into the scan's folder, as GeoJSON: "scan_path.json" and "scan_path_arkit.json".
/// Without success there are no new files, and only `meanAccuracy` tells something.
GeoAlignInfo get_arkit_to_gps_alignment(const char* scanFolder, GeoTracks* tracks = nullptr);
