#pragma once

#include "core/base/Result.h"
#include "core/geometry/Camera2.h"

#include <string>
#include <vector>

/// Writes each frame's record into `outDir` with its present `imagePose` as the recorded pose.
/// All records appear together or none does; a pose that isn't finite is refused.
Result<void> SaveFramesWithPoses(const std::vector<FrameData>& frames, const std::string& outDir);

/// The rotation, translation and (when asked) uniform scale that map `source` onto `target`, column by column.
Eigen::Matrix4d Find3DAffineTransform(Eigen::Matrix3Xd source, Eigen::Matrix3Xd target, bool withScale);

/// The offset to add to a depth: `weight` up to 0.6 m, fading to 0 at 2 m.
float DepthOffsetCorrection(float depthMetres, float weight);
