/*
 * Damages ten files of a sample scan, each belonging to another frame, and runs the commands that
 * read frames on what is left. Each run must succeed, write its result and name on stderr exactly
 * how many frames it did without. The damage is done once and shared by all runs, so the counts
 * differ only by which kinds of file a command needs: 8 is the seven records and the depth image,
 * 9 the records and the two photographs, 10 all of them.
 */
#include "app/recording/SampleScan.h"
#include "core/base/Json.h"
#include "core/base/OutputFile.h"
#include "core/geometry/SimpleObjMesh.h"
#include "tools/Command.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;
using nlohmann::json;

// Whatever happened to some of its files, every command makes its result from the rest and tells what it left out.
TEST(DamagedScan, EveryCommandGoesOnWithTheRest) {
    TemporaryFolder folder;
    const fs::path scan = folder.path() / "scan";
    SampleScan sample = SampleScan::small("table");
    // A photograph for each frame lets any frame number below stand for a record, a photograph or
    // a depth image.
    sample.frames = 40, sample.photographEvery = 1;
    ASSERT_TRUE(sample.write(scan));

    auto file = [&](const char* kind, int64_t frame, const char* ending) { return scan / frameFileName(kind, frame, ending); };
    // One value is exchanged in a record that otherwise stays valid, so the parser accepts it and
    // the value itself has to be judged.
    auto edit = [&](int64_t frame, const char* key, const json& value) {
        json record = readJson(file("frame", frame, "json")).value();
        record[key] = value;
        ASSERT_TRUE(writeFile(file("frame", frame, "json"), record.dump()));
    };
    // Half a file keeps its proper beginning, so looking at the first bytes isn't enough to find
    // it out.
    auto cut = [&](const fs::path& path) {
        const std::string bytes = readFile(path).value();
        ASSERT_TRUE(writeFile(path, std::string_view(bytes).substr(0, bytes.size() / 2)));
    };
    // Seven records,
    cut(file("frame", 1, "json"));
    // The brackets are 200,000 levels deep and never close, which would exhaust the stack of a
    // parser that calls itself for each level.
    ASSERT_TRUE(writeFile(file("frame", 3, "json"), std::string(200'000, '[')));
    edit(5, "intrinsics", {0.001, 0, 240, 0, 0.001, 180, 0, 0, 1});
    edit(7, "intrinsics", {1e-20, 0, 240, 0, 1e-20, 180, 0, 0, 1});
    // In this row-major matrix the fourth value is the shift along x; it is finite, but far beyond
    // any scene.
    edit(9, "cameraPoseARFrame", {1, 0, 0, 1e30, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1});
    // A matrix of zeros has no inverse, though each of its values is an ordinary number.
    edit(11, "cameraPoseARFrame", {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
    edit(13, "projectionMatrix", "none");
    // two photographs and a depth image.
    ASSERT_TRUE(writeJpeg(file("frame", 15, "jpg"), Pixels8(64, 48, 3)));
    ASSERT_TRUE(writeFile(file("frame", 17, "jpg"), "damaged"));
    cut(file("depth", 19, "png"));

    const std::string name = scan, mesh = folder.path() / "mesh.obj", out = folder.path() / "out";
    struct Run {
        std::vector<std::string> words;
        fs::path result;
        const char* told;
    };
    const Run runs[] = {
        {{"fuse", name, "--out", mesh}, mesh, "8 of 40 frames left out"},
        {{"inspect", name, "--out", out}, out + "/rgb_OV_cpu.png", "8 of 40 frames left out"},
        {{"cloud", name}, scan / "points.ply", "10 of 40 frames left out"},
        {{"refine", name, "--voxel", "20"}, scan / "export_refined.obj", "8 of 40 frames left out"},
        {{"texture", name, "--quick"}, scan / "textured_output.obj", "9 of 40 frames left out"},
        {{"texture", name, "--json"}, scan / "textured_output.obj", "9 of 40 frames left out"},
    };
    for (const Run& run : runs) {
        SCOPED_TRACE(run.words[0]);
        // Two runs write the same file, so an old result must go first, or its existence would
        // prove nothing.
        fs::remove(run.result);
        testing::internal::CaptureStderr();
        testing::internal::CaptureStdout();
        const int status = runCommandLine(run.words);
        const std::string printed = testing::internal::GetCapturedStdout();
        const std::string told = testing::internal::GetCapturedStderr();
        EXPECT_EQ(status, 0) << told;
        // The whole of stderr is compared, so a second message or a repeated one fails too.
        EXPECT_EQ(told, std::string(run.told) + "\n");
        EXPECT_TRUE(fs::exists(run.result));
        if (run.words.back() != "--json") continue;
        // With --json the same sentence stands in the printed notes as well, without the line
        // break.
        EXPECT_EQ(json::parse(printed)["notes"], json::array({run.told}));
    }
}
