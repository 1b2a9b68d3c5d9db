#include "app/storage/Scan.h"
#include "core/base/OutputFile.h"
#include "tools/Command.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {
struct MeshCommand : testing::Test {
    TemporaryFolder folder;
    fs::path scan = folder.path() / "scan";
    const std::string loose = "v 0 0 0\nv 1 0 0\nv 0 0 1\nv 1 0 0\nv 1 0 1\nv 0 0 1\nf 1 2 3\nf 4 5 6\n";

    MeshCommand() {
        fs::create_directory(scan);
        write("export.obj", loose);
        auto made = Scan::init(scan);
        made->scanInfo.emplace();
        EXPECT_TRUE(made->saveScanInfo());
    }
    void write(const std::string& name, const std::string& text) const { EXPECT_TRUE(writeFile(scan / name, text)); }
};
}

TEST_F(MeshCommand, AScanKeepsItsCapturedMeshAndCounts) {
    ASSERT_EQ(runCommandLine({"weld", scan}), 0);
    EXPECT_EQ(*readFile(scan / "export.obj"), loose);
    ScanInfo info = *Scan::init(scan)->scanInfo;
    EXPECT_EQ(info.numVertices, 4);
    EXPECT_EQ(info.numFaces, 2);
    EXPECT_EQ(info.modifiedStatusRefinedModel, ScanInfo::ModifiedStatus::Modified);

    write("export.obj", "not read any more");
    EXPECT_EQ(runCommandLine({"smooth", scan, "--method", "gentle"}), 0);
    write("export_refined.obj", "f 1 2 3");
    EXPECT_EQ(runCommandLine({"smooth", scan}), 1);
    EXPECT_EQ(*readFile(scan / "export_refined.obj"), "f 1 2 3");
}

TEST_F(MeshCommand, ATextureIsNotLostByAccident) {
    write("textured_output.obj", loose), write("textured_output.jpg", "x");
    EXPECT_EQ(runCommandLine({"smooth", scan}), 1);
    EXPECT_FALSE(fs::exists(scan / "export_refined.obj"));
    write("export.obj", "damaged");
    EXPECT_EQ(runCommandLine({"smooth", scan, "--drop-texture"}), 1);
    EXPECT_TRUE(fs::exists(scan / "textured_output.obj"));
    write("export.obj", loose);
    EXPECT_EQ(runCommandLine({"smooth", scan, "--drop-texture"}), 0);
    EXPECT_FALSE(fs::exists(scan / "textured_output.obj"));
}

TEST_F(MeshCommand, AModelWithoutItsPictureIsNotShownStill) {
    write("textured_output.obj", loose);
    EXPECT_EQ(runCommandLine({"smooth", scan}), 0);
    EXPECT_FALSE(fs::exists(scan / "textured_output.obj"));
}

TEST_F(MeshCommand, ResultsGoWhereTheUserSays) {
    write("MODEL.OBJ", loose), write("real.obj", "old");
    fs::create_symlink("real.obj", scan / "link.obj");
    EXPECT_EQ(runCommandLine({"weld", scan / "MODEL.OBJ", "--out", scan / "link.obj"}), 0);
    EXPECT_TRUE(fs::is_symlink(scan / "link.obj"));
    EXPECT_NE(*readFile(scan / "real.obj"), "old");
    EXPECT_EQ(runCommandLine({"weld", scan / "MODEL.OBJ", "--out", "/dev/null"}), 0);
    EXPECT_TRUE(fs::is_character_file("/dev/null"));
    EXPECT_EQ(runCommandLine({"weld", scan / "MODEL.OBJ", "--out", "/dev/full"}), 1);
}

TEST_F(MeshCommand, AnyTitleButBrokenTextIsATitle) {
    EXPECT_EQ(runCommandLine({"rename", "--", scan, "--the room--"}), 0);
    EXPECT_EQ(Scan::init(scan)->scanInfo->title, "--the room--");
    EXPECT_EQ(runCommandLine({"rename", scan, "\xFF\xFE"}), 1);
    EXPECT_EQ(Scan::init(scan)->scanInfo->title, "--the room--");
}

TEST_F(MeshCommand, APlainFileNeedsAPlaceForTheResult) {
    EXPECT_EQ(runCommandLine({"weld", scan / "export.obj"}), 2);
    EXPECT_EQ(runCommandLine({"weld", scan / "export.obj", "--out", scan / "new.obj"}), 0);
    EXPECT_TRUE(fs::exists(scan / "new.obj"));
    EXPECT_EQ(runCommandLine({"weld", scan, "--out", scan / "new.obj"}), 2);
    EXPECT_EQ(runCommandLine({"weld", scan / "none.obj", "--out", scan / "new.obj"}), 1);
}
