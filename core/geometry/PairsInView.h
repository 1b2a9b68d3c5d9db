#pragma once

#include "core/base/Job.h"
#include "core/geometry/Camera2.h"
#include "core/geometry/ImagePair.h"

/// The pairs of frames whose photographs can show the same surface, by recorded poses and saved depth, in order. Records
/// that are off by half a metre or some degrees cost no such pair, nor do those with a step that no one walks: where the
/// sensor lost its way, every pair across counts.
std::vector<ImagePair> pairsInView(const std::vector<FrameData>& frames, const Job& job = {});

/// For each frame how often the sensor had lost its way by then: it moved as no one walks. The records don't tell how the
/// frames before and after such a place lie to each other.
std::vector<int> lossesBefore(const std::vector<FrameData>& frames);

/// Frames of which to read `begin` to `end`, then to work on the pairs, and then to let go of those that no later pair needs.
struct PairBatch {
    size_t begin, end;
    std::vector<ImagePair> pairs;
    std::vector<size_t> finished;
};
/// Pairs in the order of their later frames, so many of these at a time: only places seen again stay in memory for long.
std::vector<PairBatch> pairBatches(const std::vector<ImagePair>& pairs, size_t frames, size_t atOnce);
