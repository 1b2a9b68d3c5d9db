/*
 * Turns the photographs of a scene into features, and those into lists of corresponding features
 * for the pairs of views that match. features_and_matching works in batches: it detects the
 * features of the views, gives their descriptors to the matcher, compares the pairs and releases
 * views that are finished. Matching keeps the pointer to the viewports that init receives, so init
 * has to come before compute_matching. A pair passes an optional quick test, the full matching and
 * a RANSAC estimate of the fundamental matrix; failing one of them leaves its list empty, and
 * empty lists are dropped.
 */
#include "core/sfm/Matching.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/PairsInView.h"
#include "core/scene/ImageTools.h"
#include "core/sfm/CascadeHashing.h"
#include "core/sfm/ExhaustiveMatching.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <iterator>
#include <sstream>
#include <stdexcept>

namespace sfm {
namespace {
class Stopwatch {
public:
    long long milliseconds() const {
        return static_cast<long long>(std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start_).count());
    }

private:
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

void compute_features_for_view(const FeatureComputation::Options& options, zol::View& view, Viewport& viewport) {
    const Stopwatch stopwatch;
    std::shared_ptr<const Pixels8> image = view.get_image(options.image_name);
    // A view without this image keeps the empty viewport that compute_features has just given it.
    if (!image) return;
    FeatureSet& features = viewport.features;
    features.options = options.feature_options;
    try {
        // Halving both sides quarters the pixels: with a limit of 5,000,000, a 4000 × 3000 image
        // passes after one round at 2000 × 1500. The 64-bit product keeps large sizes from
        // overflowing an int.
        while (options.max_image_pixels >= 1 && int64_t(image->width) * image->height > options.max_image_pixels)
            image = std::make_shared<Pixels8>(image::rescale_half_size(*image));
        features.detect_features(*image);
        features.normalize_positions(viewport.principal_point.x(), viewport.principal_point.y());
        logFormat("View ID %04d (%dx%d), %5zu features, took %lld ms.", view.get_id(), image->width, image->height, features.positions.size(), stopwatch.milliseconds());
    } catch (const std::invalid_argument& error) {
        logFormat("View ID %04d can't be used: %s", view.get_id(), error.what());
        // Detection may have filled part of the viewport before it threw, so the whole of it goes
        // back to empty and compute_matching skips the view. Other exceptions leave this function.
        viewport = {};
    }
    // While this pointer shares the image, emptying a cache can't free the memory, so it lets go
    // first.
    image.reset();
    view.cache_cleanup();
}

/// How many photographs may be searched at once: each takes some 50 bytes a pixel, four times that when doubled.
size_t detectorsAtOnce(const FeatureComputation::Options& options, const zol::Scene& scene) {
    constexpr double budget = 2e9;
    double pixels = 1;
    for (auto& view : scene.get_views())
        if (auto size = view->get_size(options.image_name)) pixels = std::max(pixels, double(size->width) * size->height);
    while (options.max_image_pixels >= 1 && pixels > options.max_image_pixels) pixels /= 4;
    // With a limit of 5,000,000, a largest photograph of 12 million pixels counts as 3 million,
    // thus 150 MB, and 13 fit the budget; doubled, it takes 600 MB and 3 fit. One runs whatever
    // its size.
    const double bytes = 50 * pixels * (options.feature_options.sift_options.min_octave < 0 ? 4 : 1);
    return size_t(std::clamp(budget / bytes, 1., double(parallelThreads())));
}
}

void compute_features(const FeatureComputation::Options& options, const zol::Scene& scene, size_t begin, size_t end,
                      ViewportList& viewports, const Job& job) {
    Sift{options.feature_options.sift_options};   // refuses senseless options, which would cost every view
    // next hands out an index once, so no two threads write the same viewport. Views still waiting
    // when the job is cancelled keep their old viewport.
    std::atomic<size_t> next = begin, done = 0;
    parallelFor(detectorsAtOnce(options, scene), [&](size_t) {
        for (size_t i; (i = next++) < end && !job.cancelled();) {
            viewports.at(i) = {};
            compute_features_for_view(options, *scene.get_views()[i], viewports[i]);
            job.report(float(++done) / float(end - begin));
        }
    });
}

Matching::Matching(const Options& options, int matcher_type) : options_(options) {
    if (matcher_type == MATCHER_EXHAUSTIVE) matcher_ = std::make_unique<ExhaustiveMatching>();
    else if (matcher_type == MATCHER_CASCADE_HASHING) matcher_ = std::make_unique<CascadeHashing>();
    else throw std::runtime_error("Unhandled matcher type");
}

void Matching::init(ViewportList* viewports) {
    if (!viewports) throw std::invalid_argument("Viewports must not be null");
    viewports_ = viewports;
    matcher_->init(*viewports);
    // Clearing has to follow the matcher's init, which reads the descriptors. On a later call the
    // views of earlier batches come without any, and the matcher keeps what it took before.
    for (Viewport& viewport : *viewports) viewport.features.clear_descriptors();
}

void Matching::compute_matching(const std::vector<ImagePair>& compared, PairwiseMatching* pairwise_matching, const Job& job) const {
    if (!viewports_) throw std::runtime_error("Viewports must not be null");
    std::vector<TwoViewMatching> pairs;
    for (const auto& [j, i] : compared) {
        // With a window of 10, the pair (3, 13) is compared and (3, 14) isn't. The test takes j
        // for the earlier view; i goes on as view_1.
        const bool apart = options_.matching_window > 0 && j + options_.matching_window < i;
        auto empty = [&](int view) { return viewports_->at(size_t(view)).features.positions.empty(); };
        if (!apart && !empty(i) && !empty(j)) pairs.push_back({i, j, {}});
    }
    std::atomic<size_t> done = 0;
    // A thread writes to its own element of pairs, which needs no lock and keeps the order of
    // compared. A pair given up after a cancel has an empty list and is dropped below like a
    // rejected one.
    parallelFor(pairs.size(), [&](size_t p) {
        if (!job.report(float(done++) / float(pairs.size()))) return;
        auto& [i, j, matches] = pairs[p];
        const Stopwatch stopwatch;
        std::ostringstream message;
        two_view_matching(i, j, &matches, message);
        if (matches.empty()) logFormat("Pair (%d,%d) rejected, %s", i, j, message.str().c_str());
        else logFormat("Pair (%d,%d) matched, %zu inliers, took %lld ms.", i, j, matches.size(), stopwatch.milliseconds());
    });
    std::erase_if(pairs, [](auto& pair) { return pair.matches.empty(); });
    pairwise_matching->insert(pairwise_matching->end(), std::move_iterator(pairs.begin()), std::move_iterator(pairs.end()));
}

void Matching::two_view_matching(int view_1, int view_2, std::vector<CorrespondenceIndex>* matches, std::ostream& message) const {
    matches->clear();
    const auto &positions_1 = viewports_->at(size_t(view_1)).features.positions, &positions_2 = viewports_->at(size_t(view_2)).features.positions;
    // 1000 × 1000 features still go straight to the full matching; 1001 × 1000 are first judged by
    // a small part of them.
    if (options_.use_lowres_matching && positions_1.size() * positions_2.size() > 1000000) {
        const int count = matcher_->pairwise_match_lowres(view_1, view_2, options_.num_lowres_features);
        if (count < options_.min_lowres_matches) {
            message << "only " << count << " of " << options_.min_lowres_matches << " low-res matches.";
            return;
        }
    }

    MatchingResult result;
    matcher_->pairwise_match(view_1, view_2, &result);
    const int fewest = std::max(options_.min_feature_matches, 8), fewest_inliers = std::max(options_.min_matching_inliers, 8);
    if (count_consistent_matches(result) < fewest) {
        message << "matches below threshold of " << fewest << ".";
        return;
    }

    std::vector<Correspondence2D2D> correspondences;
    // Runs parallel to correspondences, so the position by which RANSAC names an inlier leads back
    // to the two feature numbers.
    std::vector<CorrespondenceIndex> indices;
    // Reading one direction is enough, because pairwise_match leaves matches that both sides agree
    // on.
    for (int i = 0; i < int(result.matches_1_to_2.size()); ++i) {
        const int j = result.matches_1_to_2[size_t(i)];
        if (j < 0) continue;
        correspondences.push_back({positions_1[size_t(i)].cast<double>(), positions_2[size_t(j)].cast<double>()});
        indices.push_back({i, j});
    }
    RansacFundamental::Result agreed;
    // Views 3 and 5 give 196608 ^ 5 = 196613. With view numbers below 65536, no two pairs share a
    // seed.
    const uint32_t seed = uint32_t(view_1) << 16 ^ uint32_t(view_2);   // a pair's own, whichever thread it meets
    RansacFundamental(options_.ransac_fundamental).estimate(correspondences, seed, &agreed);
    if (int(agreed.inliers.size()) < fewest_inliers) {
        message << "inliers below threshold of " << fewest_inliers << ".";
        return;
    }
    for (int inlier : agreed.inliers) matches->push_back(indices[size_t(inlier)]);
}

void features_and_matching(const zol::Scene& scene, const std::vector<ImagePair>& pairs, const ReconstructionSettings& settings,
                           ViewportList& viewports, PairwiseMatching& pairwise_matching, const Job& job) {
    FeatureComputation::Options features;
    features.image_name = settings.image_name;
    features.max_image_pixels = settings.max_image_pixels;
    features.feature_options.feature_types = FeatureSet::FEATURE_ALL;
    Matching::Options options;
    options.use_lowres_matching = settings.lowres_matching;
    options.matching_window = settings.matching_window;
    Matching stage(options, settings.cascade_hashing ? Matching::MATCHER_CASCADE_HASHING : Matching::MATCHER_EXHAUSTIVE);

    logLine("Computing image features and performing feature matching...");
    const Stopwatch stopwatch;
    const size_t views = scene.get_views().size();
    viewports.assign(views, {});
    pairwise_matching.clear();
    const double work = secondsToMatch(views, pairs.size());
    double done = 0;
    // The hashes depend on all descriptors together.
    for (const PairBatch& batch : pairBatches(pairs, views, settings.cascade_hashing ? views : 64)) {
        // Takes the next stretch of the progress: done moves on by the estimated cost, and the
        // stretch reaches from its old to its new share of work. For 100 views and 1000 pairs work
        // is 50, so computing 20 views, which costs 7, spans 0.14.
        auto step = [&](size_t someViews, size_t somePairs) {
            const double before = std::exchange(done, done + secondsToMatch(someViews, somePairs));
            return job.part(float(before / work), float(done / work));
        };
        // The order matters: the matcher can take descriptors once they exist, pairs can be
        // compared once it has them, and a view may go after its last comparison.
        compute_features(features, scene, batch.begin, batch.end, viewports, step(batch.end - batch.begin, 0));
        stage.init(&viewports);
        stage.compute_matching(batch.pairs, &pairwise_matching, step(0, batch.pairs.size()));
        for (const size_t view : batch.finished) stage.release(view);
        if (job.cancelled()) return;
    }
    size_t found = 0;
    for (const Viewport& viewport : viewports) found += viewport.features.positions.size();
    logFormat("Computed %zu features for %zu views (average %zu).", found, views, views ? found / views : 0);
    logFormat("Found a total of %zu matching image pairs.", pairwise_matching.size());
    logFormat("Features and matching took %lld ms.", stopwatch.milliseconds());
}

double secondsToMatch(size_t views, size_t pairs) { return 0.35 * double(views) + 0.015 * double(pairs); }

}
