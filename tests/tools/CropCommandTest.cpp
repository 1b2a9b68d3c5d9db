/*
 * Crops and transforms small hand-written walls through the command line and reads the results
 * back from the files. The first test follows one square through refusals, a cut and a move, each
 * step building on the file the last one left. The second compares rendered pictures from before
 * and after a transform.
 */
#include "app/storage/CameraFrame.h"
#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"
#include "core/geometry/ObjText.h"
#include "platform/preferences/Folders.h"
#include "tools/Command.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace fs = std::filesystem;

TEST(CropCommand, CutsMovesAndRefusesWithoutHarm) {
    TemporaryFolder documents;
    const fs::path scan = documents.path() / "wall", model = scan / "textured_output.obj";
    fs::create_directory(scan);
    const std::string square = "v 0 0 0\nv 2 0 0\nv 2 2 0\nv 0 2 0\n";
    ASSERT_TRUE(writeFile(scan / "export.obj", square + "f 1 2 3 4\n"));
    auto run = [&](std::vector<std::string> words) {
        words.insert(words.begin(), {"--documents", documents.path()});
        testing::internal::CaptureStdout();
        testing::internal::CaptureStderr();
        const int status = runCommandLine(std::move(words));
        testing::internal::GetCapturedStdout();
        const std::string complained = testing::internal::GetCapturedStderr();
        // Success and silence on stderr must go together, which each call of this helper checks
        // along with its own expectation.
        EXPECT_EQ(status == 0, complained.empty()) << complained;
        return status;
    };
    EXPECT_EQ(run({"crop", "wall", "--plane", "y=1"}), 1);   // not textured yet
    ASSERT_TRUE(writeFile(model, square + "vt 0 0\nvt 1 0\nvt 1 1\nvt 0 1\nf 1/1 2/2 3/3 4/4\n"));
    ASSERT_TRUE(writeJpeg(scan / "textured_output.jpg", Pixels8(8, 8, 3)));

    const std::string before = *readFile(model);
    // Each row is wrong in its own way: no shape, an unknown axis, too few numbers, a number that
    // is none, a negative radius, two shapes at once. The plane y=9 is well formed but misses the
    // square, whose y runs from 0 to 2.
    for (const std::vector<std::string>& senseless : std::vector<std::vector<std::string>>{
             {"crop", "wall"}, {"crop", "wall", "--plane", "w=1"}, {"crop", "wall", "--plane", "y=1", "--remove", "inside"}, {"crop", "wall", "--box", "1,2,3"},
             {"crop", "wall", "--box", "0,0,0,1,nan,1"}, {"crop", "wall", "--sphere", "0,0,0,-1"}, {"crop", "wall", "--plane", "y=1", "--sphere", "0,0,0,1"},
             {"crop", "wall", "--plane", "y=9"}, {"transform", "wall"}, {"transform", "wall", "--scale", "0"}})
        EXPECT_NE(run(senseless), 0) << senseless.back();
    EXPECT_EQ(*readFile(model), before);

    auto width = [&] {
        const SimpleObjMesh mesh = readObj(model)->mesh;
        float low = 1e9f, high = -1e9f;
        // Only x is looked at, as every third value of the flat positions, starting with the
        // first.
        for (size_t i = 0; i < mesh.positions.size(); i += 3) low = std::min(low, mesh.positions[i]), high = std::max(high, mesh.positions[i]);
        return high - low;
    };
    // The box of side 1 around (1, 1, 0) keeps x from 0.5 to 1.5; a quarter turn maps it onto
    // itself, so the width must be 1.
    EXPECT_EQ(run({"crop", "wall", "--box", "1,1,0,1,1,1,90"}), 0);
    EXPECT_FLOAT_EQ(width(), 1);
    EXPECT_EQ(run({"transform", "wall", "--scale", "0.01", "--turn", "z=45", "--move", "5,0,0", "--ground", "--centre"}), 0);
    // The side of 1 shrinks to 0.01, and turned by 45 degrees the square is as wide as its
    // diagonal, 0.01 × 1.414. Moving it changes no width.
    EXPECT_NEAR(width(), 0.01414f, 1e-5);
}

TEST(CropCommand, AMovedModelIsViewedAsBefore) {
    TemporaryFolder documents;
    const fs::path scan = documents.path() / "wall", png = documents.path() / "view.png";
    fs::create_directory(scan);
    // The four corners share one texture coordinate, so the whole wall has one colour whatever the
    // view.
    const std::string wall = "v -1 -1 -2\nv 1 -1 -2\nv 1 1 -2\nv -1 1 -2\nvt 0 0\nf 1/1 2/1 3/1 4/1\n";
    for (const char* name : {"export.obj", "textured_output.obj"}) ASSERT_TRUE(writeFile(scan / name, wall));
    ASSERT_TRUE(writeJpeg(scan / "textured_output.jpg", Pixels8(8, 8, 3)));
    ASSERT_TRUE(CameraFrame().writeJSON(scan, 0));
    auto blackSeen = [&] {
        EXPECT_EQ(runCommandLine({"view", scan, "--png", png, "--size", "400x300"}), 0);
        const Pixels8 picture = readImage(png).value();
        // This counts dark channel values, not pixels, so one black pixel adds several.
        return double(std::count_if(picture.data.begin(), picture.data.end(), [](uint8_t value) { return value < 60; }));
    };
    const double before = blackSeen();
    // Without a wall in the picture both counts could be 0 and the comparison below would pass for
    // nothing.
    EXPECT_GT(before, 10000);
    ASSERT_EQ(runCommandLine({"transform", scan, "--scale", "0.1", "--turn", "y=120", "--move", "5,0,0"}), 0);
    // The model became ten times smaller, turned and went elsewhere, yet may fill the picture only
    // 2 percent differently.
    EXPECT_NEAR(blackSeen(), before, before / 50);
}
