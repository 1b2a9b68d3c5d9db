/*
 * Checks which pairs of photographs are proposed for comparison, on a small sample scan whose
 * recorded poses drift while its true ones are known. The fixture writes the scan to a folder and
 * loads it again for each test. Pairs that truly show the same must be found despite the drift,
 * and pairs far apart in place must be left out. The last test needs no scan: it checks how pairs
 * are divided into batches so that few frames are held at once.
 */
#include "core/geometry/PairsInView.h"

#include "app/recording/SampleScan.h"
#include "core/base/OutputFile.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PoseFit.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace {
struct PairsInView : testing::Test {
    TemporaryFolder folder;
    SampleScan sample = SampleScan::small("room");
    std::vector<FrameData> frames;

    PairsInView() {
        sample.frames = 60, sample.photographEvery = 1;
        sample.drift = 0.3f, sample.driftAngle = 4;
        EXPECT_TRUE(sample.write(folder.path()));
        frames = LoadAll(folder.path());
    }
};
}

TEST_F(PairsInView, HoldAllThatShowTheSameAlthoughTheRecordsDrift) {
    const std::vector<ImagePair> pairs = pairsInView(frames);
    const std::vector<FitView> views = fitViews(frames, {});
    size_t meeting = 0;
    for (int i = 0; i < int(frames.size()); ++i)
        for (int j = i + 1; j < int(frames.size()); ++j) {
            // Takes points from camera i to camera j by the true poses, so the drift of the
            // records has no influence on what is expected.
            const Eigen::Matrix4f jFromI = flipCameraAxes(sample.truePose(j)).inverse() * flipCameraAxes(sample.truePose(i));
            if (!misfit(views[size_t(i)], views[size_t(j)], jFromI, {})) continue;
            ++meeting;
            // The search relies on pairsInView returning its pairs sorted.
            EXPECT_TRUE(std::binary_search(pairs.begin(), pairs.end(), ImagePair{i, j})) << i << " " << j;
        }
    // Guards against a test that passes because no views meet, and the next line against proposing
    // nearly all pairs: of 1770, fewer than 1327 may remain.
    EXPECT_GT(meeting, frames.size());
    EXPECT_LT(pairs.size(), frames.size() * (frames.size() - 1) / 2 * 3 / 4);
}

TEST_F(PairsInView, LeaveOutAnotherRoomUnlessTheSensorLostItsWay) {
    const int count = int(frames.size());
    for (int i = 0; i < count; ++i) {
        FrameData frame = frames[size_t(i)];
        Eigen::Matrix4f pose = frame.camera.imagePose;
        pose(0, 3) += 8;
        frame.camera.setImagePose(pose);
        // The copies begin 8 after the last frame of the first round, time enough for a walk to
        // the other room.
        frame.time += frames[size_t(count) - 1].time - frames[0].time + 8;
        frames.push_back(frame);
    }
    auto across = [&] {
        const auto pairs = pairsInView(frames);
        return std::ranges::count_if(pairs, [&](auto& pair) { return pair.image_index0 < count && pair.image_index1 >= count; });
    };
    EXPECT_EQ(across(), 0);
    // Now the same move of 8 takes only 0.1, too sudden for a walk. The recorded places no longer
    // say what lies apart, so all pairs across are proposed.
    for (int i = count; i < 2 * count; ++i) frames[size_t(i)].time -= 7.9;
    EXPECT_EQ(across(), count * count);
}

TEST(PairBatches, HoldEachFrameUntilItsLastPair) {
    const std::vector<ImagePair> pairs{{0, 1}, {0, 4}, {1, 2}, {2, 3}, {3, 4}};
    std::vector<uint8_t> held(5);
    std::vector<ImagePair> seen;
    for (const PairBatch& batch : pairBatches(pairs, 5, 2)) {
        for (size_t i = batch.begin; i < batch.end; ++i) held[i] = 1;
        for (const ImagePair& pair : batch.pairs) {
            EXPECT_TRUE(held[size_t(pair.image_index0)] && held[size_t(pair.image_index1)]);
            seen.push_back(pair);
        }
        for (const size_t i : batch.finished) held[i] = 0;
        // Frames 0 and 3 still wait for frame 4, while 1 and 2 have had their last pair.
        if (batch.begin == 2) { EXPECT_EQ(held, (std::vector<uint8_t>{1, 0, 0, 1, 0})); }
    }
    // Batches may hand out pairs in another order, but each exactly once.
    std::sort(seen.begin(), seen.end());
    EXPECT_EQ(seen, pairs);
    EXPECT_EQ(held, std::vector<uint8_t>(5));
}
