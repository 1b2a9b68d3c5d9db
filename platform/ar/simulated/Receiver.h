#pragma once

#include "platform/ar/Readings.h"

#include <Eigen/Core>
#include <cstdint>

namespace ar {

/// A satellite receiver in a simulated scene, somewhere on earth.
struct Receiver {
    float north = 0;     ///< degrees from the scene's -z to geographic north, clockwise seen from above
    uint32_t seed = 3;   ///< another one errs in other ways

    /// Where a point of the scene lies.
    Location truth(const Eigen::Vector3f& position) const;
    /// What the receiver takes that for: it drifts slowly and is a little noisy, never beyond the accuracy that it
    /// states. In the first two seconds that is worse than 100 m.
    Location fix(const Eigen::Vector3f& position, double seconds) const;
};

}
