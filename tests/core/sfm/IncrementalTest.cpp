/*
 * Follows a reconstruction from pairwise matches to placed cameras. Tracks joins matches into
 * tracks and writes their numbers into the views; Incremental then triangulates, places one view
 * after another and refines, all on lists that the fixture owns and passes by pointer. The result
 * is compared with the true cameras after removing the similarity that pictures alone leave open.
 * Small tests of that similarity and of lens distortion close the set.
 */
#include "core/base/Log.h"
#include "core/sfm/Incremental.h"
#include "core/sfm/Tracks.h"
#include "tests/core/sfm/KnownScene.h"

#include <gtest/gtest.h>

using namespace sfm;

namespace {
struct Quiet : testing::Test {
    // Set in the base class, which is built before the members of a derived fixture, so their
    // construction is silent too.
    LogSink sink = setLogSink([](std::string_view) {});
    ~Quiet() override { setLogSink(sink); }
};
using TracksTest = Quiet;

ViewportList views(std::initializer_list<size_t> features) {
    ViewportList list;
    for (const size_t count : features) {
        Viewport& viewport = list.emplace_back();
        viewport.features.positions.resize(count);
        for (size_t i = 0; i < count; ++i) viewport.features.colors.push_back({uint8_t(10 + list.size()), uint8_t(i), 0});
    }
    return list;
}

/// What matching would find in photographs of a known scene: in every view each point is a feature, in an order of its own.
struct IncrementalTest : Quiet {
    KnownScene scene{8, 150, 0.0002};
    ViewportList viewports;
    PairwiseMatching matching;
    TrackList tracks;
    std::vector<SurveyPoint> survey;

    // 7 has no factor in common with 150, so in a given view each point gets a number of its own.
    // Point 2 is feature 14 in view 0 and feature 45 in view 1.
    static int featureOf(size_t view, size_t point) { return int((point * 7 + view * 31) % 150); }
    IncrementalTest() {
        for (size_t v = 0; v < scene.poses.size(); ++v) {
            Viewport& viewport = viewports.emplace_back();
            viewport.focal_length = float(scene.poses[v].focal_length());
            viewport.features.positions.resize(150);
            viewport.features.colors.resize(150);
            for (size_t p = 0; p < 150; ++p) viewport.features.positions[size_t(featureOf(v, p))] = scene.seen(v, p).cast<float>();
        }
        for (int a = 1; a < int(viewports.size()); ++a)
            for (int b = 0; b < a; ++b) {
                TwoViewMatching& pair = matching.emplace_back(TwoViewMatching{a, b, {}});
                // Leaves out every third point, and which third depends on the pair: points 0, 3,
                // 6 for views 1 and 0, points 1, 4, 7 for views 2 and 1. Full tracks therefore
                // arise only by linking several pairs.
                for (size_t p = 0; p < 150; ++p)
                    if ((p + size_t(a * b)) % 3) pair.matches.push_back({featureOf(size_t(a), p), featureOf(size_t(b), p)});
            }
    }
    /// Places all views, beginning with the first two, whose true poses are known.
    Incremental reconstruct() {
        Tracks({}).compute(matching, &viewports, &tracks);
        // The two true poses fix the position, direction and size of everything built on them.
        for (size_t v = 0; v < 2; ++v) viewports[v].pose = scene.poses[v];
        Incremental incremental({});
        incremental.initialize(&viewports, &tracks, &survey);
        // With two views placed a track can have no more than two usable observations; once a
        // third is added, three are asked for.
        incremental.triangulate_new_tracks(2);
        incremental.bundle_adjustment_full();
        // The list is filled anew before each round, since every placed view and new track can
        // change which view comes next. An empty list ends the loop.
        for (std::vector<int> next; incremental.find_next_views(&next), !next.empty();) {
            EXPECT_TRUE(incremental.reconstruct_next_view(next[0]));
            incremental.bundle_adjustment_single_cam(next[0]);
            incremental.triangulate_new_tracks(3);
            incremental.restore_tracks_for_views();
            incremental.bundle_adjustment_full();
            incremental.invalidate_large_error_tracks();
        }
        return incremental;
    }
    /// The largest distance of a camera from its true place, after the best similarity.
    double error() const {
        std::vector<Eigen::Vector3d> found, truth;
        // Pairs the centres by view number, so all views must have been placed; an unplaced one
        // would spoil the fit for the others.
        for (size_t v = 0; v < viewports.size(); ++v) found.push_back(viewports[v].pose.center()), truth.push_back(scene.poses[v].center());
        Eigen::Matrix3d rotation;
        Eigen::Vector3d move;
        double scale, worst = 0;
        EXPECT_TRUE(similarity_from_points(found, truth, &rotation, &scale, &move));
        for (size_t v = 0; v < found.size(); ++v) worst = std::max(worst, (scale * (rotation * found[v]) + move - truth[v]).norm());
        return worst;
    }
};
}

