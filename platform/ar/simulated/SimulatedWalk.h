#pragma once

#include "platform/ar/Frame.h"
#include "platform/ar/simulated/Receiver.h"
#include "platform/ar/simulated/SimulatedSensor.h"
#include "platform/ar/simulated/Steering.h"

namespace ar {

/// A hand-held walk through a simulated scene, 30 frames a second.
struct SimulatedWalk {
    std::shared_ptr<const SimulatedScene> scene = {};
    int path = 0;                        ///< of SimulatedScene::handheldPose
    double seconds = 0;                  ///< 0: the whole path
    bool still = false;                  ///< stays at the beginning: for tests
    std::shared_ptr<Steering> steering = {};   ///< may take the sensor off its path; the walk then has no end of its own
    SimulatedSensor::Options sensor{.depthNoise = 1, .imageNoise = 1};
    Receiver receiver = {};
};
std::unique_ptr<FrameSource> simulatedSource(const SimulatedWalk& walk);

}
