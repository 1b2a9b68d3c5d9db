#include "app/recording/SessionDriver.h"

#include "app/storage/AppSettings.h"
#include "core/base/OutputFile.h"
#include "core/geometry/GpsAlignment.h"
#include "core/geometry/FrameLoader.h"
#include "platform/ar/simulated/SimulatedWalk.h"
#include "platform/preferences/Folders.h"

#include <Eigen/LU>
#include <algorithm>
#include <gtest/gtest.h>
#include <set>

using namespace capture;
using Eigen::Vector3f;
namespace fs = std::filesystem;

namespace {
struct Screen final : CaptureView {
    std::shared_ptr<Scan> saved;
    std::vector<std::string> said;
    std::vector<AlertAction> actions;
    void showAlert(const std::string&, const std::string& message, const std::vector<AlertAction>& offered) override { said.push_back(message), actions = offered; }
    void showToast(const std::string& text, double) override { said.push_back(text); }
    void showBanner(const std::string&, const std::string& text, double) override { said.push_back(text); }
    void scanSaved(const std::shared_ptr<Scan>& scan) override { saved = scan; }
    bool heard(const std::string& text) const {
        return std::any_of(said.begin(), said.end(), [&](const std::string& one) { return one.find(text) != std::string::npos; });
    }
};

/// A wall `distance` metres in front of a camera that sways: as flat as a thing can be.
struct Wall final : ar::FrameSource {
    struct Content final : ar::FrameContent {
        bool hasColour() const override { return true; }
        Pixels8 colour(int width) const override { return Pixels8(width, width * 3 / 4, 3, 120); }
        std::optional<ar::Depth> depth(const ar::DepthReading& reading) const override {
            const float offset = reading.offset == ar::Offset::None ? 0 : 0.035f;
            return ar::Depth{PixelsF(256, 192, 1, 0.5f + offset), Pixels8(256, 192, 1, 2), Pixels8(256, 192)};
        }
    };
    int frames = 0;
    std::string place() const override { return "wall"; }
    std::optional<Moment> next() override {
        Moment moment;
        moment.time = frames++ / 30.0;
        if (moment.time > 3) return {};
        moment.placeFromCamera(0, 3) = 0.05f * float(std::sin(moment.time));
        moment.intrinsics << 361.5f, 0, 239.5f, 0, 361.5f, 179.5f, 0, 0, 1;
        moment.imageWidth = 480, moment.imageHeight = 360;
        moment.content = std::make_shared<Content>();
        return moment;
    }
};

class Capture : public testing::Test {
protected:
    TemporaryFolder documents;
    Screen screen;
    std::unique_ptr<CaptureController> controller;

    void SetUp() override {
        setDocumentsFolder(documents.path());
        AppSettings::autoFastTextureModels.set(false);
    }
    void TearDown() override {
        controller.reset();
        setDocumentsFolder({});
    }

    static ar::SimulatedWalk walk(const std::string& scene, double seconds, int path = 0) {
        return {.scene = ar::SimulatedScene::named(scene, ar::SimulatedScene::Light::Plain), .path = path, .seconds = seconds,
                .sensor = {.width = 480, .height = 360}};
    }
    void open(std::unique_ptr<ar::FrameSource> source, ScanMode mode, std::shared_ptr<Scan> extended = nullptr) {
        controller.reset();
        screen.saved = nullptr;
        const uint32_t origin = source->isTracked() ? 0 : 5 + uint32_t(bool(extended));   // a replay has its own
        controller = std::make_unique<CaptureController>(std::make_unique<ar::Session>(std::move(source), origin), screen);
        controller->scanModeSelected(mode);
        EXPECT_TRUE(controller->setMergeWithScan(extended));
        controller->viewWillAppear();
    }
    void settle() { MainQueue::shared().runUntil([&] { return !controller->isSaving(); }); }
    /// Records until the source ends, and saves.
    void record() { SessionDriver(*controller, {.checksDisk = false}).run([] { return true; }); }
    /// Where the scan's floor lies, metres.
    static float lowest(const Scan& scan) {
        SimpleObjMesh mesh;
        if (!simple_obj_load((scan.url / "export.obj").c_str(), mesh) || !mesh.numFaces()) return INFINITY;
        std::vector<float> heights;
        for (size_t i = 1; i < mesh.positions.size(); i += 3) heights.push_back(mesh.positions[i]);
        std::sort(heights.begin(), heights.end());
        return heights[heights.size() / 50];
    }
    /// How far `part` of the scan's mesh are from the true surface at most, metres.
    static float error(const Scan& scan, float part = 0.5f) {
        auto map = ar::readWorldMap(scan.url / "world_map.arkit");
        if (!map) return INFINITY;
        auto scene = ar::SimulatedScene::named(map->place.substr(6), ar::SimulatedScene::Light::Plain);
        const Eigen::Matrix4f placeFromMesh = map->placeFromWorld * scan.scanInfo->transformToWorldMap.inverse();
        SimpleObjMesh mesh;
        if (!simple_obj_load((scan.url / "export.obj").c_str(), mesh) || !mesh.numFaces()) return INFINITY;
        std::vector<float> distances;
        for (size_t i = 0; i < mesh.positions.size(); i += 3)
            distances.push_back(std::abs(scene->distance((placeFromMesh * Vector3f(&mesh.positions[i]).homogeneous()).head<3>())));
        for (const CameraFrame& frame : scan.loadCameraFrames())   // the cameras moved with the mesh: they stand in free air
            if (scene->distance((placeFromMesh * frame.cameraPoseARFrame).block<3, 1>(0, 3)) < 0.1f) return INFINITY;
        const size_t place = size_t(part * float(distances.size()));
        std::nth_element(distances.begin(), distances.begin() + long(place), distances.end());
        return distances[place];
    }
};
}

