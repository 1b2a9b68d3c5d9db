#pragma once

#include "core/mvicp/PairMatching.h"

namespace mvicp {

/// Where offsets between frames put the cameras, from which the solution starts: each frame where its best one puts it,
/// without any on from the last step, unless later frames join it. In metres, the first camera at the origin.
std::vector<Eigen::Vector3d> chainOffsets(const RelativeOffsets& offsets);

/// The places that agree best with all offsets, and a little with the steps between the given ones.
std::vector<Eigen::Vector3d> solve_similarity_offsets(const RelativeOffsets& offsets, const std::vector<Eigen::Vector3d>& start);

/// For each frame whether offsets join it to the largest group.
std::vector<uint8_t> largestGroup(const RelativeOffsets& offsets);

/// Puts the cameras where the offsets want them. Their directions stay.
std::vector<FrameData> optimize_rel_offsets(const std::vector<FrameData>& frames, const RelativeOffsets& offsets);

}
