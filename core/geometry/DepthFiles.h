#pragma once

#include "core/base/Pixels.h"
#include "core/geometry/Camera2.h"

/// The depth image of a frame in millimetres, 0 where there is none. Pixels below `minConfidence` are taken out
/// when the frame has a confidence image of the same size; `nearCorrection` takes off the sensor's offset,
/// which fades with the distance.
Result<Pixels16> readDepth(const FrameData& frame, int minConfidence, bool nearCorrection);

/// Takes out the pixels below `minConfidence` when the frame has a confidence image of the same size.
void dropUncertain(Pixels16& depth, const FrameData& frame, int minConfidence);
