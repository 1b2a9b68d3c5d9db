#pragma once

#include "core/base/Job.h"
#include "core/geometry/ImagePair.h"
#include "core/scene/Scene.h"
#include "core/sfm/Fundamental.h"
#include "core/sfm/MatchingBase.h"
#include "core/sfm/Settings.h"
#include "core/sfm/Viewport.h"

#include <iosfwd>
#include <memory>
#include <string>

namespace sfm {

struct FeatureComputation {
    struct Options {
        std::string image_name = "original";
        int max_image_pixels = 2147483647;       ///< an image is halved while it has more; 0: never
        FeatureSet::Options feature_options;
    };
};

/// Finds the features of the views from `begin` to before `end`, whose viewports it replaces. A photograph that can't be
/// used gives none.
void compute_features(const FeatureComputation::Options& options, const zol::Scene& scene, size_t begin, size_t end,
                      ViewportList& viewports, const Job& job = {});

/// Finds the features that two views have in common.
class Matching {
public:
    struct Options {
        RansacFundamental::Options ransac_fundamental;
        int min_feature_matches = 24;            ///< at least 8 count
        int min_matching_inliers = 12;           ///< at least 8 count
        bool use_lowres_matching = false;        ///< compare the largest features first where there are many
        int num_lowres_features = 500;
        int min_lowres_matches = 5;
        int matching_window = 0;                 ///< only views at most that far apart in order; 0: all
    };
    enum MatcherType { MATCHER_EXHAUSTIVE = 0, MATCHER_CASCADE_HASHING = 1 };

    Matching(const Options& options, int matcher_type);

    /// Takes what it needs of the descriptors and releases them. The viewports must outlive this object. Called again, it
    /// takes those of further views.
    void init(ViewportList* viewports);
    /// Forgets a view that no further pair needs.
    void release(size_t view) { matcher_->release(view); }
    /// Compares those pairs. Appends the accepted ones in their order.
    void compute_matching(const std::vector<ImagePair>& pairs, PairwiseMatching* pairwise_matching, const Job& job = {}) const;
    /// Empty when the views don't match; `message` then says why.
    void two_view_matching(int view_1, int view_2, std::vector<CorrespondenceIndex>* matches, std::ostream& message) const;

private:
    Options options_;
    std::unique_ptr<MatchingBase> matcher_;
    ViewportList* viewports_ = nullptr;
};

/// From the photographs of a scene to those of the pairs that match, the longer half of a reconstruction.
/// An empty list means that no two photographs match. The descriptors are gone afterwards.
void features_and_matching(const zol::Scene& scene, const std::vector<ImagePair>& pairs, const ReconstructionSettings& settings,
                           ViewportList& viewports, PairwiseMatching& pairwise_matching, const Job& job = {});
/// About what that takes of one processor, for the progress.
double secondsToMatch(size_t views, size_t pairs);

}
