/*
 * Runs the Sift and Surf detectors on a rendered photograph, on a turned crop of it and on
 * pictures with nothing to find, and compares what comes back by position, orientation and data.
 * One helper makes the photograph, another takes a detector from options to descriptors. OpenCV's
 * detector gives a second opinion on Sift. The last test goes through FeatureSet, which runs both
 * detectors on one view.
 */
#include "app/recording/SampleScan.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/base/PixelsMat.h"
#include "core/sfm/FeatureSet.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <numbers>
#include <opencv2/features2d.hpp>
#include <opencv2/imgproc.hpp>

using namespace sfm;

namespace {
/// A photograph of a table with things on it.
const Pixels8& photograph() {
    // Built on the first call and shared by later ones, so a test that needs other pixels makes
    // its own picture. The former log sink comes back from setLogSink and is restored after
    // writing.
    static const Pixels8 picture = [] {
        const LogSink sink = setLogSink([](std::string_view) {});
        const TemporaryFolder folder;
        SampleScan sample;
        sample.scene = "table", sample.frames = 3;
        sample.sensor.width = 960, sample.sensor.height = 720;
        EXPECT_TRUE(sample.write(folder.path() / "scan"));
        setLogSink(sink);
        return *readImage(folder.path() / "scan" / "frame_00000.jpg");
    }();
    return picture;
}

template <class Detector>
auto found(const Pixels8& image, const typename Detector::Options& options = {}) {
    Detector detector(options);
    detector.set_image(image);
    detector.process();
    return detector.take_descriptors();
}

/// The share of `points` that have one of `others` within a pixel.
template <class A, class B>
double shareNear(const A& points, const B& others) {
    // The divisor is the number of `points`, so swapping the arguments asks a different question,
    // and the test below asks both. With no `points` the result is 0/0, a NaN, which fails
    // EXPECT_GT.
    size_t near = 0;
    for (auto [x, y] : points) near += std::any_of(others.begin(), others.end(), [&](auto& other) { return std::hypot(other.first - x, other.second - y) < 1; });
    return double(near) / double(points.size());
}

template <class Descriptors>
std::vector<std::pair<float, float>> places(const Descriptors& descriptors) {
    std::vector<std::pair<float, float>> places;
    for (auto& descriptor : descriptors) places.push_back({descriptor.x, descriptor.y});
    return places;
}

/// Finds the same points in a picture turned by a quarter, and describes them alike.
template <class Detector>
void expectSameWhenTurned(const typename Detector::Options& options = {}) {
    // One more than a multiple of 8, so that the coarse steps of both pictures meet the same pixels.
    Pixels8 image(713, 713, 3);
    for (int y = 0; y < image.height; ++y) std::copy_n(&photograph().at(100, y), 3 * image.width, image.row(y));
    const auto before = found<Detector>(image, options), after = found<Detector>(rotated(image, 1), options);
    ASSERT_GT(before.size(), 300u);
    size_t same = 0;
    for (const auto& one : before)
        same += std::any_of(after.begin(), after.end(), [&](auto& other) {
            // The quarter turn sends (x, y) to (height - 1 - y, x): with 713 rows, (10, 20) is
            // looked for at (692, 10).
            if (std::hypot(float(image.height - 1) - one.y - other.x, one.x - other.y) > 0.2f) return false;
            float product = 0;
            for (size_t k = 0; k < one.data.size(); ++k) product += one.data[k] * other.data[k];
            // The orientation should grow by a quarter turn. The remainder brings what is left
            // into -pi to pi, so angles on both sides of the seam agree: from 3.0 to -1.7 it is
            // first -6.27, then 0.01.
            const double turned = std::remainder(other.orientation - one.orientation - std::numbers::pi / 2, 2 * std::numbers::pi);
            return product > 0.95f && std::abs(turned) < 0.2;
        });
    EXPECT_GT(double(same), 0.95 * double(before.size()));
}
}

TEST(Features, SiftAgreesWithAnotherDetector) {
    Sift::Options options;
    options.min_octave = -1;   // as the other always does
    const auto own = places(found<Sift>(photograph(), options));
    Pixels8 image = photograph();
    cv::Mat grey;
    cv::cvtColor(matOf(image), grey, cv::COLOR_RGB2GRAY);
    std::vector<cv::KeyPoint> keypoints;
    cv::SIFT::create(0, 3, 0.02, 10, 1.6)->detect(grey, keypoints);
    // Strongest first, so that cutting the list to a third further down keeps the clearest points,
    // for which more agreement is asked.
    std::sort(keypoints.begin(), keypoints.end(), [](auto& a, auto& b) { return a.response > b.response; });
    std::vector<std::pair<float, float>> others;
    for (const cv::KeyPoint& keypoint : keypoints) others.push_back({keypoint.pt.x, keypoint.pt.y});
    ASSERT_GT(own.size(), 1000u);
    EXPECT_GT(shareNear(own, others), 0.6);   // of the weak ones each has its own
    EXPECT_GT(shareNear(others, own), 0.6);
    others.resize(others.size() / 3);
    EXPECT_GT(shareNear(others, own), 0.8);
    EXPECT_GT(own.size(), 1.5 * double(found<Sift>(photograph()).size()));   // the doubled octave finds finer points
}

