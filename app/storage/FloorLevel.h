#pragma once

#include "app/storage/ScanTransform.h"

#include <Eigen/Geometry>

/// How a scan has to be turned and lifted so that its floor lies level at height 0. Its direction stays.
struct FloorLevel {
    Eigen::Vector3f middle;        ///< a point of the floor, in the captured coordinates
    Eigen::Quaternionf turn;       ///< takes the floor's normal upright
    Eigen::Matrix4f editedFromCaptured = Eigen::Matrix4f::Identity();   ///< as `ScanInfo::editTransform`

    /// Where the floor's middle is, in the captured coordinates or on the textured model.
    Eigen::Vector3f middleOf(bool model) const;

    /// What was captured and the textured model each come to stand on their floor. `tilt` then turns them about the
    /// floor's middle, for what the floor alone doesn't tell; its axes are those of what the user looks at.
    ScanMove move(const Eigen::Quaternionf& tilt = Eigen::Quaternionf::Identity(), bool seesModel = false) const;

    /// Looks at the best mesh that was captured or refined. Fails with a sentence for the user when there is no floor.
    static Result<FloorLevel> find(const Scan& scan);
};

/// Moves the whole scan and searches its boxes again. One that is level already, to a fiftieth of a degree and a
/// millimetre, stays as it is: false.
Result<bool> levelScan(Scan& scan, const ScanMove& level);