TEST_F(TracksTest, LinkMatchesAndDropConflicts) {
    ViewportList viewports = views({3, 3, 3});
    TrackList tracks;
    // One point in all three views; two features of view 0 that both match one of view 1; a pair of its own, joined late.
    Tracks({}).compute({{1, 0, {{0, 0}, {1, 1}, {1, 2}}}, {2, 1, {{0, 0}, {2, 2}}}, {2, 0, {{0, 0}}}}, &viewports, &tracks);
    // Features 1 and 2 of view 0 both meet feature 1 of view 1, and a track may hold one feature a
    // view, so that track goes and its features get -1. The pair after it moves up to number 1.
    ASSERT_EQ(tracks.size(), 2u);
    EXPECT_EQ(tracks[0].features, (std::vector<FeatureReference>{{1, 0}, {0, 0}, {2, 0}}));
    // The mean over the views, whose reds are 11, 12 and 13.
    EXPECT_EQ(tracks[0].color, (std::array<uint8_t, 3>{12, 0, 0}));
    EXPECT_EQ(tracks[1].features, (std::vector<FeatureReference>{{2, 2}, {1, 2}}));
    EXPECT_EQ(tracks[1].color, (std::array<uint8_t, 3>{13, 2, 0}));   // 12.5 is rounded up
    EXPECT_EQ(viewports[0].track_ids, (std::vector<int>{0, -1, -1}));
    EXPECT_EQ(viewports[1].track_ids, (std::vector<int>{0, -1, 1}));
    EXPECT_EQ(viewports[2].track_ids, (std::vector<int>{0, -1, 1}));

    viewports = views({2, 2, 2, 2});
    Tracks({}).compute({{1, 0, {{0, 0}}}, {3, 2, {{0, 0}}}, {2, 1, {{0, 0}}}}, &viewports, &tracks);   // two tracks of one size
    ASSERT_EQ(tracks.size(), 1u);
    // The last match joins two tracks of two. The one holding the match's first feature, in view
    // 2, stays in front and the other is appended.
    EXPECT_EQ(tracks[0].features, (std::vector<FeatureReference>{{3, 0}, {2, 0}, {1, 0}, {0, 0}}));

    Tracks({}).compute({}, &viewports, &tracks);
    EXPECT_TRUE(tracks.empty());
    EXPECT_THROW(Tracks({}).compute({{4, 0, {}}}, &viewports, &tracks), std::out_of_range);
}

TEST_F(IncrementalTest, PlacesEveryViewInSpiteOfWrongMatches) {
    // Each pair has 100 matches, and the swaps at 0, 20, 40 and 60 make eight of them wrong.
    for (TwoViewMatching& pair : matching)
        for (size_t i = 0; i + 20 < pair.matches.size(); i += 20) std::swap(pair.matches[i].feature_2, pair.matches[i + 9].feature_2);
    reconstruct();
    for (const Viewport& viewport : viewports) EXPECT_TRUE(viewport.pose.is_valid());
    EXPECT_LT(error(), 0.01);
}

TEST_F(IncrementalTest, AViewOfSomethingElseStaysOut) {
    for (Eigen::Vector2f& position : viewports[5].features.positions) position = Eigen::Vector2f::Random() / 2;
    Tracks({}).compute(matching, &viewports, &tracks);
    for (size_t v = 0; v < 4; ++v) viewports[v].pose = scene.poses[v];
    Incremental incremental({});
    incremental.initialize(&viewports, &tracks, &survey);
    incremental.triangulate_new_tracks(3);
    // Kept to show that a failed attempt leaves the features of the tracks as they were.
    const TrackList before = tracks;
    EXPECT_FALSE(incremental.reconstruct_next_view(5));
    EXPECT_FALSE(viewports[5].pose.is_valid());
    for (size_t i = 0; i < tracks.size(); ++i) EXPECT_EQ(tracks[i].features, before[i].features);
    EXPECT_TRUE(incremental.reconstruct_next_view(6));
    const auto bundle = incremental.create_bundle();
    // Unplaced views keep an entry, so a camera's index in the bundle is its view number.
    ASSERT_EQ(bundle->cameras.size(), 8u);
    EXPECT_FALSE(bundle->cameras[5].is_placed());
    EXPECT_TRUE(bundle->cameras[6].is_placed());
    EXPECT_THROW(incremental.bundle_adjustment_single_cam(5), std::invalid_argument);
}

