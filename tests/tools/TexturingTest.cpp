#include "app/recording/SampleScan.h"
#include "core/base/OutputFile.h"
#include "core/tex/QuickTexture.h"
#include "core/tex/texture_mesh.h"
#include "platform/preferences/Folders.h"
#include "tests/support/CapturedColours.h"
#include "tests/support/TextureCheck.h"
#include "tools/Command.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {
// A scan as people make them: the exposure changes all the time, some photographs are blurred, one file is broken.
void writeDifficultScan(SampleScan sample, const fs::path& folder) {
    sample.sensor.exposureSwing = 0.3f;
    ASSERT_TRUE(sample.write(folder));
    auto scene = ar::SimulatedScene::named(sample.scene, sample.light);
    auto blurred = sample.sensor;
    blurred.motionBlur = 0.1f;
    const ar::SimulatedSensor sensor(scene, blurred);
    for (int i = 0; i < sample.frames; i += 20 * sample.photographEvery) {
        double time = scene->pathSeconds() / sample.frames * i;
        Eigen::Matrix4f pose = scene->handheldPose(time), end = scene->handheldPose(time + 0.5);
        ASSERT_TRUE(writeJpeg(folder / frameFileName("frame", i, "jpg"), sensor.colour(pose, uint32_t(i), &end), 80));
        fs::path record = folder / frameFileName("frame", i, "json");
        std::string text = *readFile(record);
        size_t at = text.find("\"motionQuality\"");
        ASSERT_NE(at, std::string::npos);
        at = text.find(':', at) + 1;
        ASSERT_TRUE(writeFile(record, text.replace(at, text.find_first_of(",}\n", at) - at, "0.2")));
    }
    fs::path broken = folder / frameFileName("frame", sample.photographEvery, "jpg");
    std::string bytes = *readFile(broken);
    ASSERT_TRUE(writeFile(broken, std::string_view(bytes).substr(0, bytes.size() / 3)));
}
}

TEST(Texturing, ShowsTheTrueColoursOfADifficultScan) {
    SampleScan sample = SampleScan::small("table");
    sample.frames = 40, sample.photographEvery = 1;
    sample.sensor.width = 640, sample.sensor.height = 480;
    TemporaryFolder temporary;
    const std::string folder = temporary.path(), mesh = folder + "/export.obj";
    writeDifficultScan(sample, folder);
    auto scene = ar::SimulatedScene::named(sample.scene, sample.light);
    auto truth = [&](const Eigen::Vector3f& p) { return Eigen::Vector3f(255 * scene->colour(p)); };
    struct Way {
        const char* name;
        SaveAnchorReturnInfo (*run)(const std::string& mesh, const std::string& folder, const Job& job);
        float error, seamStep;  // at most
    };
    const Way ways[] = {
        {"full", [](const auto& mesh, const auto& folder, const Job& job) { return texture_mesh(mesh, folder, folder, folder, 0, job); }, 11, 6},
        {"quick", [](const auto& mesh, const auto& folder, const Job& job) { return quick_texture_mesh_full(mesh, folder, folder, job); }, 11, 2},
        {"preview", [](const auto& mesh, const auto& folder, const Job& job) { return quick_texture_mesh(mesh, folder, folder, job); }, 12, 7},
    };
    for (const Way& way : ways) {
        SCOPED_TRACE(way.name);
        Job job;
        ASSERT_EQ(way.run(mesh, folder, job).success, 1) << job.reason();
        auto check = TextureCheck::of(folder, truth);
        EXPECT_GT(check.faces, 25000u);
        EXPECT_LT(check.error, way.error);
        EXPECT_LT(check.seamStep, way.seamStep);
        EXPECT_LT(check.black, 1e-4f);
        RecordProperty(way.name, std::to_string(check.error) + " " + std::to_string(check.seamStep));
    }
}

// Exposure and white balance wander from wall to wall, and the corners of every photograph are dark.
TEST(Texturing, ARoomLooksTheSameInDriftingLight) {
    float steady[2] = {};
    for (bool drifting : {false, true}) {
        TemporaryFolder documents;
        std::vector<std::string> words{"--documents", documents.path(), "capture", "--scene", "room", "--seconds", "6"};
        if (drifting) words.push_back("--drifting");
        ASSERT_EQ(runCommandLine(words), 0);
        setDocumentsFolder({});
        const auto scan = Scan::init(fs::directory_iterator(documents.path())->path());
        ASSERT_TRUE(scan);
        const std::string folder = scan->url, mesh = folder + "/export.obj";
        const auto truth = capturedColours(*scan);
        for (bool quick : {false, true}) {
            ASSERT_EQ((quick ? quick_texture_mesh_full(mesh, folder, folder) : texture_mesh(mesh, folder, folder, folder, 0)).success, 1);
            const float found = TextureCheck::of(folder, truth).unevenness;
            if (drifting) EXPECT_LT(found, steady[quick] + 1.5f) << quick;
            else steady[quick] = found;
            RecordProperty(std::string(quick ? "quick" : "full") + (drifting ? " drifting" : ""), std::to_string(found));
        }
    }
}

// A mesh with the noise and the rounded edges of a capture, between furniture that hides what is behind it.
TEST(Texturing, ACapturedRoomHasNoCastsStepsOrBlackSpotsWhateverTheOptions) {
    TemporaryFolder documents;
    ASSERT_EQ(runCommandLine({"--documents", documents.path(), "capture", "--scene", "room", "--seconds", "6"}), 0);
    setDocumentsFolder({});
    auto scan = Scan::init(fs::directory_iterator(documents.path())->path());
    ASSERT_TRUE(scan);
    const std::string folder = scan->url, mesh = folder + "/export.obj";
    const auto truth = capturedColours(*scan);
    auto check = [&](const std::string& name, const SaveAnchorReturnInfo& made, float error, float seamStep, float wrong) {
        SCOPED_TRACE(name);
        ASSERT_EQ(made.success, 1);
        auto found = TextureCheck::of(folder, truth);
        EXPECT_LT(found.error, error);
        EXPECT_LT(found.seamStep, seamStep);
        EXPECT_LT(found.wrong, wrong);
        EXPECT_LT(found.black, 6e-4f);   // a few spots more or less from capture to capture; the fault made 2e-3
        RecordProperty(name, std::to_string(found.error) + " " + std::to_string(found.seamStep) + " " + std::to_string(found.wrong));
    };
    check("preview", quick_texture_mesh(mesh, folder, folder), 17, 12, 0.12f);
    // The rims of a live mesh reach up to a voxel beyond the things, where photographs show what lies behind: so much is wrong at best.
    check("quick", quick_texture_mesh_full(mesh, folder, folder), 11.5f, 2.2f, 0.06f);
    for (uint32_t leveling : {0u, uint32_t(tex::TEXTURING_LOCAL_SEAM_LEVELING)})
        for (uint32_t gamma : {0u, uint32_t(tex::TEXTURING_GAMMA_CORRECTION)})
            check("full " + std::to_string(leveling | gamma), texture_mesh(mesh, folder, folder, folder, leveling | gamma), 9, leveling ? 3.3f : 5.6f, 0.048f);
}