TEST_F(Capture, AScanLiesOnEarthWhereItWasMade) {
    AppSettings::tagGpsDuringScan.set(true);
    ar::SimulatedWalk along = walk("corridor", 30);
    along.receiver.north = -160;
    open(ar::simulatedSource(along), ScanMode::LowRes);
    record();
    AppSettings::tagGpsDuringScan.set(false);
    ASSERT_TRUE(screen.saved);
    const Scan& scan = *screen.saved;
    const auto map = ar::readWorldMap(scan.url / "world_map.arkit");
    ASSERT_TRUE(map);
    const Eigen::Matrix4f placeFromScan = map->placeFromWorld * scan.scanInfo->transformToWorldMap.inverse();
    const ar::Location truth = along.receiver.truth(placeFromScan.topRightCorner<3, 1>());
    const auto metres = [&](double latitude, double longitude) {
        return (geodetic_to_ecef(latitude, longitude, 0) - geodetic_to_ecef(truth.latitude, truth.longitude, 0)).norm();
    };
    const GeoAlignInfo found = get_arkit_to_gps_alignment(scan.url.c_str());
    ASSERT_TRUE(found.success && found.isDirectionCertain);
    EXPECT_LT(metres(found.latitude, found.longitude), found.meanAccuracy);
    const Vector3f forward = -placeFromScan.block<3, 1>(0, 2);   // of the scan's axes, in the scene
    const double north = double(along.receiver.north) * M_PI / 180 - std::atan2(double(forward.x()), double(-forward.z()));
    EXPECT_LT(std::abs(std::remainder(found.heading - north, 2 * M_PI)), M_PI / 6);
    // Its own place doesn't follow the first fixes, which may be 165 m off.
    ASSERT_TRUE(scan.location());
    EXPECT_LT(metres(scan.location()->latitude, scan.location()->longitude), 15);
}

TEST_F(Capture, LowResScanIsTrueAndCanBeExtended) {
    open(ar::simulatedSource(walk("room", 6)), ScanMode::LowRes);
    record();
    ASSERT_TRUE(screen.saved);
    const auto first = screen.saved;
    EXPECT_LT(error(*first), 0.005f);
    EXPECT_TRUE(first->scanInfo->userOBB);   // oriented
    EXPECT_TRUE(first->hasDepthForAllFrames());
    EXPECT_TRUE(first->thumbnailURL());
    EXPECT_EQ(first->scanInfo->captureMode, ScanMode::LowRes);

    AppSettings::autoCalcOBBForSmallModels.set(false);   // as for one too large to be oriented
    open(ar::simulatedSource(walk("room", 6, 1)), ScanMode::LowRes, first);
    record();
    AppSettings::autoCalcOBBForSmallModels.set(true);
    ASSERT_TRUE(screen.saved);
    EXPECT_NEAR(lowest(*screen.saved), 0, 0.03f);   // it stands on the ground all the same
    EXPECT_TRUE(screen.heard("Scan Synced"));
    EXPECT_LT(error(*screen.saved), 0.005f);
    EXPECT_GT(screen.saved->scanInfo->numFaces, first->scanInfo->numFaces);
    EXPECT_GT(screen.saved->loadCameraFrames().size(), first->loadCameraFrames().size());
    EXPECT_FALSE(controller->mergeWithScan());

    // Another place isn't mistaken for the known one.
    open(ar::simulatedSource(walk("foot", 2)), ScanMode::LowRes, first);
    while (ar::FramePtr frame = controller->session->next()) EXPECT_NE(frame->tracking, ar::Tracking::Normal);
}

