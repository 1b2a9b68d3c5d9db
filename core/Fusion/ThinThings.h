#pragma once

#include "core/geometry/DepthFiles.h"

/// Widens thin things that stand before something farther, such as a lamp's stand, to at least `width` metres: what is thinner
/// than a voxel would fall between them. Only what goes on like a line counts, not a single wrong reading.
void widenThinThings(DepthFrame& frame, float width);
