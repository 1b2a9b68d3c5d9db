#pragma once

#include "core/base/Job.h"
#include "core/base/Pixels.h"
#include "core/geometry/Camera2.h"
#include "core/ml/LineDetector.h"

#include <Eigen/Core>

#include <optional>
#include <utility>
#include <vector>

namespace ml {

/// A straight edge in the scan's world, metres.
struct ScoredSegment {
    float score = 0;
    Eigen::Vector3d start, end;
    double length() const { return (end - start).norm(); }
};

/// The world point that a photograph's pixel shows: on the nearest surface in 3 × 3 pixels of `depth` around it, which may be
/// smaller than the photograph. Nothing where none of them has any depth.
std::optional<Eigen::Vector3f> sample_depth(const Eigen::Vector2f& pixel, const Camera2& camera, const PixelsF& depth);

/// Finds where a photograph's line lies in the world, by ten places along it. `support` is the part of them, 0 to 1, that lie on
/// the result; 0 when there is none. Which of them it tries is left to chance. It ends within 10 cm of the outermost that do.
ScoredSegment lift_line_to_3d(const DetectedLine& line, const Camera2& camera, const PixelsF& depth, double& support);

/// The best line through at least one point: a point on it and its direction, of length 1.
std::pair<Eigen::Vector3d, Eigen::Vector3d> fit_line_3d(const std::vector<Eigen::Vector3d>& points);

/// Whether two segments may show the same edge: nearly parallel, the more so the longer they are, and less than 10 cm apart.
bool is_overlapping(const ScoredSegment& a, const ScoredSegment& b);

/// From the first to the last of both segments' ends, with the better score.
ScoredSegment merge_segments(const ScoredSegment& a, const ScoredSegment& b);

/// Makes one of those that overlap. Groups that grew apart join in the next pass.
std::vector<ScoredSegment> merge_segments(const std::vector<ScoredSegment>& segments, const Job& job = {});

}  // namespace ml
