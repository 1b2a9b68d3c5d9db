#include "core/tex/QuickTexture.h"

#include "core/base/OutputFile.h"
#include "tests/support/PaintedRoom.h"

#include <cmath>
#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {
struct Difference {
    float mean = 0, black = 0;  // colour levels; share of the points
};

// The texture at each face's middle against the true colour there.
Difference compare(const fs::path& folder) {
    SimpleObjMesh mesh;
    EXPECT_TRUE(simple_obj_load((folder / "textured_output.obj").c_str(), mesh));
    EXPECT_TRUE(mesh.isTextured());
    auto image = readImage(folder / "textured_output.jpg");
    EXPECT_TRUE(image);
    Difference difference;
    for (size_t i = 0; i < mesh.indices.size(); i += 3) {
        Eigen::Vector3f p(0, 0, 0);
        Eigen::Vector2f uv(0, 0);
        for (int k = 0; k < 3; ++k) {
            p += Eigen::Vector3f::Map(&mesh.positions[3 * mesh.indices[i + k]]) / 3;
            uv += Eigen::Vector2f::Map(&mesh.texcoords[2 * mesh.indices[i + k]]) / 3;
        }
        int x = int(uv.x() * float(image->width)), y = int((1 - uv.y()) * float(image->height));
        Eigen::Vector3f truth = painted_room::colourAt(p);
        float sum = 0;
        for (int c = 0; c < 3; ++c) {
            difference.mean += std::abs(truth[c] - float(image->at(x, y, c))) / 3;
            sum += image->at(x, y, c);
        }
        difference.black += sum < 30;
    }
    difference.mean /= float(mesh.numFaces()), difference.black /= float(mesh.numFaces());
    return difference;
}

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
        auto info = run(mesh, scan, scan, {});
        ASSERT_EQ(info.success, 1);
        EXPECT_EQ(info.numVerts, 3 * info.numFaces);
        Difference difference = compare(folder.path());
        EXPECT_LT(difference.mean, 3);
        EXPECT_EQ(difference.black, 0);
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
