#include "core/base/OutputFile.h"
#include "tools/Command.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {
int run(std::vector<std::string> words) {
    words.insert(words.begin(), "orvalis");
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    return runCommandLine(int(arguments.size()), arguments.data());
}
}

TEST(ExportCommand, WritesWhereItIsToldTo) {
    TemporaryFolder folder;
    const std::string scan = folder.path() / "chair", out = folder.path() / "new" / "out";
    fs::create_directory(scan);
    ASSERT_TRUE(writeFile(scan + "/export.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n"));
    EXPECT_EQ(run({"export"}), 0);
    EXPECT_EQ(run({"export", scan, "--to", "stl", "--out", out}), 0);
    EXPECT_EQ(fs::file_size(out + "/chair.stl"), 134u);
    EXPECT_EQ(run({"export", scan, "--to", "obj", "--zip", "--out", out}), 0);
    EXPECT_TRUE(fs::exists(out + "/chair.zip"));

    EXPECT_EQ(run({"export", scan, "--to", "docx"}), 2);
    EXPECT_EQ(run({"export", scan, "--to", "ply", "--density", "some"}), 2);
    EXPECT_EQ(run({"export", scan, "--to", "dae", "--out", out}), 1);  // has no texture
    EXPECT_EQ(run({"export", scan, "--to", "stl", "--out", scan + "/export.obj"}), 1);
    EXPECT_EQ(run({"cloud", scan}), 1);
    EXPECT_EQ(std::distance(fs::directory_iterator(out), {}), 2);
}
