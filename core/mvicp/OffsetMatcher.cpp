#include "core/mvicp/OffsetMatcher.h"

#include "core/mvicp/PointTree.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <random>

namespace mvicp {
namespace {
using Tree = KDTreeVectorOfVectorsAdaptor<Eigen::Vector3d>;

constexpr size_t fewestCandidates = 10;
constexpr int minimumSupport = 3;
constexpr float minimumRadius = 0.003f, refineFactor = 1.4f, refineFalloff = 0.4f, distanceWeight = 0.2f;
constexpr float normalWeight = 0.85f, maximumAngle = 0.07f, colourWeight = 0.85f, maximumColourDistance = 0.04f;
constexpr double inlierDistance = double(0.02f), farDistance = double(0.15f), farWeight = double(0.1f);

struct Candidates {
    std::vector<Eigen::Vector3d> offsets;
    std::vector<IndexPair> pairs;
    std::vector<double> weights;

    void add(const Eigen::Vector3d& offset, IndexPair pair, double weight) {
        offsets.push_back(offset), pairs.push_back(pair), weights.push_back(weight);
    }
    size_t size() const { return offsets.size(); }
};

/// What is taken off a pair's weight because the points look different; nothing when they can't be the same.
std::optional<double> penalty(const OffsetSearch& search, IndexPair pair) {
    const size_t source = size_t(pair.source), target = size_t(pair.target);
    double sum = 0;
    if (search.sourceNormals && search.targetNormals) {
        const Eigen::Vector3d &a = (*search.sourceNormals)[source], &b = (*search.targetNormals)[target];
        const double length = a.norm() * b.norm(), angle = length > 0 ? std::acos(std::clamp(a.dot(b) / length, -1., 1.)) : 0;
        if (angle > double(maximumAngle)) return {};
        sum += angle * double(normalWeight);
    }
    if (search.sourceColours && search.targetColours) {
        const double apart = ((*search.targetColours)[target] - (*search.sourceColours)[source]).norm();
        if (apart > double(maximumColourDistance)) return {};
        sum += apart * double(colourWeight);
    }
    return sum;
}

Candidates candidatesOf(const OffsetSearch& search) {
    Candidates candidates;
    const double most = double(search.maximumDistance);
    auto consider = [&](IndexPair pair, double fullLength) {
        const Eigen::Vector3d offset = search.target[size_t(pair.target)] - search.source[size_t(pair.source)];
        const double length = offset.norm();
        if (length > most) return;
        if (const auto less = penalty(search, pair)) candidates.add(offset, pair, 1 - length / fullLength * double(distanceWeight) - *less);
    };
    if (!search.pairs.empty()) {
        for (const IndexPair& pair : search.pairs) consider(pair, std::max(most, 0.05));
        return candidates;
    }
    const Tree tree(search.target);
    Tree::Found found;
    for (size_t i = 0; i < search.source.size(); ++i) {
        tree.within(search.source[i], most * most, found);
        for (const auto& [target, distance] : found) consider({int32_t(i), int32_t(target)}, most);
    }
    return candidates;
}

Candidates random_subset(const Candidates& all, size_t count, uint32_t seed) {
    std::vector<uint32_t> places(all.size());
    for (size_t i = 0; i < places.size(); ++i) places[i] = uint32_t(i);
    std::mt19937 random(seed);
    Candidates drawn;
    for (size_t left = places.size(); drawn.size() < count; --left) {
        uint32_t& place = places[random() % left];
        drawn.add(all.offsets[place], all.pairs[place], all.weights[place]);
        place = places[left - 1];
    }
    return drawn;
}
}

std::vector<TranslationEstimate> estimate_translation(const OffsetSearch& search) {
    Candidates candidates = candidatesOf(search);
    if (candidates.size() < fewestCandidates) return {};
    if (candidates.size() > size_t(search.mostOffsets)) candidates = random_subset(candidates, size_t(search.mostOffsets), search.seed);

    const Tree tree(candidates.offsets);
    auto radiusOf = [&](size_t i) { return std::max(float(candidates.offsets[i].norm()) * search.radiusFactor, minimumRadius); };
    Tree::Found found;
    // Pairs support each other when they ask for the same offset in different places of the points.
    std::vector<int> support(candidates.size());
    int best = minimumSupport - 1;
    for (size_t k = 0; k < candidates.size(); ++k) {
        const double radius = double(radiusOf(k)), apart = radius * radius;
        const IndexPair own = candidates.pairs[k];
        double sum = 0;
        tree.within(candidates.offsets[k], radius * radius, found);
        for (const auto& [m, distance] : found) {
            const IndexPair other = candidates.pairs[m];
            if (other.source == own.source || other.target == own.target) continue;
            if ((search.source[size_t(other.source)] - search.source[size_t(own.source)]).squaredNorm() < apart) continue;
            if ((search.target[size_t(other.target)] - search.target[size_t(own.target)]).squaredNorm() < apart) continue;
            sum += candidates.weights[m];
        }
        support[k] = int(sum);
        best = std::max(best, support[k]);
    }

    std::vector<uint32_t> seeds;
    for (size_t k = 0; k < candidates.size(); ++k)
        if (support[k] >= (best + 1) / 2) seeds.push_back(uint32_t(k));
    std::stable_sort(seeds.begin(), seeds.end(), [&](uint32_t a, uint32_t b) { return support[a] > support[b]; });

    std::vector<TranslationEstimate> estimates;
    std::vector<uint8_t> covered(candidates.size());
    for (const uint32_t seed : seeds) {
        if (covered[seed]) continue;
        const double radius = double(radiusOf(seed)), reach = double(refineFactor) * radius;
        double weights = 0;
        Eigen::Vector3d sum = Eigen::Vector3d::Zero();
        tree.within(candidates.offsets[seed], reach * reach, found);
        for (const auto& [m, squared] : found) {
            covered[m] = 1;
            const double distance = std::sqrt(squared);
            if (distance >= radius) continue;
            const double weight = candidates.weights[m] * (1 - distance / radius * double(refineFalloff));
            weights += weight, sum += weight * candidates.offsets[m];
        }
        if (weights > 0) estimates.push_back({float(weights), sum / weights});
    }
    return estimates;
}

std::vector<float> score_offsets(const Points& source, const Points& target, std::span<const Eigen::Vector3d> offsets) {
    const Tree tree(target);
    std::vector<float> scores;
    for (const Eigen::Vector3d& offset : offsets) {
        double sum = 0;
        for (const Eigen::Vector3d& point : source) {
            const auto nearest = tree.nearest(point + offset, farDistance * farDistance);
            if (!nearest) sum += farWeight;
            else if (nearest->squaredDistance < inlierDistance * inlierDistance) sum += 1;
        }
        scores.push_back(float(sum / double(source.size())));
    }
    return scores;
}

}
