#pragma once

#include "core/geometry/Camera2.h"
#include "core/sfm/Viewport.h"

#include <vector>

namespace sfm {

/// How many metres one unit of the reconstruction is: by the saved depth at the reconstructed points, or, where a scan
/// keeps too little of it, by the recorded path of the cameras. 0 when neither tells. `frames` are those of the views.
double metres_per_unit(const ViewportList& viewports, const TrackList& tracks, const std::vector<FrameData>& frames, bool sensor_offset);

}
