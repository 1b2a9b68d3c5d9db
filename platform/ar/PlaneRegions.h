#pragma once

#include "core/base/Pixels.h"
#include "core/Fusion/DepthView.h"

#include <Eigen/Core>
#include <vector>

namespace ar {

/// A flat piece of what a depth image shows, in image axes.
struct PlaneRegion {
    Eigen::Vector3f normal;                 ///< length 1, to either side
    std::vector<Eigen::Vector3f> points;    ///< every fourth of its pixels in both directions
};

/// Finds the planes of a depth image, the flattest places first. Each pixel lies in one of them at most.
std::vector<PlaneRegion> findPlaneRegions(const PixelsF& metres, const CameraParameters& camera);

}
