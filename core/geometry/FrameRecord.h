#pragma once

#include "core/base/Pixels.h"

#include <Eigen/Core>
#include <nlohmann/json_fwd.hpp>
#include <optional>

/// Whether a transform only turns and moves, by at most 5 km: single precision is too coarse beyond.
bool isRigid(const Eigen::Matrix4f& transform);

/// Why these can't be the intrinsics of a picture of that size, in a few words; empty when they can.
std::string lensFlaw(const Eigen::Matrix3f& intrinsics, ImageSize picture);

/// What the record of a captured frame, "frame_00000.json", tells. What it lacks, or holds as another kind
/// or as a number that isn't finite, is empty; its readers have defaults of their own.
struct FrameRecord {
    std::optional<int64_t> frame_index;
    std::optional<double> time;                          ///< seconds of the monotonic clock
    std::optional<Eigen::Matrix4f> cameraPoseARFrame;    ///< world from AR camera
    std::optional<Eigen::Matrix3f> intrinsics;           ///< in pixels of the photograph
    std::optional<Eigen::Matrix4f> projectionMatrix;
    std::optional<float> motionQuality, averageVelocity, averageAngularVelocity, cameraGrain, exposureDuration;
    std::optional<bool> hasGPS;                          ///< empty without the key; any value but true is false
    std::optional<double> latitude, longitude, altitude, horizontalAccuracy, verticalAccuracy, gpsTime;

    /// Fails when the file can't be read or holds no object.
    static Result<FrameRecord> read(const std::filesystem::path& path);
    static FrameRecord from(const nlohmann::json& object);

    /// Why this can't be the camera of a photograph of that size, in a few words; empty when it can. The pose must be
    /// rigid, the focal lengths and the principal point those of a lens that sees the picture.
    std::string flaw(ImageSize photograph) const;
};
