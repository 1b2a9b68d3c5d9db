#pragma once

#include "app/storage/Scan.h"
#include "core/base/Job.h"

#include <Eigen/Core>
#include <vector>

/// A template foot that was bent onto the right foot in a scan.
struct RightFoot {
    Eigen::Matrix4f modelFromTemplate = Eigen::Matrix4f::Identity();   ///< where it was placed before; toes along the template's +z
    std::vector<Eigen::Vector3d> points, normals;                     ///< beside the scan's best model, in metres

    const Eigen::Vector3d& toes() const { return points[1165]; }
    const Eigen::Vector3d& heel() const { return points[870]; }
    double length() const { return (toes() - heel()).norm(); }
};

/// Finds a foot in the scan's photographs and fits the template to its surface. The scan stays as it is.
/// Fails with "No right foot found" when there is none.
Result<RightFoot> findRightFoot(const Scan& scan, const Job& job = {});
