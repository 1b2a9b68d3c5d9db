#pragma once

#include "core/base/Pixels.h"
#include "core/geometry/Camera2.h"

/// Depth with its camera.
struct DepthFrame {
    PixelsF depth;                               ///< metres
    Pixels8 confidence;                          ///< 0 to 2, of the same size; empty counts as all 2
    Eigen::Matrix3f intrinsics = Eigen::Matrix3f::Identity();    ///< of the colour image while live, of the depth image once saved
    Eigen::Matrix4f worldFromCamera = Eigen::Matrix4f::Identity();  ///< AR camera axes
};

/// Saved depth: 0 where nothing was measured or the confidence lies below `minConfidence`. A confidence image that
/// can't be used counts as none. `hasOffset` tells that the sensor read too far up close, by 35 mm that fade out at 2 m;
/// they are taken off. With a `minConfidence` of 1 or more the confidence image comes along.
Result<DepthFrame> readDepthFrame(const FrameData& frame, int minConfidence, bool hasOffset);

/// The same depth in whole millimetres.
Result<Pixels16> readDepth(const FrameData& frame, int minConfidence, bool hasOffset);

/// Takes out the pixels below `minConfidence` when the frame has a confidence image of the same size, which it returns.
Pixels8 dropUncertain(Pixels16& depth, const FrameData& frame, int minConfidence);
