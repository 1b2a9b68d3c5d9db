/*
 * Checks that moving a scan by a rigid matrix carries over what is stored in its coordinates:
 * meshes, point clouds, camera poses, the box, the edit matrices and a reconstruction. The tests
 * build a scan folder from small hand-written files, apply a matrix through a Scan and then read
 * the files back from disk. The matrix entries are 0, 1, -1 and 2 and the coordinates are just as
 * simple, so exact equality works throughout. Failures are checked the other way round: the files
 * must keep their text and the folder its number of entries.
 */
#include "app/storage/Scan.h"
#include "core/base/Json.h"
#include "core/base/OutputFile.h"
#include "core/geometry/Bundle.h"
#include "core/geometry/SimpleCloud.h"
#include "core/sfm/SparsePoints.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {
// Holds a folder of its own for the files and a matrix that lifts by 2 along y, which the failure
// test then spoils.
struct ScanTransform : testing::Test {
    TemporaryFolder folder;
    Eigen::Matrix4f up = Eigen::Matrix4f::Identity();
    ScanTransform() { up(1, 3) = 2; }

    // gtest's ASSERT_TRUE needs a function returning void, and it leaves write() alone, not the
    // test that called it.
    void write(const std::string& name, const std::string& text) const { ASSERT_TRUE(writeFile(folder.path() / name, text)); }
    // Dereferences the result unchecked, as record() does too, so the file must exist and be
    // readable.
    std::string read(const std::string& name) const { return *readFile(folder.path() / name); }
    nlohmann::json record(const std::string& name) const { return *readJson(folder.path() / name); }
};
const std::string triangle = "v 0 0 0\nv 1 0 0\nv 0 0 1\nf 1 2 3\n";
const std::string identity = "[1,0,0,0, 0,1,0,0, 0,0,1,0, 0,0,0,1]";
}

TEST_F(ScanTransform, MovesAllThatLiesInTheScansCoordinates) {
    write("export.obj", triangle);
    write("points.ply", "ply\nformat ascii 1.0\nelement vertex 1\nproperty float x\nproperty float y\nproperty float z\nproperty float nx\n"
                        "property float ny\nproperty float nz\nend_header\n1 0 0 1 0 0\n");
    write("frame_00007.json", R"({"cameraPoseARFrame": )" + identity + R"(, "gpsTime": 5})");
    // This is no JSON, so there is no pose in it to move. The transform must still succeed and
    // leave the text as it stands.
    write("frame_00008.json", "damaged");
    fs::create_directory(folder.path() / "optimized_poses");
    write("optimized_poses/frame_00007.json", R"({"frame_index": 7, "cameraPoseARFrame": )" + identity + "}");
    auto scan = Scan::init(folder.path());
    scan->scanInfo.emplace();
    std::array<Eigen::Vector3f, 8> corners;
    // With the eight corners alike, checking a single one afterwards is enough.
    corners.fill(Eigen::Vector3f(1, 0, 0));
    scan->scanInfo->userOBB = std::make_shared<OrientedBoundingBox>(corners);
    Eigen::Matrix4f half = Eigen::Vector4f(0.5f, 0.5f, 0.5f, 1).asDiagonal(), place = Eigen::Matrix4f::Identity();
    place(0, 3) = 7;
    scan->scanInfo->editTransform = half;
    scan->scanInfo->userTransform = place;

    // A quarter turn about y, which takes x to -z, then two metres up.
    Eigen::Matrix4f move;
    move << 0, 0, 1, 0, 0, 1, 0, 2, -1, 0, 0, 0, 0, 0, 0, 1;
    ASSERT_TRUE(scan->applyTransform(move));
    for (const char* name : {"frame_00007.json", "optimized_poses/frame_00007.json"}) {
        // The pose was the identity, so the moved pose is move * I, the matrix itself, listed row
        // by row.
        EXPECT_EQ(record(name)["cameraPoseARFrame"], nlohmann::json({0, 0, 1, 0, 0, 1, 0, 2, -1, 0, 0, 0, 0, 0, 0, 1})) << name;
        // The frame outside optimized_poses was written without a frame_index, yet it must have 7
        // afterwards, the number in its name.
        EXPECT_EQ(record(name)["frame_index"], 7) << name;
    }
    EXPECT_EQ(record("frame_00007.json")["gpsTime"], 5);
    EXPECT_EQ(read("frame_00008.json"), "damaged");
    // (1, 0, 0) turns to (0, 0, -1) and is lifted to (0, 2, -1).
    EXPECT_NE(read("export.obj").find("v 0.000000 2.000000 -1.000000\n"), std::string::npos);
    SimpleCloud cloud;
    ASSERT_TRUE(cloud.loadCloud(folder.path() / "points.ply"));
    ASSERT_EQ(cloud.numPoints(), 1u);
    EXPECT_EQ(cloud.point(0), Eigen::Vector3d(0, 2, -1));
    // A normal is turned but not shifted, so the 2 metres must not show up in it.
    EXPECT_EQ(cloud.normal(0), Eigen::Vector3f(0, 0, -1));

    const ScanInfo info = *Scan::init(folder.path())->scanInfo;
    EXPECT_EQ(info.userOBB->points[3], Eigen::Vector3f(0, 2, -1));
    EXPECT_EQ(info.transformToWorldMap, move);
    // The points are now move * p, so the new matrix has to be place * move⁻¹ for them to land
    // where place * p did.
    EXPECT_EQ(*info.userTransform * move, place);                          // as it looked in its project
    // Here the new matrix is move * half * move⁻¹: editing the moved model gives the same as
    // moving the edited one.
    EXPECT_EQ(*info.editTransform * move, Eigen::Matrix4f(move * half));   // the moved edited model, both ways
    // Five entries were made above and the saved record is the sixth. A leftover temporary file
    // would raise the count.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 6);
}

