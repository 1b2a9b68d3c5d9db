#pragma once

#include "core/geometry/DepthFiles.h"

/// Puts the thin things that were `measured` before something farther, such as a lamp's stand, into `frame`, at least `width` metres
/// wide: what is thinner than a voxel would fall between them. Only what goes on like a line counts, not a single wrong reading.
void widenThinThings(const DepthFrame& measured, float width, DepthFrame& frame);
