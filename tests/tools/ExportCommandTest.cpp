/*
 * Exports a one-triangle scan in several formats and checks exit codes and the files left: 2
 * answers words that make no sense, 1 a task that can't be done.
 */
#include "core/base/OutputFile.h"
#include "tools/Command.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

TEST(ExportCommand, WritesWhereItIsToldTo) {
    TemporaryFolder folder;
    const std::string scan = folder.path() / "chair", out = folder.path() / "new" / "out";
    fs::create_directory(scan);
    ASSERT_TRUE(writeFile(scan + "/export.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n"));
    EXPECT_EQ(runCommandLine({"export"}), 0);
    EXPECT_EQ(runCommandLine({"export", scan, "--to", "stl", "--out", out}), 0);
    // A binary STL has 80 bytes of header, 4 for the count and 50 per triangle: 80 + 4 + 50 = 134.
    EXPECT_EQ(fs::file_size(out + "/chair.stl"), 134u);
    EXPECT_EQ(runCommandLine({"export", scan, "--to", "obj", "--zip", "--out", out}), 0);
    EXPECT_TRUE(fs::exists(out + "/chair_obj.zip"));

    EXPECT_EQ(runCommandLine({"export", scan, "--to", "docx"}), 2);
    EXPECT_EQ(runCommandLine({"export", scan, "--to", "ply", "--density", "some"}), 2);
    EXPECT_EQ(runCommandLine({"export", scan, "--to", "dae", "--out", out}), 1);  // has no texture
    EXPECT_EQ(runCommandLine({"export", scan, "--to", "stl", "--out", scan + "/export.obj"}), 1);
    EXPECT_EQ(runCommandLine({"cloud", scan}), 1);
    // Only the STL and the archive are there, so the failed runs left nothing behind.
    EXPECT_EQ(std::distance(fs::directory_iterator(out), {}), 2);
}
