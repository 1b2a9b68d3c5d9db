#include "core/Fusion/Fusion.h"
#include "core/Fusion/OVFusion.h"
#include "core/base/OutputFile.h"
#include "core/geometry/ObjText.h"
#include "tests/core/Fusion/BallInRoom.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <thread>

namespace {

constexpr int frames = 11;  // odd, so that in two rounds each pose reaches both halves of the dense volume

DepthFrame frame(int i) {
    const CameraParameters camera = BallInRoom::camera(1920, 1440);
    DepthFrame frame;
    frame.intrinsics << camera.focal_x, 0, camera.principal_x, 0, camera.focal_y, camera.principal_y, 0, 0, 1;
    frame.worldFromCamera = flipCameraAxes(BallInRoom::pose(i, frames));
    frame.depth = BallInRoom::depth(BallInRoom::camera(), BallInRoom::pose(i, frames), 0.005f, unsigned(i));
    return frame;
}

void feed(IFusion& engine, const DepthFrame& frame) {
    engine.integrate(frame);
    engine.finish();
}

/// A frame of 10 × 10 pixels, 1 m away.
DepthFrame flatFrame() {
    DepthFrame frame;
    frame.depth = PixelsF(10, 10, 1, 1.f);
    frame.confidence = Pixels8(10, 10, 1, 1);
    return frame;
}

}  // namespace

TEST(LiveEngines, DrawAndSaveTheTrueSurface) {
    for (bool dense : {false, true}) {
        SCOPED_TRACE(dense);
        std::unique_ptr<IFusion> engine;
        if (dense) engine = std::make_unique<Fusion>();
        else engine = std::make_unique<OVFusion>();
        engine->setup(fusionSetup(frame(0), {1920, 1440}, 0.012f, dense));
        for (int i = 0; i < frames; ++i) feed(*engine, frame(i));
        for (int i = 0; i < frames; ++i) feed(*engine, frame(i));

        engine->surfacePrediction(frame(0).worldFromCamera);
        engine->finish();
        const Pixels8 picture = predictedPicture(*engine);
        ASSERT_EQ(picture.width, dense ? 320 : 384);
        int drawn = 0;
        for (size_t i = 3; i < picture.data.size(); i += 4) drawn += picture.data[i] > 0;
        EXPECT_GT(drawn, picture.width * picture.height * 9 / 10);

        TemporaryFolder folder;
        const std::string path = folder.path() / "mesh.obj";
        const SaveAnchorReturnInfo saved = engine->saveMesh(path);
        const SimpleObjMesh mesh = readObj(path)->mesh;
        EXPECT_EQ(saved.success, 1);
        EXPECT_EQ(saved.numVerts, mesh.numVertices());
        EXPECT_EQ(saved.numFaces, mesh.numFaces());
        EXPECT_GT(saved.numFaces, 100000u);
        std::vector<float> errors;
        for (size_t v = 0; v < mesh.positions.size(); v += 3)
            errors.push_back(std::abs(BallInRoom::distance(Eigen::Vector3f::Map(&mesh.positions[v]))));
        std::nth_element(errors.begin(), errors.begin() + long(errors.size() / 2), errors.end());
        EXPECT_LT(errors[errors.size() / 2], dense ? 0.0072f : 0.002f);

        EXPECT_EQ(engine->saveMesh("/nowhere/mesh.obj").success, 0);
    }
}

