#pragma once

#include <Eigen/Core>
#include <cstdint>
#include <string>
#include <vector>

/// The camera of one captured frame. World: metres, y up. Poses are camera-to-world on column vectors.
/// AR camera axes: x right, y up, looking along -z. Image axes: x right, y down, looking along +z.
class Camera2 {
public:
    Eigen::Matrix4f flippedPose = Eigen::Matrix4f::Identity();     ///< AR pose with its first three axes negated
    Eigen::Matrix4f arkitPose = Eigen::Matrix4f::Identity();       ///< as recorded
    Eigen::Matrix4f imagePose = Eigen::Matrix4f::Identity();       ///< in image axes; replaced by refined poses
    Eigen::Matrix4f projection = Eigen::Matrix4f::Identity();
    Eigen::Matrix4f view = Eigen::Matrix4f::Identity();            ///< inverse of the pose, axes as in `flippedPose`
    Eigen::Matrix4f viewProjection = Eigen::Matrix4f::Identity();
    Eigen::Matrix3f intrinsics = Eigen::Matrix3f::Identity();      ///< in pixels of imageWidth × imageHeight
    Eigen::Vector3f position = Eigen::Vector3f::Zero();
    uint32_t imageWidth = 0, imageHeight = 0;
    float motionQuality = 1;
    float averageVelocity = 0, averageAngularVelocity = 0;
    float cameraGrain = 0;
    float exposureDuration = -1;
    bool hasGPS = false;
    double longitude = 0, latitude = 0, altitude = 0;              ///< degrees, degrees, metres
    double horizontalAccuracy = 0, verticalAccuracy = 0;           ///< metres

    /// Puts the camera elsewhere: `pose` is world-from-camera in image axes. The recorded pose stays readable.
    void setImagePose(const Eigen::Matrix4f& pose);
    /// World point to pixel position. Points behind the camera are not told apart.
    Eigen::Vector2f project(const Eigen::Vector3f& world) const;
    /// Pixel position and depth along the viewing axis to world point.
    Eigen::Vector3f unproject(const Eigen::Vector2f& pixel, float depthMetres) const;
    /// Stores the size; the intrinsics are not rescaled.
    void setImageSize(uint32_t width, uint32_t height);
    std::vector<float> intrinsicsVector() const;                   ///< 9 numbers, row by row
    std::vector<float> poseVector() const;                         ///< recorded pose in image axes, row by row
};

/// The change between AR camera axes and image axes, the same both ways: negates the second and third column.
Eigen::Matrix4f flipCameraAxes(const Eigen::Matrix4f& worldFromCamera);

/// What a renderer needs to draw as a camera sees: clip space from AR camera axes, near 1 mm, far 1 km.
Eigen::Matrix4f projectionOf(const Eigen::Matrix3f& intrinsics, uint32_t width, uint32_t height);

/// One frame of a scan: its camera and its files. A path is empty when the file is missing.
struct FrameData {
    Camera2 camera;
    std::string imagePath, depthPath, confidencePath;
    std::string jsonPath;   ///< always set
    std::string sparePath;
    double time = -1;       ///< seconds of the monotonic clock, -1 when unknown
};
