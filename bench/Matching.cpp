/*
 * Measures finding and matching features on the first two photographs of a simulated scan. SIFT
 * and SURF detection come first, then three ways to match: exhaustively, by cascade hashing, and
 * with OpenCV's brute-force matcher for comparison. The features to be matched are detected once,
 * outside the clock, so all three work on the same SIFT descriptors.
 */
#include "app/recording/SampleScan.h"
#include "bench/Benchmark.h"
#include "core/base/OutputFile.h"
#include "core/base/PixelsMat.h"
#include "core/geometry/FrameLoader.h"
#include "core/sfm/CascadeHashing.h"

#include <algorithm>
#include <cstdio>
#include <opencv2/features2d.hpp>

namespace {
// Works for detectors that share this set of calls. The detector is built inside the clock, so its
// construction is part of the time. The number of features is that of the last repetition.
template <class Detector>
void timeDetector(const char* name, const Pixels8& photograph) {
    size_t found = 0;
    const double time = seconds([&] {
        Detector detector({});
        detector.set_image(photograph);
        detector.process();
        found = detector.get_descriptors().size();
    }, 5);
    std::printf("%-34s %6.1f ms   %zu features\n", name, time * 1000, found);
}

// Matches viewport 1 against viewport 0 of the list that init() was given, so init() has to come
// first.
size_t matched(const sfm::MatchingBase& matcher) {
    sfm::MatchingResult result;
    matcher.pairwise_match(1, 0, &result);
    return size_t(sfm::count_consistent_matches(result));
}

void run() {
    const TemporaryFolder folder;
    SampleScan sample;
    sample.scene = "table", sample.frames = 120;
    sample.sensor.imageNoise = 1;
    if (auto written = sample.write(folder.path() / "scan"); !written) return void(std::puts(written.reason().c_str()));
    const auto frames = LoadAll(folder.path() / "scan", {}, {}, true);

    std::puts("Two photographs of 1920 x 1440, on one core");
    sfm::ViewportList viewports(2);
    for (size_t i = 0; i < 2; ++i) viewports[i].features.detect_features(*readImage(frames[i].imagePath));
    timeDetector<sfm::Sift>("SIFT", *readImage(frames[0].imagePath));
    timeDetector<sfm::Surf>("SURF", *readImage(frames[0].imagePath));

    sfm::ExhaustiveMatching exhaustive;
    sfm::CascadeHashing hashing;
    exhaustive.init(viewports), hashing.init(viewports);
    size_t matches = 0;
    // Both matchers are called through their common base, so they go through the same steps, and
    // the counts show how many matches the faster way loses.
    for (auto [name, matcher] : {std::pair<const char*, sfm::MatchingBase*>{"SIFT matches, both ways", &exhaustive}, {"the same by cascade hashing", &hashing}}) {
        const double time = seconds([&] { matches = matched(*matcher); }, 5);
        std::printf("%-34s %6.1f ms   %zu matches\n", name, time * 1000, matches);
    }

    PixelsF descriptors[2];
    for (size_t i = 0; i < 2; ++i) {
        const auto& own = viewports[i].features.sift_descriptors;
        // OpenCV wants one descriptor per row: a picture 128 wide, the length of a SIFT
        // descriptor, and as high as there are features.
        descriptors[i] = PixelsF(128, int(own.size()));
        for (size_t k = 0; k < own.size(); ++k) std::copy(own[k].data.begin(), own[k].data.end(), descriptors[i].row(int(k)));
    }
    // Keeps OpenCV to one core, as the heading promises; by default it may spread the search over
    // several.
    cv::setNumThreads(1);
    std::vector<std::vector<cv::DMatch>> nearest;
    const double time = seconds([&] {
        // The search runs from 0 to 1 and from 1 to 0, with the two nearest for each feature, as a
        // ratio test would need. Nothing is filtered afterwards, so this is the time of the search
        // alone, and no count is printed.
        for (size_t i = 0; i < 2; ++i) cv::BFMatcher(cv::NORM_L2).knnMatch(matOf(descriptors[i]), matOf(descriptors[1 - i]), nearest, 2);
    }, 3);
    std::printf("%-34s %6.1f ms\n", "the same by OpenCV's BFMatcher", time * 1000);
}
}

extern const Benchmark matchingFeatures;
const Benchmark matchingFeatures{"matching", "features of photographs and their matches, a pair at a time", run};
