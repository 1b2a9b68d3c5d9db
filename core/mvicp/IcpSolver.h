#pragma once

#include "core/base/Job.h"
#include "core/mvicp/Frame.h"

namespace mvicp {

// Both move the frames so that their corresponding points meet, all of them at once; the first frame stays, as do those
// that are `fixed`. `pointToPlane`: a point may slide along the other's surface. `useLoss`: points that stay far apart
// lose their say. More than 2 million correspondences are thinned evenly. The same input gives the same poses.

/// Moves without turning.
void ceresOptimizer_ceresTranslationOnly(std::vector<Frame>& frames, bool pointToPlane, bool useLoss, const Job& job = {});
/// Moves and turns.
void ceresOptimizer_sophusSE3(std::vector<Frame>& frames, bool pointToPlane, bool useLoss, const Job& job = {});

}
