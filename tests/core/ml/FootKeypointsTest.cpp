/*
 * Checks the steps from a picture to placed keypoints on small hand-made inputs: fitting the
 * picture into a square, taking the peak of a heatmap, lifting it with depth, letting candidates
 * vote and fitting a transform. The tests share only the two helpers for heatmaps and pictures,
 * and their numbers are chosen so that thresholds and tie-breaks show.
 */
#include "core/ml/feet/PoseUtils.h"

#include "core/geometry/Camera2.h"

#include <Eigen/Geometry>
#include <gtest/gtest.h>

using Eigen::Vector3f;

namespace {
// All cells are zero. Cell (map, row, column) lies at map * 128 * 128 + 128 * row + column, which
// is how the tests address it.
ml::Tensor heatmaps() { return {{1, 14, 128, 128}, std::vector<float>(14 * 128 * 128)}; }

/// A picture whose middle is red, in a white border of 4 pixels.
Pixels8 framed(int width, int height) {
    Pixels8 image(width, height, 3, 255);
    // Channel 0 keeps its 255 everywhere, so only channels 1 and 2 tell the border from the
    // middle.
    for (int y = 4; y < height - 4; ++y)
        for (int x = 4; x < width - 4; ++x) image.at(x, y, 1) = image.at(x, y, 2) = 0;
    return image;
}
}

TEST(FootDetector, APictureFillsTheWidthOfItsSquare) {
    // 1024 x 768 shrinks by 4 to 256 x 192, which leaves (256 - 192) / 2 = 32 black rows above and
    // below. The picture takes rows 32 to 223, and its border is one pixel thick.
    const Pixels8 wide = FootDetector::makePixelBuffer(framed(1024, 768), 256);
    ASSERT_EQ(wide.width, 256);
    EXPECT_EQ(wide.at(128, 31, 0), 0) << "black above";
    EXPECT_GT(wide.at(128, 32, 1), 200) << "then the border";
    EXPECT_EQ(wide.at(128, 128, 0), 255);
    EXPECT_GT(wide.at(128, 223, 1), 200);
    EXPECT_EQ(wide.at(128, 224, 0), 0);
    // 768 pixels become 256, so the height becomes about 341 and some 42 rows are lost at either
    // end. The borders at the sides remain.
    const Pixels8 tall = FootDetector::makePixelBuffer(framed(768, 1024), 256);
    for (int y : {0, 128, 255}) EXPECT_EQ(tall.at(128, y, 1), 0) << "its border is cut off above and below";
    EXPECT_GT(tall.at(0, 0, 1), 200);
}

TEST(PoseUtils, TheHighestCellCountsAndTheFirstOfEquals) {
    ml::Tensor maps = heatmaps();
    maps.values[3 * 128 * 128 + 128 * 64 + 65] = 0.5f;
    // The equal value in row 70 has the smaller column but comes later in memory, so row 64 has to
    // win.
    maps.values[3 * 128 * 128 + 128 * 70 + 2] = 0.5f;
    const auto points = PoseUtils::getMaxPoints(maps);
    ASSERT_TRUE(points);
    EXPECT_EQ((*points)[3].column, 65);
    EXPECT_EQ((*points)[3].row, 64);
    EXPECT_EQ((*points)[3].value, 0.5f);
    maps.shape[1] = 13;
    EXPECT_FALSE(PoseUtils::getMaxPoints(maps));
}

TEST(PoseUtils, HeatmapsShowInTheirColours) {
    ml::Tensor maps = heatmaps();
    maps.values[5] = 0.5f;
    maps.values[128 * 128 + 5] = 2;    // covers the first
    maps.values[2 * 128 * 128 + 6] = 0.5f;
    const auto image = PoseUtils::getHeatmapImage(maps);
    ASSERT_TRUE(image);
    auto pixel = [&](int x) { return std::vector<int>(&image->at(x, 0), &image->at(x, 0) + 4); };
    // The last channel follows the value: 2 is limited to 255, and 0.5 gives 127.
    EXPECT_EQ(pixel(5), (std::vector<int>{128, 0, 255, 255}));
    EXPECT_EQ(pixel(6), (std::vector<int>{0, 255, 0, 127}));
    EXPECT_EQ(pixel(7), (std::vector<int>{0, 0, 0, 0}));
}

