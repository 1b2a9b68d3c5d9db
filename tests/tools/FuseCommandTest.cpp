/*
 * Fuses the depth images of a simulated table and measures the mesh against the very scene they
 * were made from. Both engines must come close, and a run that finds no surface must keep the
 * earlier mesh.
 */
#include "app/recording/SampleScan.h"
#include "core/base/OutputFile.h"
#include "core/geometry/ObjText.h"
#include "tools/Command.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

namespace {
int run(std::vector<std::string> words) {
    words.insert(words.begin(), "fuse");
    return runCommandLine(std::move(words));
}
}

TEST(FuseCommand, TurnsSavedDepthIntoTheTrueSurface) {
    TemporaryFolder folder;
    const std::string scan = folder.path() / "scan", mesh = folder.path() / "mesh.obj";
    SampleScan sample = SampleScan::small("table");   // with the default offset
    sample.frames = 60;
    ASSERT_TRUE(sample.write(scan));
    // One unreadable image among sixty must not stop the fusion.
    ASSERT_TRUE(writeFile(scan + "/depth_00007.png", "damaged"));

    EXPECT_EQ(run({scan}), 2);
    EXPECT_EQ(run({scan, "--out", "/nowhere/mesh.obj"}), 1);
    const auto scene = ar::SimulatedScene::named("table", ar::SimulatedScene::Light::Plain);
    for (const char* engine : {"", "--dense"}) {
        SCOPED_TRACE(engine);
        std::vector<std::string> words{scan, "--out", mesh, "--set", "maxDepthRange=4"};
        if (*engine) words.push_back(engine);
        ASSERT_EQ(run(words), 0);
        const SimpleObjMesh fused = readObj(mesh)->mesh;
        // A tiny patch could lie close to the surface as well, so the mesh must be large before
        // its error counts.
        ASSERT_GT(fused.numFaces(), 100000u);
        std::vector<float> errors;
        for (size_t i = 0; i < fused.positions.size(); i += 3)
            errors.push_back(std::abs(scene->distance(Eigen::Vector3f::Map(&fused.positions[i]))));
        // Only the median is needed, so a partial sort does; a few stray vertices can't move it
        // much.
        std::nth_element(errors.begin(), errors.begin() + long(errors.size() / 2), errors.end());
        EXPECT_LT(errors[errors.size() / 2], *engine ? 0.0054f : 0.002f);
    }

    const std::string before = *readFile(mesh);
    // The mesh at this path is the one from the dense run, and it must survive byte for byte.
    EXPECT_EQ(run({scan, "--out", mesh, "--set", "maxDepthRange=0.1"}), 1);   // no surface is that near
    EXPECT_EQ(*readFile(mesh), before);
}