TEST_F(IncrementalTest, SurveyedPointsGivePlaceAndSize) {
    const Eigen::Matrix3d turn = Eigen::AngleAxisd(0.9, Eigen::Vector3d(1, 2, 2).normalized()).toRotationMatrix();
    auto surveyed = [&](const Eigen::Vector3d& p) { return Eigen::Vector3d(3 * (turn * p) + Eigen::Vector3d(10, 20, 30)); };
    // The survey must be filled before reconstruct(), which hands it to Incremental.
    for (size_t p = 0; p < 3; ++p) {   // three lie in one plane, which is enough
        SurveyPoint& point = survey.emplace_back(SurveyPoint{surveyed(scene.points[p]).cast<float>(), {}});
        for (size_t v = 0; v < viewports.size(); ++v) point.observations.push_back({int(v), scene.seen(v, p).cast<float>()});
    }
    Incremental incremental = reconstruct();
    EXPECT_TRUE(incremental.is_survey_aligned());
    for (size_t v = 0; v < viewports.size(); ++v) EXPECT_LT((viewports[v].pose.center() - surveyed(scene.poses[v].center())).norm(), 0.1);

    incremental.normalize_scene();
    Eigen::AlignedBox3d spread;
    Eigen::Vector3d sum = Eigen::Vector3d::Zero();
    for (const Viewport& viewport : viewports) spread.extend(viewport.pose.center()), sum += viewport.pose.center();
    // Normalising gives up the surveyed place and size: the widest side of the box round the
    // cameras becomes 10 and their mean the origin. error() still holds, as it allows for any
    // similarity.
    EXPECT_NEAR(spread.sizes().maxCoeff(), 10, 1e-9);
    EXPECT_LT(sum.norm(), 1e-9);
    EXPECT_LT(error(), 0.01);
}

TEST(Similarity, NeedsPointsThatFixIt) {
    const std::vector<Eigen::Vector3d> line{{0, 0, 0}, {1, 1, 1}, {2, 2, 2}}, plane{{0, 0, 0}, {1, 0, 0}, {0, 2, 0}};
    Eigen::Matrix3d rotation;
    Eigen::Vector3d move;
    double scale = 0;
    // A line leaves the turn about itself open, so the answer is false and `scale` keeps its 0.
    EXPECT_FALSE(similarity_from_points(line, line, &rotation, &scale, &move));
    EXPECT_EQ(scale, 0);
    std::vector<Eigen::Vector3d> turned;
    for (const Eigen::Vector3d& p : plane) turned.emplace_back(2 * Eigen::Vector3d(-p.y(), p.x(), p.z()) + Eigen::Vector3d(1, 2, 3));
    ASSERT_TRUE(similarity_from_points(plane, turned, &rotation, &scale, &move));
    EXPECT_NEAR(scale, 2, 1e-12);
    EXPECT_LT((move - Eigen::Vector3d(1, 2, 3)).norm(), 1e-12);
    // Points in a plane fit a mirrored solution equally well; the determinant of 1 demands a true
    // rotation.
    EXPECT_NEAR(rotation.determinant(), 1, 1e-12);
    EXPECT_THROW(similarity_from_points({plane[0], plane[1]}, {plane[0], plane[1]}, &rotation, &scale, &move), std::invalid_argument);
}

TEST(Lens, DistortionIsTakenOutAgain) {
    for (const std::array<float, 2> k : {std::array{0.1f, 0.02f}, {-0.15f, 0.03f}, {0.f, 0.f}})
        for (const float radius : {0.f, 0.1f, 0.4f}) {
            const Eigen::Vector2f straight(radius, -radius / 2);
            // Distortion depends on the squared radius in focal lengths. For radius 0.4 that is
            // 0.5 * 0.5 + 0.25 * 0.25 = 0.3125, and the first lens stretches by 1 + 0.03125 +
            // 0.00195 = 1.0332.
            const float rr = (straight / 0.8f).squaredNorm();
            EXPECT_LT((undistort_position(straight * (1 + k[0] * rr + k[1] * rr * rr), k, 0.8f) - straight).norm(), 1e-6f);
        }
}