TEST_F(Capture, WhatIsExtendedStaysAsItWas) {
    open(ar::simulatedSource(walk("room", 4)), ScanMode::LowRes);
    record();
    ASSERT_TRUE(screen.saved);
    const auto original = screen.saved;
    original->scanInfo->title = "Oak Table", original->scanInfo->meta_notes = "By the window", original->scanInfo->meta_code = "4711";
    ASSERT_TRUE(original->saveScanInfo());
    const size_t frames = original->loadCameraFrames().size();
    int number = 2;   // of the copy that is extended

    struct Case {
        const char* name;
        std::function<void(Scan&)> change;
    };
    const Case cases[] = {
        {"deleted", [](Scan& scan) { EXPECT_TRUE(scan.remove()); }},
        {"levelled", [](Scan& scan) {
            Eigen::Matrix4f level = Eigen::Matrix4f::Identity();
            level.topLeftCorner<3, 3>() = Eigen::AngleAxisf(0.3f, Vector3f::UnitX()).matrix();
            level(1, 3) = 0.88f;
            EXPECT_TRUE(scan.applyTransform(level));
        }},
        {"renamed", [&](Scan& scan) {
            scan.scanInfo->title = "Bench";
            EXPECT_TRUE(scan.saveScanInfo());
            fs::rename(scan.url, documents.path() / ("bench " + std::to_string(number)));
        }},
    };
    for (const Case& c : cases)
        for (const bool killed : {false, true}) {
            const std::string shown = std::string(c.name) + (killed ? ", after a kill" : "");
            const auto copy = original->duplicate();
            ASSERT_TRUE(copy);
            const auto earlier = Scan::init(*copy);
            open(ar::simulatedSource(walk("room", 3, 1)), ScanMode::LowRes, earlier);
            SessionDriver driver(*controller, {.checksDisk = false});
            while (driver.step() != SessionDriver::Step::Ended) {}
            ASSERT_TRUE(controller->isRecording()) << shown;
            controller->frameSaver.imageQueue.wait();
            const fs::path folder = controller->currentScan->url;
            c.change(*earlier);
            if (killed) {
                controller.reset();
                const auto finished = finishRecording(folder);
                ASSERT_TRUE(finished) << shown << finished.reason();
                screen.saved = finished->scan;
                EXPECT_EQ(finished->notice, "");
            } else {
                driver.finish();
            }
            ASSERT_TRUE(screen.saved) << shown;
            const Scan extended = *Scan::init(screen.saved->url);
            EXPECT_LT(error(extended), 0.005f) << shown;
            EXPECT_LT(error(extended, 0.95f), 0.03f) << shown;
            EXPECT_GT(extended.loadCameraFrames().size(), frames + 5) << shown;
            EXPECT_FALSE(fs::exists(extended.url / ".recording")) << shown;
            EXPECT_EQ(extended.scanInfo->title, "Oak Table " + std::to_string(++number)) << shown;
            EXPECT_EQ(extended.scanInfo->meta_notes, "By the window");
            EXPECT_EQ(extended.scanInfo->meta_code, "4711");
        }
}

TEST_F(Capture, APauseTakesNothingIn) {
    open(ar::simulatedSource(walk("table", 5)), ScanMode::HighRes);
    CaptureController& capture = *controller;
    SessionDriver driver(capture, {.checksDisk = false});
    const auto walkTo = [&](double seconds) { while (driver.time() < seconds && driver.step() != SessionDriver::Step::Ended) {} };
    struct Kept {
        int64_t photographs;
        size_t fused;
        uintmax_t journal;
        bool operator==(const Kept&) const = default;
    };
    const auto kept = [&] {
        capture.frameSaver.imageQueue.wait();
        const fs::path journal = capture.currentScan->url / ".recording";
        return Kept{capture.frameSaver.currentFrameIndex, capture.engines.framesIntegrated(), fs::file_size(journal / "journal")};
    };
    while (!capture.isRecording() && driver.step() != SessionDriver::Step::Ended) {}
    capture.pauseTapped();   // in the first moment, before there is an engine
    EXPECT_TRUE(capture.isPaused());
    const Kept first = kept();
    walkTo(1.5);
    EXPECT_EQ(kept(), first);
    capture.pauseTapped();
    walkTo(2.5);
    const Kept before = kept();
    EXPECT_GT(before.photographs, first.photographs);
    EXPECT_GT(before.fused, first.fused + 5);
    capture.pauseTapped();
    walkTo(4);
    EXPECT_EQ(kept(), before);
    capture.pauseTapped();
    EXPECT_FALSE(capture.isPaused());
    walkTo(5);
    EXPECT_GT(kept().photographs, before.photographs);
    capture.pauseTapped();
    driver.finish();
    ASSERT_TRUE(screen.saved);
    EXPECT_LT(error(*screen.saved), 0.0045f);
    EXPECT_FALSE(capture.isPaused());
}

