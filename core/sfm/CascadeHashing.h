#pragma once

#include "core/sfm/ExhaustiveMatching.h"

#include <array>

namespace sfm {

/// Compares each descriptor only with the few that look alike in a short code: many times as fast for large views, at
/// the price of some matches.
class CascadeHashing : public ExhaustiveMatching {
public:
    struct Options {
        uint8_t num_bucket_groups = 6;
        uint8_t num_bucket_bits = 8;             ///< at most 8
        uint16_t min_num_candidates = 6;         ///< nearer codes are enough once there are that many
        uint16_t max_num_candidates = 10;
    };

    CascadeHashing() : CascadeHashing(Options{}) {}
    explicit CascadeHashing(const Options& options) : options_(options) {}

    void init(const ViewportList& viewports) override;
    void pairwise_match(int view_1, int view_2, MatchingResult* result) const override;

private:
    /// Random directions: on which side of each a descriptor lies makes its codes.
    struct Projections {
        std::vector<float> primary;              ///< as many rows as the descriptor has values
        std::vector<std::vector<float>> groups;
    };
    /// The codes of a view's descriptors of one kind.
    struct ViewHashes {
        std::vector<std::array<uint64_t, 2>> codes;
        std::vector<std::vector<uint16_t>> bucket_ids;         ///< by group
        std::vector<std::vector<std::vector<int>>> buckets;    ///< by group and id: ascending descriptors
    };

    Projections make_projections(int length) const;
    template <class T>
    std::vector<float> mean_descriptor(std::vector<T> ProcessedFeatureSet::*descriptors, int length, float scale) const;
    template <class T>
    ViewHashes hash_view(const std::vector<T>& descriptors, const std::vector<float>& mean, const Projections& projections, float scale) const;
    template <class T>
    std::vector<int> match_direction(const MatchingOptions& matching, const std::vector<T>& descriptors, const ViewHashes& hashes,
                                     const std::vector<T>& other_descriptors, const ViewHashes& other_hashes) const;

    Options options_;
    std::vector<ViewHashes> sift_hashes_, surf_hashes_;
};

}
