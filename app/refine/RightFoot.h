#pragma once

#include "app/storage/Scan.h"
#include "core/base/Job.h"

#include <Eigen/Core>
#include <vector>

/// A template foot that was bent onto the right foot in a scan.
struct RightFoot {
    Eigen::Matrix4f worldFromTemplate = Eigen::Matrix4f::Identity();   ///< where it was placed before; toes along the template's +z
    std::vector<Eigen::Vector3d> points;                              ///< metres

    const Eigen::Vector3d& toes() const { return points[1165]; }
    const Eigen::Vector3d& heel() const { return points[870]; }
    double length() const { return (toes() - heel()).norm(); }
    /// Takes it along with an edited model.
    void applyTransform(const Eigen::Matrix4f& transform);
};

/// Finds a foot in the scan's photographs and fits the template to its surface. The scan stays as it is.
/// The result lies where the scan was captured. Fails with "No right foot found" when there is none.
Result<RightFoot> findRightFoot(const Scan& scan, const Job& job = {});