TEST_F(Capture, ARecordingOfNothingSaysWhy) {
    struct Case {
        DepthMaskMode mask;
        float reach;
        const char* why;
    };
    for (const Case& c : {Case{DepthMaskModeSegmentation, 2, "Nothing is captured: nobody is in view. For things choose Masking: None"},
                          {DepthMaskModeNone, 0.3f, "Nothing is captured: all is further away than 0.3 m (Max Depth)"}}) {
        open(ar::simulatedSource(walk("table", 6)), ScanMode::HighRes);
        controller->setDepthMaskMode(c.mask);
        controller->setMaxDepth(c.reach);
        SessionDriver driver(*controller, {.checksDisk = false});
        while (driver.time() < 4 && driver.step() != SessionDriver::Step::Ended) {}
        EXPECT_EQ(std::count(screen.said.begin(), screen.said.end(), c.why), 1);
        controller->setDepthMaskMode(DepthMaskModeNone);
        controller->setMaxDepth(2);
        while (driver.step() != SessionDriver::Step::Ended) {}
        driver.finish();
        ASSERT_TRUE(screen.saved);
        EXPECT_GT(screen.saved->scanInfo->numFaces, 1000);
        EXPECT_LT(error(*screen.saved, 0.9f), 0.01f);   // two metres away the sensor's offset shows
    }
}

TEST_F(Capture, ExtendingTellsOfFramesThatAreLost) {
    open(ar::simulatedSource(walk("room", 4)), ScanMode::LowRes);
    record();
    ASSERT_TRUE(screen.saved);
    const auto first = screen.saved;
    const fs::path depth = first->url / "depth_00001.png";
    ASSERT_TRUE(fs::remove(depth));
    fs::create_directory(depth);   // there, but no file to copy
    open(ar::simulatedSource(walk("room", 4, 1)), ScanMode::LowRes, first);
    record();
    ASSERT_TRUE(screen.saved);
    EXPECT_TRUE(screen.heard("Some frames of the earlier scan are missing"));
}

TEST_F(Capture, ExtendingTellsThatCorrectedPosesStayBehind) {
    open(ar::simulatedSource(walk("room", 4)), ScanMode::LowRes);
    record();
    ASSERT_TRUE(screen.saved);
    const auto first = screen.saved;
    fs::create_directory(first->url / "optimized_poses");
    open(ar::simulatedSource(walk("room", 4, 1)), ScanMode::LowRes, first);
    record();
    ASSERT_TRUE(screen.saved);
    EXPECT_TRUE(screen.heard("without its corrected poses"));
}

TEST_F(Capture, HighResScanIsTrueWithinHalfAVoxel) {
    AppSettings::maxDepthRange.set(0.9f);
    open(ar::simulatedSource(walk("table", 4)), ScanMode::HighRes);
    record();
    ASSERT_TRUE(screen.saved);
    EXPECT_LT(error(*screen.saved), 0.0045f);
    EXPECT_FLOAT_EQ(screen.saved->scanInfo->captureResolution, 0.009f);
    EXPECT_EQ(screen.saved->numDepthImages(), 0u);
    EXPECT_FALSE(controller->engines.fusion());
}

TEST_F(Capture, ObjectMaskKeepsTheThingsOnTheTable) {
    AppSettings::depthMaskMode.set(DepthMaskModeSaliency);
    open(ar::simulatedSource(walk("table", 3)), ScanMode::HighRes);
    record();
    AppSettings::depthMaskMode.set(DepthMaskModeNone);
    ASSERT_TRUE(screen.saved);
    const auto scene = ar::SimulatedScene::named("table", ar::SimulatedScene::Light::Plain);
    auto map = ar::readWorldMap(screen.saved->url / "world_map.arkit");
    ASSERT_TRUE(map);
    const Eigen::Matrix4f placeFromMesh = map->placeFromWorld * screen.saved->scanInfo->transformToWorldMap.inverse();
    SimpleObjMesh mesh;
    ASSERT_TRUE(simple_obj_load((screen.saved->url / "export.obj").c_str(), mesh));
    size_t things = 0, room = 0;
    for (size_t i = 0; i < mesh.positions.size(); i += 3) {
        const Vector3f p = (placeFromMesh * Vector3f(&mesh.positions[i]).homogeneous()).head<3>();
        things += scene->subject().exteriorDistance(p) < 0.02f, room += scene->subject().exteriorDistance(p) > 0.2f;
    }
    EXPECT_GT(things, 1000u);
    EXPECT_LT(room, things / 10);
}