TEST(LiveEngines, TakeCallsFromAnyThread) {
    const DepthFrame seen = frame(0);
    OVFusion engine;
    engine.setup(fusionSetup(seen, {1920, 1440}, 0.03f, false));
    TemporaryFolder folder;
    std::atomic<int> taken = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&, i] {
            for (int k = 0; k < 30; ++k) {
                taken += engine.integrate(seen);
                engine.surfacePrediction(seen.worldFromCamera);
                engine.setSaliencyBuffer(PixelsF(k + 1, k + 1, 1, 1.f));
                predictedPicture(engine);
                if (k % 10 == 9) {
                    EXPECT_EQ(engine.saveMesh(folder.path() / std::to_string(i)).success, 1);
                }
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_GT(taken, 0);
}

TEST(OVFusion, AnEmptyScanIsWrittenToo) {
    OVFusion engine;
    engine.setup(fusionSetup(frame(0), {1920, 1440}, 0.009f, false));
    engine.surfacePrediction(frame(0).worldFromCamera);
    TemporaryFolder folder;
    const SaveAnchorReturnInfo saved = engine.saveMesh(folder.path() / "mesh.obj");
    EXPECT_EQ(saved.success, 1);
    EXPECT_EQ(saved.numFaces, 0u);
    EXPECT_TRUE(saved.offset.isZero());
    EXPECT_EQ(readFile(folder.path() / "mesh.obj")->find("\nv"), std::string::npos);
}

TEST(OVFusion, MasksTakeOutWhatIsNotWanted) {
    struct Case {
        const char* name;
        std::function<void(OVFusion&, DepthFrame&)> change;  // of the pixel at (5, 5)
        bool kept;
    };
    auto mask = [](auto value) { return Pixels<decltype(value)>(20, 20, 1, value); };
    const Case cases[] = {
        {"as it is", [](auto&, auto&) {}, true},
        {"no number", [](auto&, DepthFrame& f) { f.depth.at(5, 5) = NAN; }, false},
        {"at the limit", [](OVFusion& e, auto&) { e.setMaxDepth(1); }, true},
        {"beyond the limit", [](OVFusion& e, auto&) { e.setMaxDepth(0.99f); }, false},
        {"too near", [](auto&, DepthFrame& f) { f.depth.at(5, 5) = 0.02f; }, false},
        {"confident enough", [](OVFusion& e, auto&) { e.setConfidenceThreshold(1); }, true},
        {"not confident", [](OVFusion& e, auto&) { e.setConfidenceThreshold(2); }, false},
        {"no confidence image", [](OVFusion& e, DepthFrame& f) { e.setConfidenceThreshold(2), f.confidence = {}; }, true},
        {"salient", [&](OVFusion& e, auto&) { e.setDepthMaskMode(DepthMaskModeSaliency), e.setSaliencyBuffer(mask(0.5f)); }, true},
        {"not salient", [&](OVFusion& e, auto&) { e.setDepthMaskMode(DepthMaskModeSaliency), e.setSaliencyBuffer(mask(0.4f)); }, false},
        {"no saliency map", [&](OVFusion& e, auto&) { e.setDepthMaskMode(DepthMaskModeSaliency), e.nullSaliencyBuffer(); }, true},
        {"a person", [&](OVFusion& e, auto&) { e.setDepthMaskMode(DepthMaskModeSegmentation), e.setSegmentationBuffer(mask(uint8_t(50))); }, true},
        {"no person", [&](OVFusion& e, auto&) { e.setDepthMaskMode(DepthMaskModeSegmentation), e.setSegmentationBuffer(mask(uint8_t(49))); }, false},
        {"in the middle", [](OVFusion& e, auto&) { e.setDepthMaskMode(DepthMaskModeCenter); }, true},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        OVFusion engine;
        DepthFrame frame = flatFrame();
        c.change(engine, frame);
        EXPECT_EQ(engine.maskedDepth(frame).at(5, 5) > 0, c.kept);
    }
    OVFusion engine;
    engine.setDepthMaskMode(DepthMaskModeCenter);
    EXPECT_EQ(engine.maskedDepth(flatFrame()).at(0, 0), 0);
}

TEST(OVFusion, WhatTheObjectMaskOnceLetInByMistakeGoesAgain) {
    // A wall behind a post. The mask first takes both for the object, then only the post.
    constexpr int width = 96, height = 72;
    DepthFrame frame;
    frame.intrinsics << 80, 0, 47.5f, 0, 80, 35.5f, 0, 0, 1;
    frame.depth = PixelsF(width, height, 1, 0.7f);
    PixelsF post(width, height), all(width, height, 1, 1.f);
    for (int y = 0; y < height; ++y)
        for (int x = 38; x < 58; ++x) frame.depth.at(x, y) = 0.5f, post.at(x, y) = 1;
    for (bool objectOnly : {true, false}) {
        OVFusion engine;
        engine.setup(fusionSetup(frame, {width, height}, 0.009f, false));
        auto feed = [&](int frames, const PixelsF& mask) {
            for (int i = 0; i < frames; ++i) engine.setSaliencyBuffer(mask), engine.integrate(frame), engine.finish();
        };
        engine.setDepthMaskMode(objectOnly ? DepthMaskModeSaliency : DepthMaskModeNone);
        feed(8, all);
        engine.setDepthMaskMode(DepthMaskModeSaliency);
        feed(60, post);
        TemporaryFolder folder;
        const std::string path = folder.path() / "mesh.obj";
        engine.saveMesh(path);
        const SimpleObjMesh mesh = readObj(path)->mesh;
        size_t near = 0, far = 0;
        for (size_t i = 2; i < mesh.positions.size(); i += 3) (mesh.positions[i] > -0.6f ? near : far) += 1;
        EXPECT_GT(near, 100u);
        if (objectOnly) EXPECT_EQ(far, 0u);
        else EXPECT_GT(far, 100u);   // the wall was wanted: it stays
    }
}

TEST(DepthView, MissesNoBlockOfARegion) {
    constexpr int edge = hashedfusion::HashedVolume::regionEdge;
    for (float voxel : {0.01f, 0.05f}) {
        int seen = 0, leftOut = 0;
        for (int i = 0; i < 12; ++i) {
            const CameraParameters camera = BallInRoom::camera(64, 48);
            const Eigen::Matrix4f pose = BallInRoom::pose(i, 12);
            PixelsF depth = BallInRoom::depth(camera, pose);
            for (int y = 0; y < depth.height; ++y) std::fill_n(&depth.at(i * 4, y), 12, 0.f);   // nothing measured
            const DepthView view(depth.data.data(), camera, pose, voxel, 4 * voxel);
            const int reach = int(2.5f / (voxel * blockEdge * edge));
            for (int z = -reach; z < reach; ++z)
                for (int y = -reach; y < reach; ++y)
                    for (int x = -reach; x < reach; ++x) {
                        const Eigen::Vector3i first = edge * Eigen::Vector3i(x, y, z);
                        const DepthView::Sight most = view.look(first, edge);   // from Hidden over Free to Surface
                        ++(most == DepthView::Surface ? seen : leftOut);
                        for (int n = 0; n < edge * edge * edge; ++n)
                            ASSERT_LE(view.look(first + Eigen::Vector3i(n % edge, n / edge % edge, n / edge / edge)), most);
                    }
        }
        EXPECT_GT(leftOut, 0) << voxel;
        EXPECT_GT(seen, 0) << voxel;
    }
}

TEST(HashedVolume, KeepsBlocksThatShareABucket) {
    hashedfusion::HashedVolume volume(0.01f, 0.06f);
    std::vector<Eigen::Vector3i> blocks;
    for (int x = -2000; x < 2000 && blocks.size() < 4; ++x)
        for (int z = -2000; z < 2000 && blocks.size() < 4; ++z)
            if (volume.bucketOf({x, 3, z}) == 77) blocks.emplace_back(x, 3, z);
    ASSERT_EQ(blocks.size(), 4u);
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(volume.insert(blocks[size_t(i)]));
    for (int i = 0; i < 3; ++i) EXPECT_EQ(volume.find(blocks[size_t(i)]), i);
    EXPECT_EQ(volume.find(blocks[3]), -1);
}
