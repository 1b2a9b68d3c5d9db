#include "core/sfm/ExhaustiveMatching.h"

#include "core/base/Parallel.h"
#include "core/sfm/NearestNeighbor.h"

#include <algorithm>
#include <cmath>

namespace sfm {
namespace {
/// Unit descriptors as whole numbers.
template <class Descriptor, class T>
void quantise(const std::vector<Descriptor>& descriptors, float low, float scale, std::vector<T>& values) {
    values.clear();
    values.reserve(descriptors.size() * std::tuple_size_v<decltype(Descriptor::data)>);
    for (const Descriptor& descriptor : descriptors)
        for (float value : descriptor.data) values.push_back(T(std::round(std::clamp(value, low, 1.f) * scale)));
}

/// Both views' matches among the first descriptors of one kind.
template <class T>
MatchingResult match(const MatchingBase::MatchingOptions& options, const std::vector<T>& first, const std::vector<T>& second, int most = mostDescriptorsBothWays) {
    const size_t length = size_t(options.descriptor_length);
    const int count_1 = int(std::min(first.size() / length, size_t(most))), count_2 = int(std::min(second.size() / length, size_t(most)));
    std::vector<NearestTwo> nearest_1, nearest_2;
    findNearestBothWays(first.data(), count_1, second.data(), count_2, options.descriptor_length, &nearest_1, &nearest_2);
    auto accepted = [&](const std::vector<NearestTwo>& nearest, size_t others, std::vector<int>& matches, size_t count) {
        matches.assign(count, -1);
        for (size_t i = 0; i < nearest.size() && others; ++i)
            if (options.accepts(NearestNeighbor<T>::distance(nearest[i].best_product), NearestNeighbor<T>::distance(nearest[i].second_product)))
                matches[i] = nearest[i].best_index;
    };
    MatchingResult result;
    accepted(nearest_1, size_t(count_2), result.matches_1_to_2, first.size() / length);
    accepted(nearest_2, size_t(count_1), result.matches_2_to_1, second.size() / length);
    return result;
}
}

void ExhaustiveMatching::init(const ViewportList& viewports) {
    processed_features.resize(viewports.size());
    parallelFor(viewports.size(), [&](size_t i) {
        if (viewports[i].features.sift_descriptors.empty() && viewports[i].features.surf_descriptors.empty()) return;
        quantise(viewports[i].features.sift_descriptors, 0, 255, processed_features[i].sift_descr);
        quantise(viewports[i].features.surf_descriptors, -1, 127, processed_features[i].surf_descr);
    });
}

void ExhaustiveMatching::pairwise_match(int view_1, int view_2, MatchingResult* result) const {
    const ProcessedFeatureSet &first = processed_features.at(size_t(view_1)), &second = processed_features.at(size_t(view_2));
    MatchingResult sift = match(sift_matching, first.sift_descr, second.sift_descr), surf = match(surf_matching, first.surf_descr, second.surf_descr);
    remove_inconsistent_matches(&sift), remove_inconsistent_matches(&surf);
    combine_matching_results(sift, surf, result);
}

int ExhaustiveMatching::pairwise_match_lowres(int view_1, int view_2, int num_features) const {
    const ProcessedFeatureSet &first = processed_features.at(size_t(view_1)), &second = processed_features.at(size_t(view_2));
    return count_consistent_matches(!first.sift_descr.empty() ? match(sift_matching, first.sift_descr, second.sift_descr, num_features)
                                                              : match(surf_matching, first.surf_descr, second.surf_descr, num_features));
}

}