TEST_F(Capture, PicturesWithoutAnObjectAreFusedWhole) {
    // Those that the mask marks nothing in add nothing; those that it can't judge must not be cut by an earlier mask.
    AppSettings::depthMaskMode.set(DepthMaskModeSaliency);
    int pictures = 0;
    open(std::make_unique<Wall>(), ScanMode::HighRes);
    controller->engines.setSaliency([&](const Pixels8&) -> Result<PixelsF> {
        if (++pictures > 2) return Failure{"Out of order"};
        return PixelsF(320, 320, 1, 0.f);
    });
    record();
    AppSettings::depthMaskMode.set(DepthMaskModeNone);
    ASSERT_TRUE(screen.saved);
    EXPECT_GT(pictures, 10);
    EXPECT_GT(screen.saved->scanInfo->numFaces, 50);
    EXPECT_EQ(std::count(screen.said.begin(), screen.said.end(), "Out of order. Everything in view is captured"), 1);
}

TEST_F(Capture, FlatThingSurvives) {
    for (ScanMode mode : {ScanMode::LowRes, ScanMode::HighRes}) {
        open(std::make_unique<Wall>(), mode);
        record();
        ASSERT_TRUE(screen.saved);
        SimpleObjMesh mesh;
        ASSERT_TRUE(simple_obj_load((screen.saved->url / "export.obj").c_str(), mesh));
        EXPECT_GT(mesh.numFaces(), 50u);
        for (float value : mesh.positions) ASSERT_TRUE(std::isfinite(value));
        EXPECT_TRUE(screen.saved->scanInfo->transformToWorldMap.allFinite());
    }
}

