/*
 * Builds a folder full of symbolic links and checks which names may be used once the folder is
 * fenced. A fence is remembered beyond the call that sets it: afterwards plain reads and writes
 * below the folder refuse to follow links out of it. The second test concerns files whose claimed
 * size has no content behind it.
 */
#include "core/base/Fence.h"

#include "core/base/OutputFile.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

TEST(Fence, LinksLeadWithinButNotOut) {
    TemporaryFolder parent;
    const fs::path real = parent.path() / "disk", folder = parent.path() / "library";
    fs::create_directories(real / "poses");
    fs::create_directory_symlink(real, folder);   // the folder itself may lie anywhere
    ASSERT_TRUE(writeFile(parent.path() / "mine", "mine"));
    ASSERT_TRUE(writeFile(folder / "poses/a", "text"));
    fs::create_symlink(folder / "poses/a", folder / "whole");
    fs::create_symlink("poses", folder / "part");
    fs::create_symlink("../mine", folder / "out");
    fs::create_symlink("..", folder / "up");
    fs::create_symlink("../later", folder / "dangling");
    // Read before the fence is set, to show that the link works and that the later refusal is the
    // fence's doing.
    EXPECT_EQ(readFile(folder / "out").value(), "mine");
    ASSERT_TRUE(fence(folder));

    for (const char* name : {"poses/a", "whole", "part/a", "part/../poses/a"}) {
        EXPECT_EQ(readFile(folder / name).value(), "text") << name;
        EXPECT_TRUE(inside(folder, name)) << name;
    }
    for (const char* name : {"out", "up/mine"}) EXPECT_EQ(readFile(folder / name).reason(), "\"" + std::string(name) + "\" leads out of its scan");
    // Names are refused not only when they leave the folder but also when they mean the folder
    // itself, as "", "." and "poses/.." do.
    for (const char* name : {"out", "up/mine", "up/none/new", "dangling", "up", "../mine", "", ".", "poses/..", "/etc/passwd"}) EXPECT_FALSE(inside(folder, name)) << name;
    // Here the link itself is judged and not its target, as suits replacing or removing it. The
    // folders before the last part are still followed, so "up/mine" stays refused.
    EXPECT_TRUE(inside(folder, "out", LastPart::Itself));
    EXPECT_FALSE(inside(folder, "up/mine", LastPart::Itself));
    EXPECT_TRUE(inside(folder, "new/folder/file", LastPart::Itself));

    EXPECT_FALSE(writeFile(folder / "up/mine", "theirs"));
    EXPECT_TRUE(writeFile(folder / "out", "new"));   // replaces the link
    EXPECT_EQ(readFile(parent.path() / "mine").value(), "mine");
    EXPECT_FALSE(fence(folder / "up"));
    EXPECT_TRUE(fence(folder / "part"));
}

TEST(Fence, FilesWithoutContentAreRefused) {
    TemporaryFolder folder;
    const fs::path file = folder.path() / "file";
    ASSERT_TRUE(writeFile(file, "{}"));
    // The file claims 300 GiB but holds two bytes; the rest is a hole. The cast comes first
    // because 300 << 30 overflows an int.
    fs::resize_file(file, uint64_t(300) << 30);
    EXPECT_FALSE(readFile(file) || MappedFile::open(file));
    EXPECT_THROW(copyFile(file, folder.path() / "copy"), std::runtime_error);
    EXPECT_FALSE(fs::exists(folder.path() / "copy"));
}
