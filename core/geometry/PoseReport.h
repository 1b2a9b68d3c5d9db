#pragma once

#include <cstddef>
#include <vector>

/// Where the sensor had lost its way at once.
struct ClosedJump {
    size_t after = 0;   ///< so many photographs
    double metres = 0;
};

/// What a run that refines the poses of a scan found. Distances in metres.
struct PoseReport {
    size_t photographs = 0, of = 0;        ///< that took part, and all
    size_t pairs = 0;                      ///< of photographs that show the same
    size_t placesSeenAgain = 0;            ///< those among them that are far apart in the sequence
    double medianMove = 0, farthestMove = 0;   ///< of the cameras
    double gapBefore = 0, gapAfter = 0;    ///< median misfit of the photographs
    std::vector<ClosedJump> jumps;
};