TEST(PoseUtils, TheNearestDepthAroundAKeypointPlacesIt) {
    FrameData frame;
    frame.camera.setImageSize(640, 480);
    frame.camera.intrinsics << 500, 0, 320, 0, 500, 240, 0, 0, 1;
    FootKeypoints keypoints{};
    keypoints[7] = {320, 240, 0.7f};
    // Just below the 0.7 that still counts for keypoint 7 at the same place.
    keypoints[8] = {320, 240, 0.69};
    keypoints[9] = {639, 479, 0.9};
    PixelsF depth(64, 48);
    // One depth pixel covers 10 x 10 pixels of the image, so (320, 240) falls on (32, 24). The
    // neighbour with 0.4 wins over the 0.5 in the middle, while 0.03 is nearer still but must not
    // be taken.
    depth.at(31, 23) = 0.03f, depth.at(32, 24) = 0.5f, depth.at(33, 25) = 0.4f;
    const auto points = PoseUtils::estimate3dPoints({frame}, {keypoints}, [&](const FrameData&) { return depth; });
    ASSERT_EQ(points.size(), 14u);
    EXPECT_LT((points[7].position - Vector3f(0, 0, 0.4f)).norm(), 1e-5f);
    EXPECT_EQ(points[7].score, 1);
    EXPECT_EQ(points[8].score, 0) << "unsure";
    EXPECT_EQ(points[9].score, 0) << "no depth there";
}

TEST(PoseUtils, SightingsVote) {
    using PoseUtils::voteKeypointCandidates;
    EXPECT_FALSE(voteKeypointCandidates({}).valid);
    const ScoredPoint3d lone{{0, 0, 0.2f}, 0.9f}, a{{0, 0, 0}, 0.8f}, b{{0.03f, 0, 0}, 0.8f};
    EXPECT_EQ(voteKeypointCandidates({lone}).position, lone.position);
    // The pair 3 cm apart outvotes the lone candidate 20 cm away, although that one has the
    // highest score.
    const KeypointVote vote = voteKeypointCandidates({lone, a, b});
    EXPECT_EQ(vote.inliers, 1);
    EXPECT_EQ(vote.position.z(), 0);
    const KeypointVote twice = voteKeypointCandidates({a, a, lone});   // once as heavy as both, instead of infinitely
    EXPECT_EQ(twice.position, a.position);
    // The scores of the two that agree add up, 0.8 + 0.8.
    EXPECT_FLOAT_EQ(twice.score, 1.6f);
}

TEST(PoseUtils, ThePlacingIsFoundAgain) {
    const std::vector<Vector3f> from{{0.03f, 0.015f, 0.13f}, {0, 0.03f, -0.12f}, {-0.05f, 0.02f, 0.06f}, {0.05f, 0.1f, -0.05f}, {0, 0.09f, 0}};
    const std::vector<double> weights{1, 1, 1, 0.3, 0.3};
    for (const auto& [angle, scale] : {std::pair{0.f, 1.f}, {1.2f, 1.05f}, {-2.5f, 0.98f}, {3.1f, 1.f}}) {
        // Scales first, then turns about y, then shifts. The points match exactly, so the unequal
        // weights must not change the answer.
        const Eigen::Affine3f placed = Eigen::Translation3f(2, -1, 0.5f) * Eigen::AngleAxisf(angle, Vector3f::UnitY()) * Eigen::Scaling(scale);
        std::vector<Vector3f> to;
        for (const Vector3f& point : from) to.push_back(placed * point);
        const TransformResult found = PoseUtils::estimateTransform(from, to, weights);
        ASSERT_TRUE(found.success);
        EXPECT_LT((found.transform - placed.matrix()).norm(), 2e-3f) << angle;
        EXPECT_LT((PoseUtils::estimateTransform_OLD(from, to, true) - placed.matrix()).norm(), 1e-4f);
    }
}
