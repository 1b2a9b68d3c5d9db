/*
 * Tests the way from a recorded scan to a scene folder, and the bundle and mesh files that go with
 * it. `make_scene` turns readable photographs into views, which `Scene::load` opens and whose
 * images are cached while somebody uses them. Bundles and meshes are written, read back and
 * compared, and damaged or inconsistent input must end in the expected exception. All files live
 * in a temporary folder of the running test.
 */
#include "app/recording/SampleScan.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/geometry/Bundle.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PlyFile.h"
#include "core/scene/Files.h"
#include "core/scene/PlyMesh.h"
#include "core/scene/Scene.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {
// Each test gets a new folder and a silent log. The destructor's body puts the former sink back
// before the members, and with them the folder, are destroyed.
struct Quiet : testing::Test {
    TemporaryFolder folder;
    LogSink sink = setLogSink([](std::string_view) {});
    ~Quiet() override { setLogSink(sink); }
    std::string path(const char* name) const { return folder.path() / name; }
};
using SceneFolder = Quiet;
using BundleFile = Quiet;

zol::Bundle someBundle() {
    zol::Bundle bundle;
    bundle.cameras.resize(3);
    bundle.cameras[0].focal_length = 0.78f;
    bundle.cameras[0].radial_distortion = {0.01f, -0.02f};
    bundle.cameras[0].translation = {1, 2, 3};
    bundle.cameras[2].focal_length = 0.5f;
    // Camera 2 has a focal length but no usable place, while camera 1 keeps its defaults. Neither
    // may count as placed after reading.
    bundle.cameras[2].translation.x() = NAN;
    bundle.features = {{{1, 2, 3}, {1, 0, 0.4f}, {{0, 7, {0.1f, -0.2f}}, {2, 9, {0, 0}}}}, {{-1, 0, 1e-9f}, {0, 1, 0}, {}}};
    return bundle;
}
}

TEST_F(SceneFolder, HasAViewForEachPhotograph) {
    SampleScan sample = SampleScan::small();
    const std::string scan = path("scan"), place = path("scene");
    ASSERT_TRUE(sample.write(scan));
    auto photographs = LoadAll(scan, scan, scan, true);
    ASSERT_GE(photographs.size(), 3u);
    fs::resize_file(photographs[0].imagePath, 5);          // LoadAll leaves it out
    fs::create_directory(path("scan/elsewhere"));
    fs::rename(photographs[1].imagePath, path("scan/elsewhere/picture.jpg"));
    // The photograph's old path is now a link to a file in another folder, so the scene has to
    // follow it to the picture.
    fs::create_symlink(path("scan/elsewhere/picture.jpg"), photographs[1].imagePath);
    const auto made = make_scene(scan, place);
    ASSERT_TRUE(made) << made.reason();
    ASSERT_EQ(*made, photographs.size() - 1);

    auto scene = zol::Scene::load(place);
    ASSERT_EQ(scene->get_views().size(), photographs.size() - 1);
    for (size_t i = 0; i < scene->get_views().size(); ++i) {
        zol::View& view = *scene->get_views()[i];
        EXPECT_EQ(view.get_id(), int(i));
        // Photograph 0 was left out, so view i belongs to photograph i + 1, while the ids still
        // count from 0 without a gap.
        EXPECT_EQ(view.get_name(), fs::path(photographs[i + 1].jsonPath).stem());
    }
    // A second name for the same file shows that the scene links to it. Photograph 2 is asked
    // because the path of photograph 1 is a symbolic link by now.
    EXPECT_GT(fs::hard_link_count(photographs[2].imagePath), 1u);   // no second copy

    zol::View& view = *scene->get_views()[0];
    std::shared_ptr<const Pixels8> held = view.get_image("original");
    ASSERT_TRUE(held);
    EXPECT_EQ(*held, *readImage(path("scan/elsewhere/picture.jpg")));
    EXPECT_FALSE(view.get_image("nothing"));
    // Pointers are compared, not pixels: calls from several threads must share the one cached
    // image instead of each loading its own.
    parallelFor(64, [&](size_t) { EXPECT_EQ(view.get_image("original"), held); });
    // The cache may not drop an image that `held` still uses. Once that is reset, the same call
    // releases one.
    EXPECT_EQ(view.cache_cleanup(), 0);
    held.reset();
    EXPECT_EQ(view.cache_cleanup(), 1);
}

TEST_F(SceneFolder, TellsWhatIsMissing) {
    // The folder is empty, so no scene is made, and loading from that place below must fail as
    // well.
    EXPECT_EQ(make_scene(folder.path(), path("scene")).reason(), "The scan has no photographs");
    EXPECT_THROW(zol::Scene::load(""), util::Exception);
    EXPECT_THROW(zol::Scene::load(path("scene")), util::FileException);
}

