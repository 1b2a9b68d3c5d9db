#pragma once

#include "core/geometry/Camera2.h"

#include <Eigen/LU>

namespace tex {

/// Takes a world point (with a 1 behind it) to (x, y, 1) times its depth in metres, where x and y are the place in the
/// photograph and whole numbers are pixel centres, as the sensor counts them. `scaleX` and `scaleY` are the size at
/// which the photograph is used.
inline Eigen::Matrix<float, 3, 4> pixelFromWorld(const Camera2& camera, float scaleX = 1, float scaleY = 1) {
    Eigen::Matrix3f intrinsics = camera.intrinsics;
    intrinsics.topRightCorner<2, 1>().array() += 0.5f;  // from the first pixel's corner: scaling keeps that in place
    intrinsics.row(0) *= scaleX, intrinsics.row(1) *= scaleY;
    intrinsics.topRightCorner<2, 1>().array() -= 0.5f;
    return intrinsics * camera.imagePose.inverse().topRows<3>();
}

/// A place in a photograph in another that is `reduce` times smaller.
inline float reduced(float pixel, int reduce) { return (pixel + 0.5f) / float(reduce) - 0.5f; }

}