TEST_F(ScanTransform, AReconstructionMovesToo) {
    write("export.obj", triangle);
    fs::create_directory(folder.path() / "zol");
    zol::Bundle bundle;
    bundle.cameras.resize(2);   // the second has no place
    bundle.cameras[0].focal_length = 1;
    bundle.cameras[0].translation = {0, 0, 3};
    bundle.features.resize(1);
    bundle.features[0].pos = {1, 0.5f, 0};
    const std::string file = folder.path() / "zol/synth_0.out", points = folder.path() / "zol/sfm_points.ply";
    bundle::save_zol_bundle(bundle, file);
    ASSERT_EQ(bundle2ply(file, points), 0);

    Eigen::Matrix4f move;
    move << 0, 0, 1, 0, 0, 1, 0, 2, -1, 0, 0, 0, 0, 0, 0, 1;
    ASSERT_TRUE(Scan::init(folder.path())->applyTransform(move));
    const auto moved = bundle::load_bundle(file);
    const Eigen::Vector3f point = moved->features[0].pos;
    EXPECT_EQ(point, Eigen::Vector3f(0, 2.5f, -1));
    // Before the move the camera saw (1, 0.5, 0) + (0, 0, 3) = (1, 0.5, 3). Rotation and
    // translation must change against the point, so that it keeps this place in front of the
    // camera.
    EXPECT_EQ(moved->cameras[0].rotation * point + moved->cameras[0].translation, Eigen::Vector3f(1, 0.5f, 3));   // seen as before
    EXPECT_FALSE(moved->cameras[1].is_placed());
    SimpleCloud cloud;
    ASSERT_TRUE(cloud.loadCloud(points));
    ASSERT_EQ(cloud.numPoints(), 1u);
    EXPECT_EQ(cloud.point(0), Eigen::Vector3d(0, 2.5, -1));
    // An unreadable reconstruction does not stop the move; its files are left as they are.
    for (const char* name : {"zol/synth_0.out", "zol/sfm_points.ply"}) write(name, "damaged");
    EXPECT_TRUE(Scan::init(folder.path())->applyTransform(move));
    for (const char* name : {"zol/synth_0.out", "zol/sfm_points.ply"}) EXPECT_EQ(read(name), "damaged") << name;
}

TEST_F(ScanTransform, AFailureMovesNothing) {
    write("export.obj", triangle);
    // The triangle has three vertices, so a face naming vertex 77 makes this mesh unusable. As
    // export.obj is sound, the test shows that one bad file keeps the others from being changed.
    write("export_refined.obj", triangle + "f 1 2 77\n");
    write("frame_00000.json", R"({"cameraPoseARFrame": )" + identity + "}");
    const std::string before = read("frame_00000.json");
    auto scan = Scan::init(folder.path());
    EXPECT_FALSE(scan->applyTransform(up));
    // With the bad mesh gone, the refusals below can come from the matrix alone.
    fs::remove(folder.path() / "export_refined.obj");
    for (float scale : {NAN, 2.0f, -1.0f}) {   // depth can't be scaled, nor seen in a mirror
        up(0, 0) = scale;
        EXPECT_FALSE(scan->applyTransform(up));
    }
    EXPECT_EQ(read("export.obj"), triangle);
    EXPECT_EQ(read("frame_00000.json"), before);
    // The two are export.obj and the frame: a refused move writes no record and leaves no
    // temporary file.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 2);
}
