#pragma once

#include <Eigen/Core>
#include <span>
#include <vector>

namespace mvicp {

// How far one set of points has to be shifted to lie on another. Lengths in metres.

using Points = std::vector<Eigen::Vector3d>;

struct TranslationEstimate {
    float score;               ///< how many pairs of points ask for it, and how well they match
    Eigen::Vector3d offset;    ///< from source to target
};

struct IndexPair {
    int32_t source, target;
};

struct OffsetSearch {
    const Points &source, &target;
    /// Points that belong together; without any, all within `maximumDistance` may.
    std::span<const IndexPair> pairs = {};
    /// Both or none, one for each point: only similar ones match.
    const Points *sourceNormals = nullptr, *targetNormals = nullptr, *sourceColours = nullptr, *targetColours = nullptr;
    float maximumDistance = 0.05f;
    float radiusFactor = 0.05f;      ///< offsets agree when they differ by less than this share of their length
    int mostOffsets = 50000;         ///< of more, some are drawn at random
    uint32_t seed = 1;               ///< for that
};

/// The offsets that many pairs agree on, wherever they lie in the points. None for fewer than 10 pairs.
std::vector<TranslationEstimate> estimate_translation(const OffsetSearch& search);

/// How well each offset lays `source` onto `target`: the share of points that come to lie within 2 cm of one. Those that
/// lie far from all count a tenth, since the target may not show them. None of the lists may be empty.
/// Offsets that can't reach `least`, or that an earlier one beats, may get -1 instead, which is much faster.
std::vector<float> score_offsets(const Points& source, const Points& target, std::span<const Eigen::Vector3d> offsets, float least = 0);

}
