#include "core/sfm/CascadeHashing.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/base/TargetClones.h"
#include "core/sfm/NearestNeighbor.h"

#include <bit>
#include <chrono>
#include <cmath>
#include <optional>
#include <random>

namespace sfm {
namespace {
/// Normally distributed numbers that are the same with every standard library.
class Normal {
public:
    double operator()() {
        if (kept_) return *std::exchange(kept_, std::nullopt);
        double u, v, s;
        do {
            u = uniform(), v = uniform();
            s = u * u + v * v;
        } while (s > 1 || s == 0);
        const double m = std::sqrt(-2 * std::log(s) / s);
        kept_ = v * m;
        return u * m;
    }

private:
    double uniform() {
        const double low = double(random_()), high = double(random_());
        return 2 * ((low + high * 4294967296.) / 18446744073709551616.) - 1;
    }
    std::mt19937 random_{0};
    std::optional<double> kept_;
};

/// Whether the descriptor lies on the positive side of a direction.
bool side(const float* direction, const float* descriptor, size_t length) {
    float sums[8] = {};
    for (size_t k = 0; k < length; k += 8)
        for (size_t i = 0; i < 8; ++i) sums[i] += direction[k + i] * descriptor[k + i];
    return (sums[0] + sums[1]) + (sums[2] + sums[3]) + ((sums[4] + sums[5]) + (sums[6] + sums[7])) > 0;
}
}

void CascadeHashing::init(const ViewportList& viewports) {
    ExhaustiveMatching::init(viewports);
    const auto start = std::chrono::steady_clock::now();
    const Projections sift = make_projections(sift_matching.descriptor_length), surf = make_projections(surf_matching.descriptor_length);
    const std::vector<float> sift_mean = mean_descriptor(&ProcessedFeatureSet::sift_descr, sift_matching.descriptor_length, 255),
                             surf_mean = mean_descriptor(&ProcessedFeatureSet::surf_descr, surf_matching.descriptor_length, 127);
    sift_hashes_.assign(viewports.size(), {}), surf_hashes_.assign(viewports.size(), {});
    parallelFor(viewports.size(), [&](size_t i) {
        sift_hashes_[i] = hash_view(processed_features[i].sift_descr, sift_mean, sift, 255);
        surf_hashes_[i] = hash_view(processed_features[i].surf_descr, surf_mean, surf, 127);
    });
    logFormat("Computing cascade hashes took %lld ms",
              static_cast<long long>(std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start).count()));
}

CascadeHashing::Projections CascadeHashing::make_projections(int length) const {
    Normal normal;
    auto matrix = [&](int rows) {
        std::vector<float> values(size_t(rows) * size_t(length));
        for (float& value : values) value = float(normal());
        return values;
    };
    Projections projections{matrix(length), {}};
    for (int group = 0; group < options_.num_bucket_groups; ++group) projections.groups.push_back(matrix(options_.num_bucket_bits));
    return projections;
}

template <class T>
std::vector<float> CascadeHashing::mean_descriptor(std::vector<T> ProcessedFeatureSet::*descriptors, int length, float scale) const {
    std::vector<double> sums(size_t(length), 0);
    size_t count = 0;
    for (const ProcessedFeatureSet& view : processed_features) {
        const std::vector<T>& values = view.*descriptors;
        for (size_t i = 0; i < values.size(); ++i) sums[i % size_t(length)] += values[i];
        count += values.size() / size_t(length);
    }
    std::vector<float> mean;
    for (double sum : sums) mean.push_back(count ? float(sum / scale / double(count)) : 0);
    return mean;
}

