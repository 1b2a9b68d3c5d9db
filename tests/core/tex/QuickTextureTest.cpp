#include "core/tex/QuickTexture.h"

#include "core/base/OutputFile.h"
#include "tests/support/PaintedRoom.h"
#include "tests/support/TextureCheck.h"

#include <cmath>
#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {
void saveScan(const fs::path& folder, int frames, int brokenFrame = -1) {
    for (int i = 0; i < frames; ++i) {
        auto camera = painted_room::cameraAt(float(i) / float(frames), 480, 360);
        float exposure = 1 + 0.25f * std::sin(2.4f * float(i));
        painted_room::saveFrame(folder, i, camera, painted_room::photograph(camera, exposure));
    }
    if (brokenFrame < 0) return;
    char name[32];
    std::snprintf(name, sizeof name, "frame_%05d.jpg", brokenFrame);
    auto bytes = readFile(folder / name);
    ASSERT_TRUE(bytes && writeFile(folder / name, std::string_view(*bytes).substr(0, bytes->size() / 2)));
}
}

TEST(QuickTexture, ShowsTheRoomsColours) {
    TemporaryFolder folder;
    painted_room::saveMesh(folder.path(), painted_room::mesh(0.05f));
    saveScan(folder.path(), 40, 7);
    std::string scan = folder.path(), mesh = scan + "/export.obj";
    for (auto run : {quick_texture_mesh_full, quick_texture_mesh}) {
        auto info = run(mesh, scan, scan, {}, {});
        ASSERT_EQ(info.success, 1);
        EXPECT_EQ(info.numVerts, 3 * info.numFaces);
        auto check = TextureCheck::of(folder.path(), painted_room::colourAt);
        EXPECT_LT(check.error, 5);
        EXPECT_EQ(check.black, 0);
    }
}

TEST(QuickTexture, AFailureKeepsTheEarlierModel) {
    TemporaryFolder folder;
    std::string scan = folder.path(), mesh = scan + "/export.obj", obj = scan + "/textured_output.obj";
    ASSERT_TRUE(writeFile(obj, "earlier"));
    painted_room::saveMesh(folder.path(), painted_room::mesh(1));
    auto fails = [&](const std::string& meshPath) {
        Job job;
        EXPECT_EQ(quick_texture_mesh_full(meshPath, scan, scan, job).success, 0);
        EXPECT_FALSE(job.reason().empty());
        EXPECT_EQ(*readFile(obj), "earlier");
    };
    fails(mesh);  // no photographs
    saveScan(folder.path(), 1);
    fails(scan + "/missing.obj");
    ASSERT_TRUE(writeFile(scan + "/away.obj", "v 9 9 9\nv 9 8 9\nv 8 9 9\nf 1 2 3\n"));
    fails(scan + "/away.obj");  // nothing sees it
}
