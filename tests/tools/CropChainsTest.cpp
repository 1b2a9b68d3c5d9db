/*
 * Runs command-line steps on a cropped sample scan, alone and in pairs, and checks that the sizes
 * told match the shown mesh and that no crop goes unless the user insists. A step goes from the
 * table to take, which calls run, judges its answer and measures with isCropped before and after.
 * The parameterised test spends its own step on one folder, then tries the whole table on fresh
 * copies of it, 10 × 10 ordered pairs. The words of the last complaint are shared through
 * complained, which the next run overwrites.
 */
#include "app/recording/SampleScan.h"
#include "app/storage/Crop.h"
#include "core/base/OutputFile.h"
#include "platform/preferences/Folders.h"
#include "tests/support/FolderContents.h"
#include "tools/Command.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;
using Words = std::vector<std::string>;

namespace {
struct Step {
    const char* name;
    Words words;
    bool keepsCrop = false;         ///< wherever it lies
    const char* declines = nullptr; ///< a word of its answer when nothing is left to do
};
// GoogleTest finds this by argument lookup, so it has to stay in the namespace of Step; failures
// then print the name instead of raw bytes.
void PrintTo(const Step& step, std::ostream* out) { *out << step.name; }

const Step steps[] = {
    {"Smooth", {"smooth", "--drop-texture"}, true},
    {"Simplify", {"simplify", "--keep", "0.7", "--drop-texture"}, true},
    {"Weld", {"weld", "--drop-texture"}, true},
    {"Texture", {"texture", "--preview"}},
    {"Level", {"level", "--tilt", "2,0"}, true},
    {"Refine", {"refine", "--voxel", "60"}},
    {"Process", {"process", "--preset", "custom", "--voxel", "60"}},
    {"Poses", {"poses", "--icp"}, true, "better"},
    {"DeleteTexture", {"revert", "--texture"}},
    {"Revert", {"revert"}},
};

/// A table whose poses wander off, cropped to its top.
class CropChains : public testing::TestWithParam<Step> {
protected:
    TemporaryFolder documents;
    std::string complained;

    // The folder setting outlives a test, while the temporary folder goes with the fixture, so the
    // setting is given back first.
    void TearDown() override { setDocumentsFolder({}); }

    bool run(const fs::path& scan, Words words) {
        // The scan goes in right behind the command, then the option in front of both: smooth
        // --drop-texture becomes --documents D smooth S --drop-texture.
        words.insert(words.begin() + 1, scan);
        words.insert(words.begin(), {"--documents", documents.path()});
        testing::internal::CaptureStdout();
        testing::internal::CaptureStderr();
        const int status = runCommandLine(std::move(words));
        testing::internal::GetCapturedStdout();
        complained = testing::internal::GetCapturedStderr();
        return status == 0;
    }

    /// Checks the sizes that are told against the vertices of the model that is shown, and tells by these whether it is cropped.
    static bool isCropped(const fs::path& folder) {
        // The scan is loaded anew on each call, so the check sees what the step left on disk.
        const auto scan = Scan::init(folder);
        const auto box = boxAroundModel(*scan);
        const auto model = EditedModel::shapeIn(*scan->meshURL());
        const auto& positions = model->mesh->mesh.positions;
        // Positions lie flat as x, y, z, so the map views them as one column per vertex without
        // copying; a product with an axis then gives each vertex's place along it.
        const Eigen::Map<const Eigen::Matrix3Xf> points(positions.data(), 3, long(positions.size() / 3));
        float longest = 0;
        for (const auto& [direction, told] : {box->widthAxis(), box->heightAxis(), box->lengthAxis()}) {
            const Eigen::RowVectorXf along = direction.transpose() * points;
            const float size = along.maxCoeff() - along.minCoeff();
            EXPECT_NEAR(told, size, 0.05f + 0.1f * size);
            longest = std::max(longest, size);
        }
        // The sphere of radius 0.7 leaves nothing longer than 1.4 in any direction, whereas the
        // test asserts that the whole table reaches 2 or more, so 2 parts the two cases.
        const bool cropped = longest < 2;
        EXPECT_EQ(carriesCrop(*scan->scanInfo, shownModel(*scan)), cropped);
        return cropped;
    }