TEST_F(BundleFile, GoesRound) {
    const zol::Bundle bundle = someBundle();
    bundle::save_zol_bundle(bundle, path("synth_0.out"));
    auto read = bundle::load_bundle(path("synth_0.out"));
    ASSERT_EQ(read->cameras.size(), 3u);
    // Exact comparison: a writer that rounds digits away fails here. Only the colour is allowed a
    // small difference.
    EXPECT_EQ(read->cameras[0].translation, bundle.cameras[0].translation);
    EXPECT_EQ(read->cameras[0].radial_distortion, bundle.cameras[0].radial_distortion);
    EXPECT_TRUE(read->cameras[0].is_placed());
    EXPECT_FALSE(read->cameras[1].is_placed());
    EXPECT_FALSE(read->cameras[2].is_placed());
    ASSERT_EQ(read->features.size(), 2u);
    EXPECT_EQ(read->features[0].pos, bundle.features[0].pos);
    EXPECT_TRUE(read->features[0].color.isApprox(bundle.features[0].color));
    ASSERT_EQ(read->features[0].refs.size(), 2u);
    EXPECT_EQ(read->features[0].refs[1].feature_id, 9);
    EXPECT_EQ(read->features[0].refs[0].pos, bundle.features[0].refs[0].pos);
    EXPECT_EQ(bundle::load_cameras(path("synth_0.out")).size(), 3u);
    EXPECT_THROW(bundle::load_bundle(path("synth_0.out"), 1), util::Exception);   // signed otherwise
}

TEST_F(BundleFile, RefusesWhatIsCutOffOrForeign) {
    bundle::save_zol_bundle(someBundle(), path("whole.out"));
    const std::string whole = *readFile(path("whole.out"));
    // Each shorter beginning of the file is tried, from nothing to all but the last byte. A number
    // cut in its middle is still a number, so the loader has to notice the missing end.
    for (size_t size = 0; size < whole.size(); ++size) {
        ASSERT_TRUE(writeFile(path("cut.out"), whole.substr(0, size)));
        EXPECT_THROW(bundle::load_bundle(path("cut.out")), util::Exception) << size;
    }
    // The first two promise far more features or references than follow, the third has a negative
    // count and the fourth a word for a colour. Running out of memory over a promised count
    // wouldn't pass, as std::bad_alloc is not the expected exception.
    for (const char* text : {"tarvo 1.0\n0 90000000\n", "tarvo 1.0\n0 1\n0 0 0\n1 1 1\n2000000000 1 1 0 0\n", "tarvo 1.0\n0 1\n0 0 0\n1 1 1\n-1\n",
                             "tarvo 1.0\n0 1\n0 0 0\nred 1 1\n0\n"}) {
        ASSERT_TRUE(writeFile(path("foreign.out"), text));
        EXPECT_THROW(bundle::load_bundle(path("foreign.out")), util::Exception) << text;
    }
}

TEST_F(BundleFile, PlyHoldsWhatTheMeshHasInFull) {
    zol::TriangleMesh mesh = someBundle().get_features_as_mesh();
    // This colour leaves the range on purpose: 2 is held at 255, -1 at 0, and 0.5 · 255 = 127.5
    // becomes 128.
    mesh.vertices.push_back({4, 5, 6}), mesh.vertex_colors.push_back({2, -1, 0.5f, 1});
    mesh.vertex_values = {1, 2, 3};
    mesh.vertex_confidences = {1};               // not for every vertex: left out
    mesh.faces = {0, 1, 2};
    mesh.face_colors = {{1, 1, 1, 1}};
    for (bool binary : {true, false}) {
        zol::save_ply_mesh(mesh, path("mesh.ply"), {.format_binary = binary});
        const std::string text = *readFile(path("mesh.ply"));
        EXPECT_EQ(text.find("confidence"), std::string::npos);
        EXPECT_NE(text.find("property float value\n"), std::string::npos);
        auto read = readPly(path("mesh.ply"));
        ASSERT_TRUE(read) << read.reason();
        EXPECT_EQ(read->points[2], Eigen::Vector3f(4, 5, 6));
        EXPECT_EQ(read->colors[2], CloudPoints::Color(255, 0, 128));
        EXPECT_EQ(read->indices, mesh.faces);
    }
    // Two indices left are no whole triangle, and the mesh is refused.
    mesh.faces.pop_back();
    EXPECT_THROW(zol::save_ply_mesh(mesh, path("mesh.ply")), std::invalid_argument);
    // The folder `none` doesn't exist, so even an empty mesh fails when the file is opened.
    EXPECT_THROW(zol::save_ply_mesh({}, path("none/mesh.ply")), util::FileException);
}
