#pragma once

#include "core/base/Job.h"
#include "core/base/Pixels.h"
#include "core/geometry/Camera2.h"
#include "core/geometry/ImagePair.h"

struct WeightedEdge {
    ImagePair pair;
    float weight = 0;
};

/// The pairs of frames where the camera came back to a place: far apart in the sequence, near each other in space, and
/// with overlapping depth. Of many that tell the same the best one stays. Only frames marked in `usable` take part.
/// In order of the frames. `sensorOffset`: the saved depth has the sensor's offset.
std::vector<ImagePair> find_overlapping_edges(const std::vector<FrameData>& frames, const std::vector<uint8_t>& usable, bool sensorOffset, const Job& job = {});

/// Leaves out edges that join about the same places as a better one. `overlap` holds a number for each two frames,
/// `step` is the mean distance between consecutive cameras in metres.
std::vector<ImagePair> prune_edges_v2(std::vector<WeightedEdge> edges, const PixelsF& overlap, float step);
