/*
 * Matches the direction of gravity to the nearest of six ways to hold the device and announces
 * changes. A camera pose is first turned into device axes, then takes the same path as a motion
 * reading. The new orientation is stored at once, but listeners hear of it later, through the main
 * queue.
 */
#include "platform/ar/OrientationDetector.h"

#include "platform/queues/MainQueue.h"
#include "platform/queues/NotificationCenter.h"

int imagePropertyOrientation(DeviceOrientation held) {
    switch (held) {
        case DeviceOrientation::PortraitUpsideDown: return 8;
        case DeviceOrientation::LandscapeLeft: return 1;
        case DeviceOrientation::LandscapeRight: return 3;
        default: return 6;
    }
}

OrientationDetector& OrientationDetector::shared() {
    static OrientationDetector detector;
    return detector;
}

void OrientationDetector::handleDeviceMotion(const Eigen::Vector3f& gravity) {
    struct DeviceVector {
        Eigen::Vector3f down;
        DeviceOrientation orientation;
    };
    static const DeviceVector vectors[] = {   // of equally near ones the first counts
        {{0, -1, 0}, DeviceOrientation::Portrait},       {{0, 1, 0}, DeviceOrientation::PortraitUpsideDown},
        {{-1, 0, 0}, DeviceOrientation::LandscapeLeft},  {{1, 0, 0}, DeviceOrientation::LandscapeRight},
        {{0, 0, -1}, DeviceOrientation::FaceUp},         {{0, 0, 1}, DeviceOrientation::FaceDown}};
    const DeviceVector* nearest = &vectors[0];
    for (const DeviceVector& vector : vectors)
        if ((vector.down - gravity).norm() < (nearest->down - gravity).norm()) nearest = &vector;
    // While the nearest one isn't supported the last orientation stays, so by default a portrait
    // device laid on its back remains Portrait.
    if (nearest->orientation == orientation_ || !supportedOrientations.count(nearest->orientation)) return;
    orientation_ = nearest->orientation;
    MainQueue::shared().post(std::weak_ptr(alive_), [this, now = orientation_] {
        NotificationCenter::shared().post(changed, now);
        if (orientationChanged) orientationChanged(now);
    });
}

void OrientationDetector::handleCameraPose(const Eigen::Matrix4f& worldFromCamera) {
    // The rotation's second row is the world's y axis seen from the camera; gravity runs against
    // it.
    const Eigen::Vector3f down = -worldFromCamera.block<1, 3>(1, 0).transpose();   // in camera axes
    // Held upright, down is (1, 0, 0) for the camera and becomes (0, -1, 0), which is Portrait.
    handleDeviceMotion({down.y(), -down.x(), down.z()});
}
