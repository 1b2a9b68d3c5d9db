#pragma once

#include "app/storage/Scan.h"

#include <Eigen/Geometry>

/// How a scan has to be turned and lifted so that its floor lies level at height 0. Its direction stays.
struct FloorLevel {
    Eigen::Vector3f middle;        ///< a point of the floor, in the captured coordinates
    Eigen::Quaternionf turn;       ///< takes the floor's normal upright

    /// Level from captured. `tilt` then turns the scan about the floor's middle, for what the floor alone doesn't tell.
    Eigen::Matrix4f transform(const Eigen::Quaternionf& tilt = Eigen::Quaternionf::Identity()) const;

    /// Looks at the best mesh that was captured or refined. Fails with a sentence for the user when there is no floor.
    static Result<FloorLevel> find(const Scan& scan);
};

/// Moves the whole scan and searches its box again. One that is level already, to a fiftieth of a degree and a
/// millimetre, stays as it is: false.
Result<bool> levelScan(Scan& scan, const Eigen::Matrix4f& levelFromCaptured);
