#pragma once

#include "core/geometry/Camera2.h"
#include "core/sfm/Viewport.h"

namespace sfm {

/// Takes out pairs that look alike but lie in different places, as two doors of one kind do, by the recorded poses and the
/// saved depth. Records that are off by half a metre cost no true pair. Views need their focal lengths.
void removeDifferentPlaces(const std::vector<FrameData>& frames, const ViewportList& viewports, bool sensor_offset, PairwiseMatching& matching);

}
