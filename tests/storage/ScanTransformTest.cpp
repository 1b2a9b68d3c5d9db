/*
 * Moves small handwritten scans and reads their files back, to check that applyTransform changes
 * models and camera poses together, keeps what it doesn't understand, and changes nothing when it
 * fails.
 */
#include "app/storage/Scan.h"
#include "core/base/Json.h"
#include "core/base/OutputFile.h"
#include "core/geometry/SimpleObjMesh.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {
struct ScanTransform : testing::Test {
    TemporaryFolder folder;
    Eigen::Matrix4f up = Eigen::Matrix4f::Identity();
    // Raises everything by 2. Poses are stored row by row, so this element, row 1 and column 3, is
    // number 1 * 4 + 3 = 7 in the JSON.
    ScanTransform() { up(1, 3) = 2; }

    void write(const std::string& name, const std::string& text) const { ASSERT_TRUE(writeFile(folder.path() / name, text)); }
    std::string read(const std::string& name) const { return *readFile(folder.path() / name); }
    nlohmann::json record(const std::string& name) const { return *readJson(folder.path() / name); }
};
const std::string triangle = "v 0 0 0\nv 1 0 0\nv 0 0 1\nf 1 2 3\n";
const std::string identity = "[1,0,0,0, 0,1,0,0, 0,0,1,0, 0,0,0,1]";
}

TEST_F(ScanTransform, MovesModelsAndBothSetsOfPoses) {
    write("export.obj", triangle);
    write("frame_00007.json", R"({"cameraPoseARFrame": )" + identity + R"(, "gpsTime": 5})");
    write("frame_00008.json", "damaged");
    fs::create_directory(folder.path() / "optimized_poses");
    write("optimized_poses/frame_00007.json", R"({"frame_index": 7, "cameraPoseARFrame": )" + identity + "}");
    auto scan = Scan::init(folder.path());

    ASSERT_TRUE(scan->applyTransform(up, true));
    for (const char* name : {"frame_00007.json", "optimized_poses/frame_00007.json"}) {
        EXPECT_EQ(record(name)["cameraPoseARFrame"][7], 2) << name;
        // The first file had no index; it is added on writing, with the number from the file's
        // name.
        EXPECT_EQ(record(name)["frame_index"], 7) << name;
    }
    EXPECT_EQ(record("frame_00007.json")["gpsTime"], 5);
    EXPECT_EQ(read("frame_00008.json"), "damaged");
    EXPECT_NE(read("export.obj").find("v 1.000 2.000 0.000\n"), std::string::npos);

    std::string model = read("export.obj");
    // With false the models stay where they are and the poses still move, from 2 to 4.
    ASSERT_TRUE(scan->applyTransform(up, false));
    EXPECT_EQ(read("export.obj"), model);
    EXPECT_EQ(record("frame_00007.json")["cameraPoseARFrame"][7], 4);
    // The model, two frames and the folder of optimized poses: no temporary file is left behind.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 4);
}

TEST_F(ScanTransform, AFailureMovesNothing) {
    write("export.obj", triangle);
    // The added face names vertex 77 of three, so this model can't be read. The good model and the
    // pose must then stay unmoved too, which means that nothing may be replaced before all of it
    // is known to work.
    write("export_refined.obj", triangle + "f 1 2 77\n");
    write("frame_00000.json", R"({"cameraPoseARFrame": )" + identity + "}");
    const std::string before = read("frame_00000.json");
    auto scan = Scan::init(folder.path());
    EXPECT_FALSE(scan->applyTransform(up, true));
    // A matrix that isn't finite is refused even when just the poses would move.
    up(0, 0) = NAN;
    EXPECT_FALSE(scan->applyTransform(up, false));
    EXPECT_EQ(read("export.obj"), triangle);
    EXPECT_EQ(read("frame_00000.json"), before);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 3);
}
