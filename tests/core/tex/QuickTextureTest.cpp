/*
 * Checks vertex projection and the two quick texturing functions against a painted room whose
 * colour is known at every point. Scans are written to a temporary folder as frames beside
 * export.obj, and the result is read back from the same folder. Besides the colours, the tests
 * hold the texture's width to a limit and make sure that a failure leaves an earlier model alone.
 */
#include "core/tex/QuickTexture.h"

#include "core/base/OutputFile.h"
#include "core/scene/Image.h"
#include "core/tex/DepthRender.h"
#include "core/tex/projection.h"
#include "tests/support/PaintedRoom.h"
#include "tests/support/TextureCheck.h"

#include <cmath>
#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {
// Spreads the cameras evenly along the room's path and varies the exposure between 0.75 and 1.25.
// A brokenFrame of zero or more names a photograph that is then cut to half its bytes.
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

// Half a pixel beside its place, a point's colour is some levels off.
TEST(Projection, FindsEachPointWhereThePhotographShowsIt) {
    const SimpleObjMesh mesh = painted_room::mesh(0.1f);
    const Camera2 camera = painted_room::cameraAt(0.1f, 160, 120);
    const Pixels8 photograph = painted_room::photograph(camera), small = resized(photograph, 80, 60);
    std::vector<tex::ProjectedVertex> seen;
    tex::projectVertices(mesh, camera, seen);
    std::vector<float> errors, reducedErrors;
    for (size_t v = 0; v < seen.size(); ++v) {
        const auto [x, y, inverse] = seen[v];
        // Leaves out vertices whose third value is zero, and those at the rim, where blending
        // neighbouring pixels would run out of picture.
        if (inverse == 0 || x < 1 || y < 1 || x > 158 || y > 118) continue;
        const Eigen::Vector3f truth = painted_room::colourAt(Eigen::Vector3f::Map(&mesh.positions[3 * v]));
        errors.push_back((image::colour_at(photograph, {x, y}) - truth).cwiseAbs().mean());
        // The same vertex is looked up in the half-size picture, so a shift made by reduced()
        // would show as a larger error.
        reducedErrors.push_back((image::colour_at(small, {tex::reduced(x, 2), tex::reduced(y, 2)}) - truth).cwiseAbs().mean());
    }
    // The median ignores the hidden vertices, which get the colour of whatever covers them, as
    // long as they are the minority.
    for (auto* list : {&errors, &reducedErrors}) {
        ASSERT_GT(list->size(), 500u);
        std::nth_element(list->begin(), list->begin() + long(list->size() / 2), list->end());  // some are hidden
        EXPECT_LT((*list)[list->size() / 2], 1.6f);
    }
}

TEST(QuickTexture, ShowsTheRoomsColours) {
    TemporaryFolder folder;
    SimpleObjMesh room = painted_room::mesh(0.05f);
    for (size_t i = 0; i < room.indices.size(); i += 3) std::swap(room.indices[i + 1], room.indices[i + 2]);   // it comes inside out
    painted_room::saveMesh(folder.path(), room);
    // Frame 7 is cut short, and the run has to succeed without it.
    saveScan(folder.path(), 40, 7);
    std::string scan = folder.path(), mesh = scan + "/export.obj";
    for (auto run : {quick_texture_mesh_full, quick_texture_mesh}) {
        auto info = run(mesh, scan, scan, {}, {});
        ASSERT_EQ(info.success, 1);
        // No vertex is shared between faces in the result.
        EXPECT_EQ(info.numVerts, 3 * info.numFaces);
        auto check = TextureCheck::of(folder.path(), painted_room::colourAt);
        EXPECT_LT(check.error, 5);
        EXPECT_EQ(check.black, 0);
    }
}

TEST(QuickTexture, EveryViewerShowsTheTextureOfAFineMesh) {
    TemporaryFolder folder;
    // Edges of 1.43 cm give more than 700,000 faces, and their texture still has to fit into 8192
    // pixels.
    painted_room::saveMesh(folder.path(), painted_room::mesh(0.0143f));
    saveScan(folder.path(), 12);
    const std::string scan = folder.path();
    const auto info = quick_texture_mesh_full(scan + "/export.obj", scan, scan);
    EXPECT_GT(info.numFaces, 700'000u);
    EXPECT_LE(readImageSize(folder.path() / "textured_output.jpg")->width, 8192);
}

TEST(QuickTexture, AFailureKeepsTheEarlierModel) {
    TemporaryFolder folder;
    std::string scan = folder.path(), mesh = scan + "/export.obj", obj = scan + "/textured_output.obj";
    ASSERT_TRUE(writeFile(obj, "earlier"));
    painted_room::saveMesh(folder.path(), painted_room::mesh(1));
    // Expects a failure that gives a reason and leaves the earlier model's text in place.
    auto fails = [&](const std::string& meshPath) {
        Job job;
        EXPECT_EQ(quick_texture_mesh_full(meshPath, scan, scan, job).success, 0);
        EXPECT_FALSE(job.reason().empty());
        EXPECT_EQ(*readFile(obj), "earlier");
    };
    fails(mesh);  // no photographs
    // From here on there is a photograph, so the mesh has to be what fails.
    saveScan(folder.path(), 1);
    fails(scan + "/missing.obj");
    ASSERT_TRUE(writeFile(scan + "/away.obj", "v 9 9 9\nv 9 8 9\nv 8 9 9\nf 1 2 3\n"));
    fails(scan + "/away.obj");  // nothing sees it
}
