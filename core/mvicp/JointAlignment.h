#pragma once

#include "core/geometry/PoseFit.h"

struct JointAlignment {
    Poses poses;
    std::vector<ImagePair> pairs;   ///< those that met in the end
};

/// Moves all cameras at once until the surfaces and photographs of all pairs lie on each other, while the steps from frame to
/// frame hold together what little is seen of, loosely at `jumps`. `poses` may be off by some centimetres. The views come back
/// without blur. Returns what it came to when the job is cancelled.
JointAlignment alignJointly(std::vector<FitView>& views, const std::vector<ImagePair>& pairs, const Poses& poses,
                            const std::vector<ClosedJump>& jumps = {}, const Job& job = {});
