#include "core/mvicp/OffsetMatcher.h"

#include "core/geometry/KDTreeVectorOfVectorsAdaptor.h"
#include "core/mvicp/OffsetVotes.h"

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
const double leastSquaredCosine = std::pow(std::cos(double(maximumAngle)), 2) - 1e-9;
constexpr double inlierDistance = double(0.02f), farDistance = double(0.15f), farWeight = double(0.1f);

/// What is taken off a pair's weight because the points look different; nothing when they can't be the same.
std::optional<double> penalty(const OffsetSearch& search, IndexPair pair) {
    const size_t source = size_t(pair.source), target = size_t(pair.target);
    double sum = 0;
    if (search.sourceNormals && search.targetNormals) {
        const Eigen::Vector3d &a = (*search.sourceNormals)[source], &b = (*search.targetNormals)[target];
        if (a.dot(b) < 0 || a.dot(b) * a.dot(b) < leastSquaredCosine * a.squaredNorm() * b.squaredNorm()) return {};   // most pairs: no need for the angle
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

std::vector<OffsetVote> candidatesOf(const OffsetSearch& search) {
    std::vector<OffsetVote> candidates;
    const double most = double(search.maximumDistance);
    auto consider = [&](IndexPair pair, double fullLength) {
        const Eigen::Vector3d &source = search.source[size_t(pair.source)], &target = search.target[size_t(pair.target)];
        const double length = (target - source).norm();
        if (length > most) return;
        if (const auto less = penalty(search, pair)) candidates.push_back({source, target, 1 - length / fullLength * double(distanceWeight) - *less});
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

/// Draws `count` of them, in the order drawn.
void random_subset(std::vector<OffsetVote>& all, size_t count, uint32_t seed) {
    std::vector<uint32_t> places(all.size());
    for (size_t i = 0; i < places.size(); ++i) places[i] = uint32_t(i);
    std::mt19937 random(seed);
    std::vector<OffsetVote> drawn;
    drawn.reserve(count);
    for (size_t left = places.size(); drawn.size() < count; --left) {
        uint32_t& place = places[random() % left];
        drawn.push_back(all[place]);
        place = places[left - 1];
    }
    all = std::move(drawn);
}
}

std::vector<TranslationEstimate> estimate_translation(const OffsetSearch& search) {
    std::vector<OffsetVote> candidates = candidatesOf(search);
    if (candidates.size() < fewestCandidates) return {};
    if (candidates.size() > size_t(search.mostOffsets)) random_subset(candidates, size_t(search.mostOffsets), search.seed);

    auto radiusOf = [&](size_t i) { return std::max(float(candidates[i].offset().norm()) * search.radiusFactor, minimumRadius); };
    const OffsetVotes votes(candidates, std::max(search.maximumDistance * search.radiusFactor, minimumRadius));
    std::vector<int> support(candidates.size());
    int best = minimumSupport - 1;
    for (size_t k = 0; k < candidates.size(); ++k) {
        support[k] = int(votes.support(k, radiusOf(k)));
        best = std::max(best, support[k]);
    }

    std::vector<uint32_t> seeds, found;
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
        votes.near(candidates[seed].offset(), float(reach), found);
        for (const uint32_t m : found) {
            const Eigen::Vector3d offset = candidates[m].offset();
            const double distance = (offset - candidates[seed].offset()).norm();
            if (distance >= reach) continue;
            covered[m] = 1;
            if (distance >= radius) continue;
            const double weight = candidates[m].weight * (1 - distance / radius * double(refineFalloff));
            weights += weight, sum += weight * offset;
        }
        if (weights > 0) estimates.push_back({float(weights), sum / weights});
    }
    return estimates;
}

std::vector<float> score_offsets(const Points& source, const Points& target, std::span<const Eigen::Vector3d> offsets, float least) {
    const Tree tree(target);
    const double count = double(source.size());
    std::vector<float> scores;
    for (const Eigen::Vector3d& offset : offsets) {
        double sum = 0, reachable = count;
        for (const Eigen::Vector3d& point : source) {
            const auto nearest = tree.nearest(point + offset, farDistance * farDistance);
            const double worth = !nearest ? farWeight : nearest->squaredDistance < inlierDistance * inlierDistance ? 1 : 0;
            sum += worth, reachable -= 1 - worth;
            if (reachable / count < double(least) - 1e-6) break;
        }
        scores.push_back(reachable / count < double(least) - 1e-6 ? -1 : float(sum / count));
        least = std::max(least, scores.back());
    }
    return scores;
}

}
