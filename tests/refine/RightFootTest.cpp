/*
 * Measures the right foot in sample scans written to a temporary folder, then takes files away to
 * see which sources the measurement can do without and which reason it gives when it fails.
 */
#include "app/refine/RightFoot.h"

#include "app/recording/SampleScan.h"
#include "core/base/OutputFile.h"
#include "tests/support/FolderContents.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {
constexpr double trueLength = 0.2645;   // metres, of the foot in the scene

// Photographs every frame. The check of write is an EXPECT because an ASSERT can't be used in a
// function that returns a value.
std::shared_ptr<Scan> scanOf(const std::string& scene, const fs::path& folder, float meshSpacing = 0.045f) {
    SampleScan sample = SampleScan::small(scene);
    sample.photographEvery = 1;
    sample.meshSpacing = meshSpacing;
    EXPECT_TRUE(sample.write(folder));
    return Scan::init(folder);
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
    // Measuring must leave the scan's folder as it was, file for file.
    EXPECT_EQ(contentsOf(folder.path()), before);

    for (const auto& entry : fs::directory_iterator(folder.path()))
        if (entry.path().filename().string().starts_with("depth_")) fs::remove(entry);
    // With the depth gone and one photograph unreadable, the mesh and the other photographs must
    // still give the length to 5 mm.
    ASSERT_TRUE(writeFile(folder.path() / "frame_00003.jpg", "no picture"));
    const auto byMesh = findRightFoot(*scan);
    ASSERT_TRUE(byMesh) << byMesh.reason();
    EXPECT_NEAR(byMesh->length(), trueLength, 0.005);

    fs::remove(folder.path() / "export.obj");
    EXPECT_EQ(findRightFoot(*scan).reason(), "The scan has neither depth nor a mesh");
    for (const auto& entry : fs::directory_iterator(folder.path()))
        if (entry.path().extension() == ".jpg") fs::remove(entry);
    // Depth and mesh are missing here as well, so the lack of photographs is reported first.
    EXPECT_EQ(findRightFoot(*scan).reason(), "The scan has no photographs");
}

TEST(RightFoot, ThatWasSeenFromOneSideOnlyIsntMeasured) {
    TemporaryFolder folder;
    const auto scan = scanOf("foot", folder.path());
    // Leaves the first four photographs and their depth, numbers 0 to 3, which show the foot from
    // one side. The mesh stays whole, yet the length must be refused rather than guessed from it.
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

TEST(RightFoot, ARoomHasNone) {
    TemporaryFolder folder;
    const auto found = findRightFoot(*scanOf("room", folder.path()));
    ASSERT_FALSE(found);
    EXPECT_EQ(found.reason(), "No right foot found");
}
