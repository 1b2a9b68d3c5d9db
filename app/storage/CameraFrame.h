#pragma once

#include "core/base/Result.h"

#include <Eigen/Core>
#include <nlohmann/json_fwd.hpp>

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

/// The record of one captured frame, "frame_00000.json".
struct CameraFrame {
    int64_t frame_index = -1;
    double time = -1;                         ///< seconds of the monotonic clock
    Eigen::Matrix4f cameraPoseARFrame = Eigen::Matrix4f::Identity();  ///< world from AR camera (looking along -z, y up), metres
    Eigen::Matrix3f intrinsics = Eigen::Matrix3f::Identity();         ///< in pixels of the colour image
    Eigen::Matrix4f projectionMatrix = Eigen::Matrix4f::Identity();
    std::filesystem::path imageUrl;           ///< empty when there is none; found on reading, never stored
    float motionQuality = 1;                  ///< 1: the camera was still
    float averageVelocity = 0;                ///< metres per second
    float averageAngularVelocity = 0;         ///< radians per second
    float cameraGrain = 0;
    float exposureDuration = -1;              ///< seconds
    bool hasGPS = false;
    double latitude = -1, longitude = -1;     ///< degrees
    double altitude = -1, horizontalAccuracy = -1, verticalAccuracy = -1;  ///< metres
    double gpsTime = 0;                       ///< seconds since 1970

    std::string description() const;

    /// Writes the record into `folder` as number `index`. A number that isn't finite is a failure.
    Result<void> writeJSON(const std::filesystem::path& folder, int64_t index) const;
};

/// The record as it is stored, and back. What is missing or of another kind gets its default.
nlohmann::json toJson(const CameraFrame& frame);
CameraFrame cameraFrameFromJson(const nlohmann::json& record);

/// Writes the records, each numbered `frame_index` + `indexOffset`. Goes on after a failure and returns the first one.
Result<void> saveCameraFrames(const std::filesystem::path& folder, const std::vector<CameraFrame>& frames, int64_t indexOffset = 0);

/// The frames moved in the world, without their images.
std::vector<CameraFrame> transformCameraFrames(const std::vector<CameraFrame>& frames, const Eigen::Matrix4f& transform);

/// The name of a frame's file, for instance "depth_00042.png".
std::string frameFileName(const char* kind, int64_t index, const char* extension);
