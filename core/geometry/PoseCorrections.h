#pragma once

#include "core/geometry/Camera2.h"

#include <optional>
#include <vector>

/// Better poses (world from camera, in image axes) for some frames of a scan; the others have none.
using RefinedPoses = std::vector<std::optional<Eigen::Matrix4f>>;

/// Moves all refined poses as one body so that they lie as closely as possible on the recorded ones:
/// mesh, box and measurements of the scan still fit them.
void fitToRecorded(RefinedPoses& refined, const std::vector<FrameData>& frames);

/// Gives every frame its refined pose. Frames without one get a correction between those of the nearest frames
/// before and after that have one, by the time of their records, and beyond the first and last that one's.
/// A correction is how far a camera was turned and how far it was moved, both in the world's axes.
void applyRefinedPoses(const RefinedPoses& refined, std::vector<FrameData>& frames);
