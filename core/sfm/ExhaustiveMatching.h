#pragma once

#include "core/sfm/MatchingBase.h"

#include <cstdint>

namespace sfm {

/// Compares every descriptor of one view with every one of the other.
class ExhaustiveMatching : public MatchingBase {
public:
    void init(const ViewportList& viewports) override;
    void release(size_t view) override { processed_features.at(view) = {}; }
    void pairwise_match(int view_1, int view_2, MatchingResult* result) const override;
    int pairwise_match_lowres(int view_1, int view_2, int num_features) const override;

protected:
    /// Descriptors as whole numbers, one after the other: SIFT 0 to 255, SURF -127 to 127.
    struct ProcessedFeatureSet {
        std::vector<uint16_t> sift_descr;
        std::vector<int16_t> surf_descr;
    };
    std::vector<ProcessedFeatureSet> processed_features;
};

}
