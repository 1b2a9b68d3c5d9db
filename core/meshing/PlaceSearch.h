#pragma once

#include "core/base/Job.h"
#include "core/meshing/PlaceFit.h"

/// Places where `source` may lie on `target`, however it lies now: moves that turn it about y and shift it, the likeliest first,
/// within some 5 degrees and 10 cm. It may be that none is right; judge them. A cancelled job finds none.
/// All storeys and parts of the target are searched, for the source's largest part.
std::vector<Eigen::Isometry3d> likelyPlaces(const SurfacePoints& source, const SurfacePoints& target, size_t most, const Job& job = {});