    void take(const fs::path& scan, const Step& step) {
        SCOPED_TRACE(step.name);
        const bool wasCropped = isCropped(scan);
        const auto before = contentsOf(scan);
        const bool done = run(scan, step.words), refused = !done && complained.find("--anyway") != std::string::npos;
        // A step that fails for whatever reason, a refusal included, must leave the folder as it
        // was.
        if (!done) { EXPECT_TRUE(contentsOf(scan) == before); }
        Words anyway = step.words;
        anyway.push_back("--anyway");
        // This has to be read before the second run below, which replaces the complaint.
        const bool declined = step.declines && complained.find(step.declines) != std::string::npos;
        EXPECT_TRUE(refused ? run(scan, anyway) : done || declined) << complained;
        const bool cropped = isCropped(scan);
        if (step.keepsCrop) { EXPECT_EQ(cropped, wasCropped); }
        // Both directions count: a step that loses the crop must have refused at first, and one
        // that keeps it must not have asked.
        if (wasCropped) { EXPECT_EQ(refused, !cropped) << "only what takes the crop away refuses first"; }
    }
};
}

TEST_P(CropChains, SizesStayTrueAndNoCropGoesUnasked) {
    const fs::path first = documents.path() / "first", second = documents.path() / "second";
    SampleScan sample = SampleScan::small("table");
    sample.frames = 18, sample.photographEvery = 1, sample.meshSpacing = 0.06f;
    sample.sensor.width = 160, sample.sensor.height = 120, sample.sensor.depthWidth = 128, sample.sensor.depthHeight = 96;
    // The drift gives the step that corrects poses something to improve; line by line the rest
    // only keeps the sample small.
    sample.drift = 0.03f, sample.driftAngle = 3;
    ASSERT_TRUE(sample.write(first));
    const auto scan = Scan::init(first);
    // The box is taken from the captured shape before the crop, so the later steps must keep its
    // told sizes true themselves.
    scan->scanInfo->userOBB = shapeOf(*scan, ScanModel::Captured)->leastBox();
    ASSERT_TRUE(scan->saveScanInfo());
    ASSERT_TRUE(run(first, {"texture", "--preview"})) << complained;
    ASSERT_FALSE(isCropped(first));
    ASSERT_TRUE(run(first, {"crop", "--sphere", "0,0.4,0,0.7", "--remove", "outside"})) << complained;
    ASSERT_TRUE(isCropped(first));

    take(first, GetParam());
    // A step that may decline has to do its work this first time, or the pairs below would never
    // start from corrected poses.
    if (GetParam().declines) { EXPECT_TRUE(fs::exists(first / "optimized_poses")); }
    for (const Step& step : steps) {
        SCOPED_TRACE(std::string("after ") + GetParam().name);
        // Each second step starts from the same state, since whatever the one before did is thrown
        // away with its copy.
        fs::remove_all(second);
        fs::copy(first, second, fs::copy_options::recursive);
        take(second, step);
    }
}

TEST_F(CropChains, WhatCantBeDoneIsntAskedAbout) {
    const fs::path scan = documents.path() / "scan";
    ASSERT_TRUE(SampleScan::small("table").write(scan));
    ASSERT_TRUE(run(scan, {"texture", "--preview"}) && run(scan, {"crop", "--sphere", "0,0.4,0,0.7", "--remove", "outside"})) << complained;
    fs::remove(scan / "export.obj");   // the front camera captures none
    // With the captured mesh gone there is nothing to go back to, so a plain failure is right;
    // naming --anyway would promise something that insisting can't bring.
    for (const Words& words : {Words{"revert"}, Words{"revert", "--texture"}}) {
        EXPECT_FALSE(run(scan, words));
        EXPECT_EQ(complained.find("--anyway"), std::string::npos) << complained;
    }
}

INSTANTIATE_TEST_SUITE_P(AfterACrop, CropChains, testing::ValuesIn(steps), [](const auto& one) { return one.param.name; });
