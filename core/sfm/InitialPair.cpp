/*
 * Chooses the two views that a reconstruction starts from and computes their poses. The tracks are
 * first turned into one candidate per pair of views, holding the matches between the two.
 * compute_pairs then scores the candidates in parallel rounds, where each round can dismiss pairs
 * that earlier results have put out of reach. A score multiplies three factors between 0 and 1,
 * for the number of matches, the angle between the rays and the depth of the scene, so one bad
 * factor rules a pair out. Poses aren't kept while scoring but computed again for the winners,
 * which relies on fixed seeds.
 */
#include "core/sfm/InitialPair.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/sfm/Fundamental.h"
#include "core/sfm/Triangulate.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <numeric>
#include <random>
#include <ranges>
#include <stdexcept>

namespace sfm {

namespace {
/// 0 at `zero`, then rising towards 1 over some `width`; never below 0.
float rising(double value, double zero, double width) { return std::clamp(float(2 / (1 + std::exp((zero - value) * 6 / width)) - 1), 0.f, 1.f); }

// The seed depends on the pair alone, so it doesn't matter which thread or round examines it.
// Unsigned arithmetic lets large ids wrap around.
uint32_t seedOf(int view_1, int view_2) { return uint32_t(view_1) * 65537u + uint32_t(view_2); }

/// How far the matches are from lying on one plane, of which `share` tells the part that does.
float depthScore(float share) { return rising(-double(share), -0.7, 0.4); }

constexpr size_t enoughForPose = 1000, stride = 40;
}

std::vector<InitialPair::Result> InitialPair::compute_pairs(size_t most, const Job& job) const {
    logLine("Searching for initial pair...");
    std::vector<PairCandidate> candidates = collect_candidates();
    std::stable_sort(candidates.begin(), candidates.end(), [](auto& a, auto& b) { return a.matches.size() > b.matches.size(); });
    std::vector<float> scores(candidates.size());
    std::vector<std::string> lines(candidates.size());
    // What can't reach the pairs wanted of the rounds before is dismissed at once. The first round takes some of every kind.
    std::vector<size_t> order;
    // Takes every 40th candidate, then starts again one further on: 100 candidates give 0, 40, 80,
    // 1, 41, 81 and so on. As they are sorted by matches, the first round spans large and small
    // pairs alike.
    for (size_t first = 0; first < stride; ++first)
        for (size_t i = first; i < candidates.size(); i += stride) order.push_back(i);
    std::vector<size_t> ranked(candidates.size());
    std::iota(ranked.begin(), ranked.end(), size_t(0));
    most = std::min(most, candidates.size());
    auto rank = [&] {
        // Equal scores go by index, which fixes the order and prefers the pair with no fewer
        // matches.
        std::partial_sort(ranked.begin(), ranked.begin() + long(most), ranked.end(), [&](size_t a, size_t b) { return scores[a] != scores[b] ? scores[a] > scores[b] : a < b; });
    };
    // Changes only between rounds, while no task reads it, so the threshold that a pair meets
    // doesn't depend on thread timing.
    float leastSoFar = 0;
    for (size_t begin = 0, end; begin < order.size(); begin = end) {
        end = std::min(begin + std::max<size_t>(candidates.size() / stride, 64), order.size());
        parallelFor(end - begin, [&](size_t k) {
            const size_t i = order[begin + k];
            // Each task writes only its own score and line, so no lock is needed. The lines are
            // logged after the last round to keep them in candidate order.
            if (!job.cancelled()) scores[i] = examine(candidates[i], leastSoFar, &lines[i]);
        });
        if (!job.report(float(end) / float(order.size()))) return {};
        rank();
        // Pairs not yet examined count as 0, so the threshold stays 0 and dismisses nothing until
        // `most` pairs have a positive score.
        if (most) leastSoFar = scores[ranked[most - 1]];
    }
    for (const std::string& line : lines)
        if (!line.empty()) logLine(line);
    logLine("Searching for pair with best score...");
    std::vector<Result> results;
    for (size_t i = 0; i < most && scores[ranked[i]] > 0; ++i) {
        const PairCandidate& chosen = candidates[ranked[i]];
        Result& result = results.emplace_back(Result{chosen.view_1_id, chosen.view_2_id, {}, {}});
        // The result needs no check: a score above 0 means that the same call, with the same
        // sample and seed, succeeded in examine.
        estimate_pair_pose(chosen, &result.view_1_pose, &result.view_2_pose);
    }
    return results;
}

// Skips the scoring, so the limits on matches, plane share and angle don't apply here; the pair
// only has to have a pose. The ids are sorted first because candidates hold the smaller one first.
InitialPair::Result InitialPair::compute_pair_for_views(int view_a, int view_b) const {
    const auto [first, second] = std::minmax(view_a, view_b);
    const std::vector<PairCandidate> candidates = collect_candidates();
    const auto found = std::find_if(candidates.begin(), candidates.end(), [&](auto& pair) { return pair.view_1_id == first && pair.view_2_id == second; });
    if (found == candidates.end()) throw std::runtime_error("No matches for initial pair");
    Result result{first, second, {}, {}};
    if (!estimate_pair_pose(*found, &result.view_1_pose, &result.view_2_pose)) throw std::runtime_error("Cannot compute pose for initial pair");
    return result;
}

std::vector<InitialPair::PairCandidate> InitialPair::collect_candidates() const {
    const size_t views = viewports_.size();
    // A views × views table from a pair to its index in `candidates`, -1 for none yet. It holds
    // indices because pointers would dangle when the list grows.
    std::vector<int> places(views * views, -1);
    std::vector<PairCandidate> candidates;
    for (const Track& track : tracks_)
        for (size_t j = 1; j < track.features.size(); ++j)
            for (size_t k = 0; k < j; ++k) {
                // A track of n features gives n(n-1)/2 matches, so 4 features give 6. The swap
                // makes p1 belong to the smaller view id whatever the order within the track.
                FeatureReference a = track.features[k], b = track.features[j];
                if (a.view_id > b.view_id) std::swap(a, b);
                int& place = places[size_t(a.view_id) * views + size_t(b.view_id)];
                if (place < 0) {
                    place = int(candidates.size());
                    candidates.push_back({a.view_id, b.view_id, {}});
                }
                auto position = [&](const FeatureReference& feature) {
                    return Eigen::Vector2d(viewports_.at(size_t(feature.view_id)).features.positions[size_t(feature.feature_id)].cast<double>());
                };
                candidates[size_t(place)].matches.push_back({position(a), position(b)});
            }
    return candidates;
}

float InitialPair::examine(const PairCandidate& candidate, float least, std::string* line) const {
    const size_t matches = candidate.matches.size();
    char text[200];
    auto tell = [&](const char* format, auto... values) {
        std::snprintf(text, sizeof text, format, values...);
        if (options_.verbose_output) *line += text;
    };
    tell("  Pair %3d,%3d: %4zu matches", candidate.view_1_id, candidate.view_2_id, matches);
    if (int(matches) < options_.min_num_matches) {
        tell("%s", " - not enough matches ");
        return 0;
    }
    // Gives 0 up to 20 matches, about 0.42 for 50 and 0.83 for 100.
    const float countScore = rising(double(matches), 20, 200);
    // The fewest matches on one plane with which `least` is out of reach.
    const auto counts = std::views::iota(size_t(0), matches + 1);
    // The angle can only lower the score, so the other two factors bound it from above, and the
    // bound falls as `flat` grows, which the binary search needs. With 1000 matches and `least`
    // 0.5 the result is 627. With `least` 0 it is `matches`.
    const size_t enough = *std::ranges::partition_point(counts.begin(), counts.end() - 1, [&](size_t flat) { return countScore * depthScore(float(flat) / float(matches)) >= least; });
    RansacHomography::Options homography = options_.homography_opts;
    homography.enough = enough;
    // When `enough` is 0, even a scene without any plane couldn't reach `least`, and the pair is
    // dismissed below without the cost of a homography.
    const size_t flat = enough ? RansacHomography(homography).estimate(candidate.matches, seedOf(candidate.view_1_id, candidate.view_2_id)).inliers.size() : 0;
    if (least > 0 && flat >= enough) {
        tell("%s", " - others are better");
        return 0;
    }
    const float share = float(flat) / float(matches);
    tell(", %4zu H-inliers (%d%%)", flat, int(share * 100));
    if (share > options_.max_homography_inliers) {
        tell("%s", " - H too good? ");
        return 0;
    }
    CameraPose pose1, pose2;
    if (!estimate_pair_pose(candidate, &pose1, &pose2)) {
        tell("%s", " - no pose");
        return 0;
    }
    const double angle = median_pair_angle(candidate, pose1, pose2), degrees = angle * 180 / M_PI;
    // The product is 0 for 20 matches or fewer, for 1 degree or less, and for a plane share of 0.7
    // or more. An angle of 4 degrees gives a factor of about 0.81, one of 9 degrees nearly 1.
    const float score = countScore * rising(degrees, 1, 8) * depthScore(share);
    tell(", %5.2f pair angle - score: %.2f", degrees, double(score));
    if (angle >= options_.min_triangulation_angle) return score;
    tell(" - skipping bad triangulation angle: %.2f  <  %.2f", angle, options_.min_triangulation_angle);
    return 0;
}

bool InitialPair::estimate_pair_pose(const PairCandidate& candidate, CameraPose* pose_1, CameraPose* pose_2) const {
    std::vector<Correspondence2D2D> matches = candidate.matches;
    if (matches.size() > enoughForPose) {
        // Shuffles only the first 1000 places, each drawn from what is left, so no match is taken
        // twice. The generator starts from its default seed on each call, which makes the sample
        // repeatable.
        std::mt19937 random;
        for (size_t i = 0; i < enoughForPose; ++i) std::swap(matches[i], matches[i + random() % (matches.size() - i)]);
        matches.resize(enoughForPose);
    }
    if (matches.size() < 8) return false;
    RansacFundamental::Result agreed;   // a few wrong matches would bend the pose
    RansacFundamental({}).estimate(matches, seedOf(candidate.view_1_id, candidate.view_2_id), &agreed);
    if (agreed.inliers.size() < 8) return false;
    std::vector<Correspondence2D2D> inliers;
    for (const int i : agreed.inliers) inliers.push_back(matches[size_t(i)]);
    Eigen::Matrix3d F;
    // Fits again to all agreeing matches, which evens out their noise. Such a linear fit needs at
    // least 8 of them and doesn't by itself yield a matrix of rank 2, hence the step after it.
    fundamental_least_squares(inliers, &F);
    enforce_fundamental_constraints(&F);

    *pose_1 = *pose_2 = {};
    pose_1->set_focal_length(double(viewports_[size_t(candidate.view_1_id)].focal_length));
    pose_1->R.setIdentity();
    const double focal2 = double(viewports_[size_t(candidate.view_2_id)].focal_length);
    const Eigen::Matrix3d K2 = Eigen::Vector3d(focal2, focal2, 1).asDiagonal();
    std::vector<CameraPose> poses;
    // K2ᵀ · F · K1 is the essential matrix, which fixes the rotation and the direction between the
    // views but not their distance.
    pose_from_essential(K2.transpose() * F * pose_1->K, &poses);
    long most = 0;   // of the four placings one has the points before both cameras
    for (CameraPose& pose : poses) {
        pose.K = K2;
        const long inFront = std::count_if(inliers.begin(), inliers.end(), [&](auto& match) { return is_in_front_of_both(match, *pose_1, pose); });
        if (inFront > most) most = inFront, *pose_2 = pose;
    }
    // More than half of the inliers must lie in front of both cameras: of 100 it takes 51. If no
    // placing has any, `most` stays 0 and the pair fails.
    return 2 * size_t(most) > inliers.size();
}

double InitialPair::median_pair_angle(const PairCandidate& candidate, const CameraPose& pose_1, const CameraPose& pose_2) {
    // Turns image positions into directions in common axes. The camera centres don't matter for
    // the angle between two directions.
    const Eigen::Matrix3d ray1 = pose_1.R.transpose() * pose_1.K.inverse(), ray2 = pose_2.R.transpose() * pose_2.K.inverse();
    std::vector<double> cosines;
    cosines.reserve(candidate.matches.size());
    for (const Correspondence2D2D& match : candidate.matches)
        cosines.push_back((ray1 * match.p1.homogeneous()).normalized().dot((ray2 * match.p2.homogeneous()).normalized()));
    // The median cosine belongs to the median angle, and a minority of wrong matches can't move it
    // far. There must be at least one match, which a successful estimate_pair_pose ensures.
    const auto middle = cosines.begin() + long(cosines.size() / 2);
    std::nth_element(cosines.begin(), middle, cosines.end());
    // Rounding can push the cosine of parallel rays just above 1, where acos would give NaN.
    return std::acos(std::clamp(*middle, -1.0, 1.0));
}

}