template <class T>
CascadeHashing::ViewHashes CascadeHashing::hash_view(const std::vector<T>& descriptors, const std::vector<float>& mean, const Projections& projections, float scale) const {
    const size_t length = mean.size(), count = descriptors.size() / length, bits = options_.num_bucket_bits;
    ViewHashes hashes;
    hashes.codes.resize(count);
    hashes.bucket_ids.assign(projections.groups.size(), std::vector<uint16_t>(count));
    hashes.buckets.assign(projections.groups.size(), std::vector<std::vector<int>>(size_t(1) << bits));
    std::vector<float> centred(length);
    for (size_t i = 0; i < count; ++i) {
        for (size_t k = 0; k < length; ++k) centred[k] = float(descriptors[i * length + k]) / scale - mean[k];
        for (size_t row = 0; row < length; ++row) {
            uint64_t& word = hashes.codes[i][row / 64];
            word = word << 1 | uint64_t(side(&projections.primary[row * length], centred.data(), length));
        }
        for (size_t group = 0; group < projections.groups.size(); ++group) {
            uint16_t id = 0;
            for (size_t row = 0; row < bits; ++row) id = uint16_t(id << 1 | side(&projections.groups[group][row * length], centred.data(), length));
            hashes.bucket_ids[group][i] = id;
            hashes.buckets[group][id].push_back(int(i));
        }
    }
    return hashes;
}

void CascadeHashing::pairwise_match(int view_1, int view_2, MatchingResult* result) const {
    const size_t i = size_t(view_1), j = size_t(view_2);
    auto match = [&](const MatchingOptions& matching, auto& first, auto& second, const std::vector<ViewHashes>& hashes) {
        MatchingResult matches{match_direction(matching, first, hashes[i], second, hashes[j]), match_direction(matching, second, hashes[j], first, hashes[i])};
        remove_inconsistent_matches(&matches);
        return matches;
    };
    const ProcessedFeatureSet &first = processed_features.at(i), &second = processed_features.at(j);
    combine_matching_results(match(sift_matching, first.sift_descr, second.sift_descr, sift_hashes_),
                             match(surf_matching, first.surf_descr, second.surf_descr, surf_hashes_), result);
}

template <class T>
[[gnu::flatten, TARGET_CLONES("arch=x86-64-v3")]]
std::vector<int> CascadeHashing::match_direction(const MatchingOptions& matching, const std::vector<T>& descriptors, const ViewHashes& hashes,
                                                 const std::vector<T>& other_descriptors, const ViewHashes& other_hashes) const {
    const size_t length = size_t(matching.descriptor_length), most = options_.max_num_candidates;
    std::vector<int> matches(hashes.codes.size(), -1), candidates;
    std::vector<int> taken(other_hashes.codes.size(), -1);            // by which descriptor last
    std::vector<std::vector<int>> byDistance(length + 1);
    std::vector<T> nearby(most * length);
    for (size_t i = 0; i < matches.size(); ++i) {
        for (auto& list : byDistance) list.clear();
        for (size_t group = 0; group < hashes.bucket_ids.size(); ++group)
            for (int j : other_hashes.buckets[group][hashes.bucket_ids[group][i]]) {
                if (std::exchange(taken[size_t(j)], int(i)) == int(i)) continue;
                const auto &a = hashes.codes[i], &b = other_hashes.codes[size_t(j)];
                byDistance[size_t(std::popcount(a[0] ^ b[0]) + std::popcount(a[1] ^ b[1]))].push_back(j);
            }
        candidates.clear();
        for (const auto& list : byDistance) {
            for (size_t k = 0; k < list.size() && candidates.size() < most; ++k) candidates.push_back(list[k]);
            if (candidates.size() >= std::min<size_t>(options_.min_num_candidates, most)) break;
        }
        if (candidates.empty()) continue;
        for (size_t k = 0; k < candidates.size(); ++k) std::copy_n(&other_descriptors[size_t(candidates[k]) * length], length, &nearby[k * length]);
        typename NearestNeighbor<T>::Result nearest;
        NearestNeighbor<T>{int(length), int(candidates.size()), nearby.data()}.find(&descriptors[i * length], &nearest);
        if (matching.accepts(nearest.best_distance, nearest.second_distance)) matches[i] = candidates[size_t(nearest.best_index)];
    }
    return matches;
}

}
