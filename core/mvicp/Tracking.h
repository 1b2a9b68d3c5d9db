#pragma once

#include "core/base/Job.h"
#include "core/geometry/Camera2.h"
#include "core/mvicp/MVICPArgs.h"

#include <optional>

namespace mvicp {

/// One sight of a point that is followed through the photographs.
struct TrackObservation {
    int32_t image, keypoint;   ///< its place in that image's list
};

/// The sights of one point, in photographs that follow on each other.
using KeypointTrack = std::vector<TrackObservation>;

struct Tracks {
    std::vector<KeypointTrack> tracks;
    std::vector<std::vector<Eigen::Vector2f>> image_keypoints;   ///< for each frame, in pixels of the photograph
};

struct TrackingLimits {
    int max_move_px = 175;             ///< from one photograph to the next
    float max_flow_error = 15;         ///< how much a point's surroundings may change, in grey levels
    float max_depth_jump = 0.15f;      ///< metres
};

/// Follows points through the photographs. Each frame adds new ones, where there is depth.
Tracks run_sequential_track(const std::vector<FrameData>& frames, const MVICPArgs& args, const TrackingLimits& limits, const Job& job);

/// The points of one frame in space.
struct WorldPoints {
    std::vector<Eigen::Vector3d> points;   ///< of the keypoints that have depth
    std::vector<int32_t> ofKeypoint;       ///< for each keypoint its place in `points`, -1 without depth
};
std::vector<WorldPoints> convert_keypoints_to_world(const std::vector<FrameData>& frames, const std::vector<std::vector<Eigen::Vector2f>>& image_keypoints);

}