TEST(Features, StayTheSameWhenThePictureTurns) {
    expectSameWhenTurned<Sift>();
    expectSameWhenTurned<Sift>({.min_octave = -1});
    expectSameWhenTurned<Surf>();
}

TEST(Features, UprightDescriptorsForgetTheDirection) {
    Surf::Options upright;
    upright.use_upright_descriptor = true;
    const auto turning = found<Surf>(photograph()), standing = found<Surf>(photograph(), upright);
    ASSERT_EQ(turning.size(), standing.size());
    size_t others = 0;
    for (size_t i = 0; i < turning.size(); ++i) {
        EXPECT_EQ(turning[i].orientation, standing[i].orientation);
        // Near direction 0 both kinds of descriptor look at almost the same pixels, so features
        // count from 0.5 radians, about 29 degrees. Pairing by index needs both runs to give the
        // features in the same order.
        others += std::abs(turning[i].orientation) > 0.5f && turning[i].data != standing[i].data;
    }
    EXPECT_GT(others, turning.size() / 2);
}

TEST(Features, RefuseWhatHasNone) {
    EXPECT_TRUE(found<Sift>(Pixels8(100, 80, 3, 90)).empty());
    EXPECT_TRUE(found<Surf>(Pixels8(100, 80, 3, 90)).empty());
    EXPECT_TRUE(found<Surf>(Pixels8(1, 1, 1)).empty());
    // The edge of what Sift takes: 17 by 17 gives an empty result, 16 by 16 throws.
    EXPECT_TRUE(found<Sift>(Pixels8(17, 17, 1)).empty());
    EXPECT_THROW(found<Sift>(Pixels8(16, 16, 1)), std::invalid_argument);
    EXPECT_THROW(found<Sift>(Pixels8(100, 80, 2)), std::invalid_argument);
    EXPECT_THROW(found<Surf>(Pixels8(100, 80, 4)), std::invalid_argument);
    EXPECT_THROW(Sift({.min_octave = -2}), std::invalid_argument);
    EXPECT_THROW(Sift({.min_octave = 5}), std::invalid_argument);
}

TEST(Features, OfAViewStandInOrder) {
    FeatureSet features;
    features.options.feature_types = FeatureSet::FEATURE_ALL;
    Pixels8 grey(photograph().width, photograph().height);
    for (size_t i = 0; i < grey.data.size(); ++i) grey.data[i] = photograph().data[3 * i + 1];
    features.detect_features(grey);
    const size_t sift = features.sift_descriptors.size(), surf = features.surf_descriptors.size();
    ASSERT_GT(sift, 0u);
    ASSERT_GT(surf, 0u);
    ASSERT_EQ(features.positions.size(), sift + surf);
    ASSERT_EQ(features.colors.size(), sift + surf);
    // SIFT features fill the front of the list and SURF ones follow, so index `sift` is the first
    // SURF feature.
    EXPECT_EQ(features.positions[sift], Eigen::Vector2f(features.surf_descriptors[0].x, features.surf_descriptors[0].y));
    EXPECT_TRUE(std::is_sorted(features.surf_descriptors.rbegin(), features.surf_descriptors.rend(), [](auto& a, auto& b) { return a.scale < b.scale; }));
    for (const auto& colour : features.colors) EXPECT_TRUE(colour[0] == colour[1] && colour[1] == colour[2]);

    // Pixel centres are measured from the middle of the picture: (0 + 0.5 - 2) / 4 = -0.375
    // across, (0 + 0.5 - 1) / 4 = -0.125 down. Dividing both by 4 keeps the proportions.
    features.width = 4, features.height = 2, features.positions = {{0, 0}, {3, 1}};
    features.normalize_positions(0.5f, 0.5f);
    EXPECT_EQ(features.positions[0], Eigen::Vector2f(-0.375f, -0.125f));
    EXPECT_EQ(features.positions[1], Eigen::Vector2f(0.375f, 0.125f));
    // Capacity is checked and not size, so the memory itself has to be given back.
    features.clear_descriptors();
    EXPECT_EQ(features.sift_descriptors.capacity() + features.surf_descriptors.capacity(), 0u);
}
