/*
 * Tests how shifts between point sets are found and how many such shifts become one place per
 * frame. An entry {j, d} in list i means that place j minus place i is d. `chainOffsets` supplies
 * the starting places and `solve_similarity_offsets` refines them. Since only differences are
 * known, results are compared relative to place 0.
 */
#include "core/mvicp/RelativeOffsets.h"

#include <gtest/gtest.h>
#include <random>

using namespace mvicp;
using Eigen::Vector3d;

namespace {
Points scattered(size_t count, uint32_t seed) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> place(0, 0.3);
    Points points(count);
    for (Vector3d& point : points) point = {place(random), place(random), place(random)};
    return points;
}
}

TEST(OffsetMatcher, FindsAShiftAmongOutliers) {
    const Vector3d shift(0.02, -0.013, 0.007);
    const Points source = scattered(200, 1), other = scattered(200, 2);
    Points target = other;
    std::vector<IndexPair> pairs;
    for (int i = 0; i < 200; ++i) {
        // Two of every five points follow the shift, 80 of 200, so the right answer has to win
        // without a majority.
        if (i % 5 < 2) target[size_t(i)] = source[size_t(i)] + shift;   // the rest belongs to something else
        pairs.push_back({i, i});
    }
    for (const bool tracked : {true, false}) {
        OffsetSearch search{.source = source, .target = target};
        // Without pairs the search has to find out by itself which points belong together.
        if (tracked) search.pairs = pairs;
        const auto estimates = estimate_translation(search);
        ASSERT_FALSE(estimates.empty()) << tracked;
        EXPECT_LT((estimates[0].offset - shift).norm(), 0.0005) << tracked;
    }
    // Nine pairs are too few for an estimate, and the answer is an empty list rather than a poor
    // guess.
    EXPECT_TRUE(estimate_translation({.source = source, .target = target, .pairs = std::span(pairs).first(9)}).empty());

    Points shifted = source;
    for (Vector3d& point : shifted) point += shift;
    const Vector3d offsets[] = {Vector3d(5, 0, 0), shift, Vector3d(5, 0, 0)};
    // The same useless offset scores 0.1 before `shift` has reached 1, and -1 after it. Scores
    // therefore depend on the order of the offsets.
    EXPECT_EQ(score_offsets(source, shifted, offsets), (std::vector{0.1f, 1.f, -1.f}));   // the last one can't win any more
}

TEST(RelativeOffsets, PlacesFollowTheOffsetsAndNotTheWrongOne) {
    // A bend of 20 steps; one offset is far off.
    std::vector<Vector3d> truth;
    for (int i = 0; i < 20; ++i) truth.emplace_back(0.4 * std::sin(0.1 * i), 0, 0.4 * std::cos(0.1 * i) - 0.4);
    RelativeOffsets offsets(truth.size());
    for (int i = 1; i < 20; ++i)
        for (const int gap : {1, 2})
            if (i >= gap) offsets[size_t(i)].push_back({i - gap, truth[size_t(i - gap)] - truth[size_t(i)], gap == 1 ? 0.95f : 0.9f});
    // The true difference here is about (-0.21, 0, 0.32). A weight of 0.85 is hardly below the
    // good 0.9 and 0.95, so the solver must notice the contradiction itself.
    offsets[15].push_back({5, Vector3d(0.3, 0.3, 0), 0.85f});
    const auto places = solve_similarity_offsets(offsets, chainOffsets(offsets));
    for (size_t i = 0; i < truth.size(); ++i) EXPECT_LT((places[i] - places[0] - truth[i]).norm(), 0.0005) << i;
}

TEST(RelativeOffsets, WhatAGapPartsMeetsAtTheEndOfTheRound) {
    RelativeOffsets offsets(8);
    // Frame 4 has no link back to 3, which leaves the chains 0 to 3 and 4 to 7.
    for (const int i : {1, 2, 3, 5, 6, 7}) offsets[size_t(i)] = {{i - 1, Vector3d(-0.01, 0, 0), 0.9f}};
    offsets[7].push_back({0, Vector3d(0.02, 0, 0), 0.85f});
    const auto places = solve_similarity_offsets(offsets, chainOffsets(offsets));
    EXPECT_LT((places[7] - places[0] - Vector3d(-0.02, 0, 0)).norm(), 0.0005);
    // Place 7 is at -0.02 by its link to 0, and three steps of 0.01 back from there put place 4 at
    // -0.05.
    EXPECT_LT((places[4] - places[0] - Vector3d(-0.05, 0, 0)).norm(), 0.0005);
}

TEST(RelativeOffsets, TheLargestGroupStays) {
    RelativeOffsets offsets(6);
    offsets[1] = {{0, Vector3d::Zero(), 1}};
    offsets[3] = {{2, Vector3d::Zero(), 1}};
    offsets[5] = {{3, Vector3d::Zero(), 1}};
    // The groups are {0, 1}, {2, 3, 5} and {4}; the marks show the one with three members.
    EXPECT_EQ(largestGroup(offsets), (std::vector<uint8_t>{0, 0, 1, 1, 0, 1}));
    offsets[4] = {{1, Vector3d::Zero(), 1}, {5, Vector3d::Zero(), 1}};   // joins both
    EXPECT_EQ(largestGroup(offsets), std::vector<uint8_t>(6, 1));
}
