#pragma once

#include <Eigen/Core>
#include <cstdint>

namespace ar {

/// A position on earth, as a satellite receiver reports it.
struct Location {
    double latitude = 0, longitude = 0;                     ///< degrees
    double altitude = 0;                                    ///< metres
    double horizontalAccuracy = 0, verticalAccuracy = 0;    ///< metres
    double time = 0;                                        ///< seconds since 1970
    double age = 0;                                         ///< seconds, when it was reported
};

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
