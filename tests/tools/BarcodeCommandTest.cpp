/*
 * Checks that the barcode command finds a code in a scan's photographs and stores it, and that a
 * failed search leaves a stored code alone. Each test gets a small scan in a temporary folder and
 * adds rendered pictures of a simulated scene, with or without the card in view. The stored code
 * is read back from disk, so the tests see what the command saved and not an object in memory.
 */
#include "app/storage/Scan.h"
#include "core/base/OutputFile.h"
#include "platform/ar/simulated/SimulatedSensor.h"
#include "tools/Command.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {
struct BarcodeCommand : testing::Test {
    TemporaryFolder folder;
    // Must stay below `folder`, since members are initialized in the order of their declaration.
    fs::path scan = folder.path() / "scan";

    BarcodeCommand() {
        fs::create_directory(scan);
        EXPECT_TRUE(writeFile(scan / "export.obj", "v 0 0 0\nv 1 0 0\nv 0 0 1\nf 1 2 3\n"));
        auto made = Scan::init(scan);
        // The tests reach through `scanInfo` without checking it, so it has to exist on disk from
        // the start.
        made->scanInfo.emplace();
        EXPECT_TRUE(made->saveScanInfo());
    }
    /// The floor in front of the foot, from above; the card lies half a metre ahead.
    void photograph(const std::string& name, float z) const {
        Eigen::Matrix4f pose = Eigen::Matrix4f::Identity();
        // The third column, which points backwards from the camera, is straight up: the camera
        // looks straight down.
        pose.topLeftCorner<3, 3>() << 1, 0, 0, 0, 0, 1, 0, -1, 0;
        pose.block<3, 1>(0, 3) = Eigen::Vector3f(0.08f, 0.7f, z);
        const auto scene = ar::SimulatedScene::named("foot", ar::SimulatedScene::Light::Plain);
        EXPECT_TRUE(writeJpeg(scan / name, ar::SimulatedSensor(scene, {.width = 800, .height = 600}).colour(pose)));
    }
    std::optional<std::string> code() const { return Scan::init(scan)->scanInfo->meta_code; }
};
}

TEST_F(BarcodeCommand, KeepsTheCodeThatTheScansPhotographsShow) {
    EXPECT_EQ(runCommandLine({"barcode", scan}), 1) << "no photographs";
    photograph("frame_00000.jpg", -0.9f);
    EXPECT_EQ(runCommandLine({"barcode", scan}), 1) << "only floor";
    EXPECT_FALSE(code());
    photograph("frame_00001.jpg", 0.42f);
    // An unreadable file after the good one must not make the command fail.
    ASSERT_TRUE(writeFile(scan / "frame_00002.jpg", "no picture"));
    EXPECT_EQ(runCommandLine({"barcode", scan}), 0);
    EXPECT_EQ(code(), "CARD 0042");
}

TEST_F(BarcodeCommand, APictureWithoutACodeTakesNothingAway) {
    photograph("card.jpg", 0.42f);
    photograph("floor.jpg", -0.9f);
    // The first 300 bytes keep the beginning of a real JPEG, unlike a file that is no picture at
    // all.
    ASSERT_TRUE(writeFile(scan / "damaged.jpg", readFile(scan / "card.jpg")->substr(0, 300)));
    // A code that is already there shows whether the failures below overwrite it.
    auto typed = Scan::init(scan);
    typed->scanInfo->meta_code = "typed";
    ASSERT_TRUE(typed->saveScanInfo());
    for (const char* file : {"floor.jpg", "damaged.jpg", "missing.jpg", "export.obj"}) EXPECT_EQ(runCommandLine({"barcode", scan, "--image", scan / file}), 1) << file;
    EXPECT_EQ(code(), "typed");

    testing::internal::CaptureStdout();
    EXPECT_EQ(runCommandLine({"barcode", scan, "--image", scan / "card.jpg"}), 0);
    // The message also names the code that was replaced, so the user can restore it.
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "The scan's code is \"CARD 0042\", in place of \"typed\".\n");
    EXPECT_EQ(code(), "CARD 0042");
}