TEST_F(Capture, PointCloudIsSavedAndReplaysAsAnything) {
    open(ar::simulatedSource(walk("table", 5)), ScanMode::PointCloud);
    record();
    ASSERT_TRUE(screen.saved);
    EXPECT_GT(fs::file_size(screen.saved->url / "points.ply"), 100'000u);
    auto replay = ar::replayedSource(screen.saved->url);
    ASSERT_TRUE(replay);
    const size_t frames = screen.saved->numDepthImages();
    open(std::move(*replay), ScanMode::HighRes);
    record();
    ASSERT_TRUE(screen.saved);
    EXPECT_GT(screen.saved->scanInfo->numFaces, 1000);
    EXPECT_GT(frames, 10u);
}

TEST_F(Capture, RetriedSaveGivesTheSameScanWhateverHappensBetween) {
    for (ScanMode mode : {ScanMode::LowRes, ScanMode::HighRes, ScanMode::PointCloud}) {
        const bool points = mode == ScanMode::PointCloud;
        const char* model = points ? "points.ply" : "export.obj";
        open(std::make_unique<Wall>(), mode);
        record();
        ASSERT_TRUE(screen.saved);
        const std::string undisturbed = readFile(screen.saved->url / model).value();
        const Eigen::Matrix4f place = screen.saved->scanInfo->transformToWorldMap;
        const auto extendable = screen.saved;

        open(std::make_unique<Wall>(), mode);
        SessionDriver driver(*controller, {.checksDisk = false});
        while (driver.step() != SessionDriver::Step::Ended) {}
        const fs::path inTheWay = controller->currentScan->url / model;
        fs::create_directories(inTheWay / "folder");
        driver.finish();
        EXPECT_FALSE(screen.saved);
        EXPECT_TRUE(screen.heard("The scan isn't saved"));
        EXPECT_TRUE(screen.heard("Your recording is kept: open it in Scans"));
        ASSERT_EQ(screen.actions.size(), 2u);
        const auto tryAgain = screen.actions[1].chosen;

        // Another mode, another scan, a look at another place; a new recording must wait.
        controller->scanModeSelected(mode == ScanMode::LowRes ? ScanMode::HighRes : ScanMode::LowRes);
        controller->setVoxelSize(0.02f);
        EXPECT_EQ(bool(controller->setMergeWithScan(extendable)), !points);
        controller->viewWillAppear();
        controller->toggleRecording(false);
        EXPECT_FALSE(controller->isRecording());

        fs::remove_all(inTheWay);
        tryAgain();
        settle();
        ASSERT_TRUE(screen.saved);
        EXPECT_EQ(readFile(screen.saved->url / model).value(), undisturbed) << int(mode);
        EXPECT_EQ(screen.saved->scanInfo->captureMode, mode);
        EXPECT_EQ(screen.saved->scanInfo->transformToWorldMap, place);
        controller->setVoxelSize(0.009f);
    }
}

TEST_F(Capture, WhatIsLeftForLaterIsFinishedLater) {
    open(std::make_unique<Wall>(), ScanMode::HighRes);
    SessionDriver driver(*controller, {.checksDisk = false});
    while (driver.step() != SessionDriver::Step::Ended) {}
    const fs::path folder = controller->currentScan->url, inTheWay = folder / "export.obj";
    fs::create_directories(inTheWay / "folder");
    driver.finish();
    EXPECT_FALSE(finishRecording(folder));   // it is still held
    EXPECT_FALSE(Scan::init(folder)->remove());
    screen.actions.at(0).chosen();   // "Later"
    controller.reset();
    EXPECT_EQ(interruptedRecordings(), std::vector{folder});
    EXPECT_FALSE(Scan::init(folder)->duplicate());
    auto finished = finishRecording(folder);
    ASSERT_TRUE(finished && finished->scan);
    EXPECT_GT(finished->scan->scanInfo->numFaces, 50);
    EXPECT_TRUE(interruptedRecordings().empty());
}

TEST_F(Capture, AnInterruptedProjectRecordingIsFinishedWhereTheProjectIsNow) {
    const fs::path project = documents.path() / "project", moved = documents.path() / "moved";
    fs::create_directories(project);
    open(std::make_unique<Wall>(), ScanMode::LowRes);
    controller->currentProject = project, controller->appCaptureMode = CaptureController::AppCaptureMode::captureNewProjectScan;
    SessionDriver driver(*controller, {.checksDisk = false});
    while (driver.step() != SessionDriver::Step::Ended) {}
    const fs::path folder = controller->currentScan->url;
    ASSERT_EQ(folder.parent_path(), project);
    fs::create_directories(folder / "export.obj" / "in the way");
    driver.finish();
    screen.actions.at(0).chosen();   // "Later"
    controller.reset();
    fs::rename(project, moved);
    const auto finished = finishRecording(moved / folder.filename());
    ASSERT_TRUE(finished && finished->scan);
    EXPECT_EQ(finished->scan->url, moved / folder.filename());
    EXPECT_GT(finished->scan->numFrameImages(), 0u);
}

TEST_F(Capture, OnlyAKnownPlaceCanBeExtended) {
    open(std::make_unique<Wall>(), ScanMode::LowRes);
    record();
    const auto scan = screen.saved;
    ASSERT_TRUE(scan);
    ASSERT_TRUE(controller->setMergeWithScan(scan));
    controller->endProjectCapture();   // whoever leaves takes no extension into the next capture
    EXPECT_FALSE(controller->mergeWithScan());
    const std::string map = readFile(scan->url / "world_map.arkit").value();
    for (const std::string& bytes : {std::string(), map.substr(0, 40), std::string(map.size(), 'x')}) {
        ASSERT_TRUE(writeFile(scan->url / "world_map.arkit", bytes));
        auto extended = controller->setMergeWithScan(scan);
        ASSERT_FALSE(extended);
        EXPECT_TRUE(extended.reason().starts_with("This scan can't be extended: ")) << extended.reason();
        EXPECT_FALSE(controller->mergeWithScan());
    }
}

TEST_F(Capture, ReplayGivesAllFramesOfAllRecordings) {
    open(ar::simulatedSource(walk("room", 4)), ScanMode::LowRes);
    record();
    const auto first = screen.saved;
    ASSERT_TRUE(first);
    open(ar::simulatedSource(walk("room", 4, 1)), ScanMode::LowRes, first);
    record();
    const auto extended = screen.saved;
    ASSERT_TRUE(extended);
    const size_t frames = extended->loadCameraFrames().size();
    ASSERT_GT(frames, first->loadCameraFrames().size() + 10);

    auto replay = ar::replayedSource(extended->url);
    ASSERT_TRUE(replay);
    open(std::move(*replay), ScanMode::LowRes);
    record();
    ASSERT_TRUE(screen.saved);
    EXPECT_EQ(screen.saved->loadCameraFrames().size(), frames);
    EXPECT_EQ(screen.saved->numFrameImages(), extended->numFrameImages());
    // Both halves of the room are there again.
    auto area = [](const Scan& scan) {
        SimpleObjMesh mesh;
        EXPECT_TRUE(simple_obj_load((scan.url / "export.obj").c_str(), mesh));
        std::set<std::array<int, 3>> cells;
        const Eigen::Matrix4f session = scan.scanInfo->transformToWorldMap.inverse();
        for (size_t i = 0; i < mesh.positions.size(); i += 3) {
            const Vector3f point = (session * Vector3f(&mesh.positions[i]).homogeneous()).head<3>() * 5;
            cells.insert({int(std::floor(point.x())), int(std::floor(point.y())), int(std::floor(point.z()))});
        }
        return float(cells.size());
    };
    EXPECT_NEAR(area(*screen.saved) / area(*extended), 1, 0.1f);
}

TEST_F(Capture, ObjectsComeWithoutTheirTableInReplaysToo) {
    // A scan has a photograph in every third record only: what can't be judged is left out.
    open(ar::simulatedSource(walk("table", 4)), ScanMode::LowRes);
    record();
    ASSERT_TRUE(screen.saved);
    auto replay = ar::replayedSource(screen.saved->url);
    ASSERT_TRUE(replay);
    open(std::move(*replay), ScanMode::HighRes);
    controller->setDepthMaskMode(DepthMaskModeSaliency);
    int pictures = 0;
    controller->engines.setSaliency([&](const Pixels8&) { return ++pictures, PixelsF(320, 320, 1, 1.f); });
    record();
    AppSettings::depthMaskMode.set(DepthMaskModeNone);
    ASSERT_TRUE(screen.saved);
    EXPECT_GT(pictures, 3);
    EXPECT_FALSE(screen.heard("Everything in view is captured"));
}

TEST_F(Capture, AReplayGivesTheSameScanEachTime) {
    open(ar::simulatedSource(walk("table", 3)), ScanMode::LowRes);
    record();
    ASSERT_TRUE(screen.saved);
    const fs::path recorded = screen.saved->url;
    for (ScanMode mode : {ScanMode::LowRes, ScanMode::HighRes}) {
        std::string first;
        for (int i = 0; i < 2; ++i) {
            auto replay = ar::replayedSource(recorded);
            ASSERT_TRUE(replay);
            open(std::move(*replay), mode);
            record();
            ASSERT_TRUE(screen.saved);
            const std::string mesh = readFile(screen.saved->url / "export.obj").value();
            EXPECT_TRUE(!i || mesh == first) << int(mode);
            first = mesh;
        }
        EXPECT_GT(first.size(), 10000u);
    }
}

TEST_F(Capture, DamagedReplaySavesWhatItHasAndTellsWhy) {
    open(ar::simulatedSource(walk("room", 5)), ScanMode::LowRes);
    record();
    const auto whole = screen.saved;
    ASSERT_TRUE(whole);
    const int64_t frames = int64_t(whole->loadCameraFrames().size());
    auto replay = [&] {
        auto source = ar::replayedSource(whole->url);
        EXPECT_TRUE(source);
        screen.said.clear();
        open(std::move(*source), ScanMode::LowRes);
        record();
    };
    ASSERT_TRUE(writeFile(whole->url / frameFileName("depth", 3, "png"), "x"));
    replay();
    ASSERT_TRUE(screen.saved);
    EXPECT_EQ(int64_t(screen.saved->loadCameraFrames().size()), frames - 1);
    EXPECT_EQ(controller->session->framesLeftOut(), 1u);
    EXPECT_FALSE(screen.heard("The scan is damaged"));
    for (int64_t i = 12; i < frames; ++i) ASSERT_TRUE(writeFile(whole->url / frameFileName("depth", i, "png"), "x"));
    replay();
    ASSERT_TRUE(screen.saved);
    EXPECT_EQ(screen.saved->loadCameraFrames().size(), 11u);
    EXPECT_TRUE(screen.heard("The scan is damaged"));

    CameraFrame absurd = whole->loadCameraFrames().front();
    absurd.intrinsics(0, 2) = 1e9f;
    for (int64_t i = 0; i < frames; ++i) ASSERT_TRUE(absurd.writeJSON(whole->url, i));
    EXPECT_FALSE(ar::replayedSource(whole->url));
}

TEST_F(Capture, EmptyRecordingLeavesNoFolder) {
    open(std::make_unique<Wall>(), ScanMode::LowRes);
    controller->toggleRecording(false);
    ASSERT_TRUE(controller->isRecording());
    controller->toggleRecording(false);
    settle();
    EXPECT_TRUE(screen.heard("Empty scan; no data saved."));
    EXPECT_TRUE(fs::is_empty(documents.path()));
}

TEST_F(Capture, WithoutAFolderNothingIsRecorded) {
    OutputFile blocker(documents.path() / "file");
    ASSERT_TRUE(blocker.commit());
    setDocumentsFolder(documents.path() / "file");
    open(std::make_unique<Wall>(), ScanMode::LowRes);
    controller->toggleRecording(false);
    EXPECT_FALSE(controller->isRecording());
    EXPECT_TRUE(screen.heard("Can't make a folder"));
}

TEST_F(Capture, NewAlignmentWaitsBesideTheOldOne) {
    const fs::path project = documents.path() / "project", place = project / "initial_align";
    fs::create_directories(place);
    ASSERT_TRUE(writeFile(place / "old", "old"));
    auto start = [&] {
        open(std::make_unique<Wall>(), ScanMode::LowRes);
        controller->currentProject = project, controller->appCaptureMode = CaptureController::AppCaptureMode::initialAlignmentToReference;
    };
    start();
    controller->toggleRecording(false);
    controller->toggleRecording(false);   // nothing recorded
    settle();
    EXPECT_TRUE(fs::exists(place / "old"));
    start();
    record();
    ASSERT_TRUE(screen.saved);
    EXPECT_EQ(screen.saved->url, project / ".initial_align");
    EXPECT_TRUE(fs::exists(place / "old"));
    EXPECT_EQ(controller->appCaptureMode, CaptureController::AppCaptureMode::normal);
}

TEST_F(Capture, WhatWasRecordedOutlivesItsProject) {
    const fs::path project = documents.path() / "project";
    fs::create_directories(project);
    open(ar::simulatedSource(walk("table", 2)), ScanMode::LowRes);
    controller->currentProject = project, controller->appCaptureMode = CaptureController::AppCaptureMode::captureNewProjectScan;
    controller->toggleRecording(false);
    ASSERT_TRUE(controller->isRecording());
    while (const ar::FramePtr frame = controller->session->next()) controller->processFrame(frame);
    controller->frameSaver.imageQueue.wait();
    fs::remove_all(project);
    controller->toggleRecording(false);
    settle();
    ASSERT_TRUE(screen.saved);
    EXPECT_EQ(screen.saved->url.parent_path(), documents.path());
    EXPECT_GT(screen.saved->scanInfo->numFaces, 0);
    EXPECT_TRUE(screen.heard("The project was deleted"));
    EXPECT_EQ(controller->appCaptureMode, CaptureController::AppCaptureMode::normal);
}

TEST(FrameSaver, KeepsFramesByTheSessionsClock) {
    struct Case {
        ScanMode mode;
        double imageInterval;
        int kept;
    };
    // 3 seconds, every second frame handled
    for (const Case& c : {Case{ScanMode::LowRes, 200, 16}, {ScanMode::LowRes, 500, 17}, {ScanMode::HighRes, 500, 6}, {ScanMode::LowRes, 100, 23}}) {
        ar::Session session(std::make_unique<Wall>(), 1);
        session.run({}, {});
        FrameSaver saver;
        saver.updateFrameIntervals(c.imageInterval);
        const auto recording = std::make_shared<Recording>();
        recording->mode = c.mode;
        saver.begin(recording);
        int kept = 0, number = 0;
        while (ar::FramePtr frame = session.next())
            if (number++ % 2 == 0) {
                saver.addVelocityPose(*frame);
                if (saver.shouldSaveFrame(*frame)) saver.saveFrame(frame, kept++, frame->time);
            }
        EXPECT_EQ(kept, c.kept) << int(c.mode) << " " << c.imageInterval;
        saver.imageQueue.wait();
        EXPECT_EQ(recording->frames[0].motionQuality, 1);
        EXPECT_NEAR(recording->frames[1].averageVelocity, 0.05, 0.01);
    }
}

TEST(FrameSaver, TellsNobodyOnceItIsGone) {
    for (const bool gone : {false, true}) {
        ar::Session session(std::make_unique<Wall>(), 1);
        session.run({}, {});
        const TemporaryFolder folder;
        const auto recording = std::make_shared<Recording>();
        recording->scan = Scan::create(folder.path());
        ASSERT_TRUE(recording->scan);
        fs::remove_all(recording->scan->url);   // nothing can be written
        const auto told = std::make_shared<int>(0);
        auto saver = std::make_unique<FrameSaver>();
        saver->writeFailed = [told](const std::string&) { ++*told; };
        saver->recording = recording;
        saver->saveFrame(session.next(), 0, 0);
        saver->imageQueue.wait();
        if (gone) saver.reset();
        MainQueue::shared().runDue();
        EXPECT_EQ(*told, gone ? 0 : 1);
    }
}

TEST(FrameSaver, EqualTimesGiveNoSpeed) {
    FrameSaver saver;
    ar::Frame frame;
    saver.addVelocityPose(frame);
    frame.worldFromCamera(0, 3) = 1;
    saver.addVelocityPose(frame);
    EXPECT_EQ(saver.averageVelocity(), 0);
}

TEST(LiveEngines, PointsOfTheGrid) {
    const auto grid = LiveEngines::makeGridPoints(1920, 1440);
    ASSERT_EQ(grid.size(), 35u * 26);
    EXPECT_NEAR(grid[34 + 35].x(), 1939.9f, 0.1f);
}

TEST(LiveEngines, PointsCoverThePictureOfEachSensor) {
    LiveEngines engines;
    engines.mode = ScanMode::PointCloud;
    for (int width : {1920, 640}) {
        ar::SimulatedWalk walk{.scene = ar::SimulatedScene::named("table")};
        walk.sensor.width = width, walk.sensor.height = width * 3 / 4;
        ar::Session session(ar::simulatedSource(walk));
        session.run({}, {});
        engines.allocateParticlesBuffer();
        engines.take(session.next());
        engines.finish();
        const auto points = engines.particles()->points();
        EXPECT_GT(std::count_if(points.begin(), points.end(), [](const auto& point) { return point.depth > 0; }), 700) << width;
    }
}
