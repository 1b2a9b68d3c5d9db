#include "app/refine/RightFoot.h"

#include "app/recording/SampleScan.h"
#include "app/refine/OptimizePoses.h"
#include "app/refine/PhotoPoses.h"
#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"
#include "tests/support/FolderContents.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {
constexpr double trueLength = 0.2645;   // metres, of the foot in the scene

std::shared_ptr<Scan> scanOf(const std::string& scene, const fs::path& folder, float meshSpacing = 0.045f) {
    SampleScan sample = SampleScan::small(scene);
    sample.photographEvery = 1;
    sample.meshSpacing = meshSpacing;
    EXPECT_TRUE(sample.write(folder));
    return Scan::init(folder);
}

template <class T>
Pixels<T> mirrored(Pixels<T> picture) {
    for (int y = 0; y < picture.height; ++y)
        for (int x = 0; x < picture.width / 2; ++x)
            for (int c = 0; c < picture.channels; ++c) std::swap(picture.at(x, y, c), picture.at(picture.width - 1 - x, y, c));
    return picture;
}

/// The same scan behind a mirror, without its mesh.
void mirror(const Scan& scan) {
    std::vector<CameraFrame> frames = scan.loadCameraFrames();
    const Eigen::Matrix4f flip = Eigen::Vector4f(-1, 1, 1, 1).asDiagonal();
    for (CameraFrame& frame : frames) {
        const auto file = [&](const char* kind, const char* ending) { return scan.url / frameFileName(kind, frame.frame_index, ending); };
        const Pixels8 photograph = *readImage(file("frame", "jpg"));
        ASSERT_TRUE(writeJpeg(file("frame", "jpg"), mirrored(photograph), 95));
        ASSERT_TRUE(writePng(file("depth", "png"), mirrored(*readImage16(file("depth", "png")))));
        if (auto confidence = readImage(file("conf", "png"), 1)) {
            ASSERT_TRUE(writePng(file("conf", "png"), mirrored(*confidence)));
        }
        frame.cameraPoseARFrame = flip * frame.cameraPoseARFrame * flip;
        frame.intrinsics(0, 2) = float(photograph.width) - frame.intrinsics(0, 2);
        frame.projectionMatrix(0, 2) *= -1;
    }
    ASSERT_TRUE(saveCameraFrames(scan.url, frames));
    fs::remove(scan.url / "export.obj");
}
}

TEST(RightFoot, IsMeasuredByDepthOrByTheMeshAlone) {
    TemporaryFolder folder;
    const auto scan = scanOf("foot", folder.path(), 0.015f);
    const auto before = contentsOf(folder.path());
    const auto found = findRightFoot(*scan);
    ASSERT_TRUE(found) << found.reason();
    EXPECT_NEAR(found->length(), trueLength, 0.005);
    EXPECT_GT(found->toes().z() - found->heel().z(), 0.25) << "as the foot stands in its scene";
    EXPECT_EQ(contentsOf(folder.path()), before);

    for (const auto& entry : fs::directory_iterator(folder.path()))
        if (entry.path().filename().string().starts_with("depth_")) fs::remove(entry);
    ASSERT_TRUE(writeFile(folder.path() / "frame_00003.jpg", "no picture"));
    const auto byMesh = findRightFoot(*scan);
    ASSERT_TRUE(byMesh) << byMesh.reason();
    EXPECT_NEAR(byMesh->length(), trueLength, 0.005);

    fs::remove(folder.path() / "export.obj");
    EXPECT_EQ(findRightFoot(*scan).reason(), "The scan has neither depth nor a mesh");
    for (const auto& entry : fs::directory_iterator(folder.path()))
        if (entry.path().extension() == ".jpg") fs::remove(entry);
    EXPECT_EQ(findRightFoot(*scan).reason(), "The scan has no photographs");
}

TEST(RightFoot, IsMeasuredWithThePosesInUse) {
    TemporaryFolder folder;
    SampleScan sample = SampleScan::small("foot");
    sample.photographEvery = 1, sample.jump = 0.03f;
    sample.sensor.width = 960, sample.sensor.height = 720;
    ASSERT_TRUE(sample.write(folder.path()));
    const auto scan = Scan::init(folder.path());
    for (const bool byPhotographs : {true, false}) {
        ASSERT_TRUE(byPhotographs ? bool(findPhotoPoses(*scan)) : removePhotoPoses(*scan) && optimizePoses(*scan, PoseMethod::Depth, false));
        const auto found = findRightFoot(*scan);
        ASSERT_TRUE(found) << found.reason();
        EXPECT_NEAR(found->length(), trueLength, 0.005) << byPhotographs;
    }
}

TEST(RightFoot, ThatWasSeenFromOneSideOnlyIsntMeasured) {
    TemporaryFolder folder;
    const auto scan = scanOf("foot", folder.path());
    for (int i = 4; i < 24; ++i)
        for (const char* name : {"frame_%05d.jpg", "depth_%05d.png"}) {
            char file[32];
            std::snprintf(file, sizeof file, name, i);
            fs::remove(folder.path() / file);
        }
    const auto found = findRightFoot(*scan);
    ASSERT_FALSE(found) << found->length();
    EXPECT_EQ(found.reason(), "The right foot's heel wasn't seen. Scan the foot from all sides");
}

TEST(RightFoot, ALeftOneIsNamed) {
    TemporaryFolder folder;
    const auto scan = scanOf("foot", folder.path());
    mirror(*scan);
    const auto found = findRightFoot(*scan);
    ASSERT_FALSE(found) << found->length();
    EXPECT_EQ(found.reason(), "This is a left foot. Only right ones can be measured");
}

TEST(RightFoot, ARoomHasNone) {
    TemporaryFolder folder;
    const auto found = findRightFoot(*scanOf("room", folder.path()));
    ASSERT_FALSE(found);
    EXPECT_EQ(found.reason(), "No right foot found");
}
