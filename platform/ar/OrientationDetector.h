#pragma once

#include <Eigen/Core>
#include <functional>
#include <memory>
#include <set>

/// How the device is held. The numbers are the platform's.
enum class DeviceOrientation { Unknown, Portrait, PortraitUpsideDown, LandscapeLeft, LandscapeRight, FaceUp, FaceDown };
/// How the camera's picture must be turned then to stand upright, as the number by which image files tell it.
int imagePropertyOrientation(DeviceOrientation held);

/// Tells how the device is held, by the direction of gravity. Used on the main thread.
class OrientationDetector {
public:
    /// Its notice; the payload is the new DeviceOrientation.
    static constexpr const char* changed = "orientationDetector.changed";

    std::set<DeviceOrientation> supportedOrientations{DeviceOrientation::Portrait, DeviceOrientation::LandscapeLeft};
    std::function<void(DeviceOrientation)> orientationChanged;

    static OrientationDetector& shared();
    DeviceOrientation deviceOrientation() const { return orientation_; }

    /// A new direction of gravity in the device's axes: x right and y up when held upright, z towards the person.
    void handleDeviceMotion(const Eigen::Vector3f& gravity);
    /// The same from the pose of its camera, whose x axis runs down along the device.
    void handleCameraPose(const Eigen::Matrix4f& worldFromCamera);

private:
    DeviceOrientation orientation_ = DeviceOrientation::Unknown;
    std::shared_ptr<bool> alive_ = std::make_shared<bool>();  ///< ends with the detector; notices may come later
};
