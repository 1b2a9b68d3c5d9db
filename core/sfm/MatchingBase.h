#pragma once

#include "core/sfm/Viewport.h"

#include <limits>
#include <vector>

namespace sfm {

/// What a matcher found for two views; -1 for a feature without a match.
struct MatchingResult {
    std::vector<int> matches_1_to_2, matches_2_to_1;
};

/// Finds features that look alike in two views. The matching of pairs changes nothing and may run on several threads.
class MatchingBase {
public:
    struct MatchingOptions {
        int descriptor_length;
        float lowe_ratio_threshold;              ///< the best match must be that much closer than the second
        float distance_threshold = std::numeric_limits<float>::max();

        /// By squared distances; two that are both 0 are taken.
        bool accepts(int best, int second) const {
            return float(best) <= distance_threshold * distance_threshold && !(float(best) / float(second) > lowe_ratio_threshold * lowe_ratio_threshold);
        }
    };

    virtual ~MatchingBase() = default;
    /// Takes its own copy of the descriptors. Views without any keep those of the last time.
    virtual void init(const ViewportList& viewports) = 0;
    /// Forgets a view's descriptors.
    virtual void release(size_t view) = 0;
    /// Matches that both sides agree on.
    virtual void pairwise_match(int view_1, int view_2, MatchingResult* result) const = 0;
    /// How many matches the first `num_features` of each view have.
    virtual int pairwise_match_lowres(int view_1, int view_2, int num_features) const = 0;

    MatchingOptions sift_matching{128, 0.8f}, surf_matching{64, 0.7f};
};

/// Keeps only matches that name each other.
void remove_inconsistent_matches(MatchingResult* matches);
int count_consistent_matches(const MatchingResult& matches);
/// One result over all features: SURF features count on after the SIFT ones.
void combine_matching_results(const MatchingResult& sift, const MatchingResult& surf, MatchingResult* combined);

}
