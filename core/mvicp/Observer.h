#pragma once

#include <Eigen/Core>
#include <vector>

namespace mvicp {

/// The cloud of one frame, as a run that finds its place shows it.
struct ShownFrame {
    int index = 0;                         ///< by which `move` names it; a later one with the same index takes its place
    Eigen::Matrix4f worldFromCamera = Eigen::Matrix4f::Identity();   ///< image axes: the camera looks along z
    std::vector<Eigen::Vector3f> points;   ///< in the camera's axes: the cloud moves with its camera
    std::vector<Eigen::Vector3f> normals, colours;   ///< one for each point, or none; colours from 0 to 1
    bool showsCamera = true;               ///< with a small camera in front of the cloud
};

/// Hears where a run has its frames by now. Called from any thread, one call at a time.
class Observer {
public:
    virtual ~Observer() = default;
    virtual void show(std::vector<ShownFrame> frames) = 0;
    virtual void move(int index, const Eigen::Matrix4f& worldFromCamera) = 0;
    virtual void clear() = 0;
};

}
