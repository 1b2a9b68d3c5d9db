#pragma once

#include <Eigen/Core>
#include <mutex>
#include <optional>

namespace ar {

class SimulatedScene;

/// Hands on the simulated sensor: whoever has mouse, keys or fingers says how it should move, the sensor's source
/// asks for each frame's pose. Moves are eased, at most 1 m/s, and end 15 cm off every surface. Safe from any thread.
class Steering {
public:
    static constexpr float fastest = 1, closest = 0.15f;   ///< metres a second, metres

    /// Turns by these angles, radians: yaw to the left, pitch up.
    void look(float yaw, float pitch);
    /// The wish to walk: right, up and ahead, each -1 to 1. Ahead is level, wherever the camera looks. Stays until changed.
    void walk(const Eigen::Vector3f& way);
    /// Up by so many metres, once.
    void step(float up);
    /// Stands there with the next frame, and stays until it is moved.
    void stand(const Eigen::Matrix4f& placeFromCamera);
    /// All keys and fingers are up.
    void letGo() { walk({0, 0, 0}); }
    /// Until then the sensor follows the scene's recorded path.
    bool isTouched() const;
    /// Back to the recorded path, for a sensor in another place.
    void reset();

    /// Where the sensor is after `seconds`, when it is at `placeFromCamera` now.
    Eigen::Matrix4f advance(const SimulatedScene& scene, const Eigen::Matrix4f& placeFromCamera, float seconds);

private:
    mutable std::mutex mutex_;
    bool touched_ = false;
    Eigen::Vector3f way_ = Eigen::Vector3f::Zero(), velocity_ = Eigen::Vector3f::Zero();   // right, up, ahead
    float yaw_ = 0, pitch_ = 0, lift_ = 0;   // still to be done
    std::optional<Eigen::Matrix4f> stand_;
};

}
