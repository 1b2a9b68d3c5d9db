#pragma once

#include "core/mvicp/CaptureFolder.h"
#include "core/mvicp/OffsetMatcher.h"
#include "core/mvicp/Tracking.h"

namespace mvicp {

/// How far two frames lie apart.
struct RelativeOffset {
    int32_t earlier;            ///< the other frame
    Eigen::Vector3d offset;     ///< from the earlier frame's points to the later one's, with both cameras at the origin
    float score;                ///< 0 to 1: how well they lie on each other then
};

/// For each frame its offsets to earlier ones.
using RelativeOffsets = std::vector<std::vector<RelativeOffset>>;

/// Compares frames that are `gaps` apart, and some that are further apart, by the points that they share, by all their
/// points, and by their clouds. `places` are those of `CaptureFrames`: the more frames lie between two, the further the
/// camera may have gone. Offsets that score less than the options ask for are left out.
RelativeOffsets optimize_from_tracking(const std::vector<KeypointTrack>& tracks, const std::vector<WorldPoints>& points,
                                       const std::vector<MatchingCloud>& clouds, const std::vector<int>& places, const MVICPArgs& args, const Job& job);

}
