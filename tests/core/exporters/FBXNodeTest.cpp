/*
 * Writes small FBX files and checks their bytes at fixed positions, then that wrong input is
 * refused. The positions follow from the layout of version 7400: a file header of 27 bytes, then
 * records that begin with the position where they end. A record named "A" has 13 bytes of header
 * and one of name, so its properties start at 41.
 */
#include "core/exporters/fbx/FBXDocument.h"

#include "core/base/OutputFile.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {
std::string written(const FBXNode& root) {
    TemporaryFolder folder;
    EXPECT_TRUE(WriteFBXBinary(root, folder.path() / "a.fbx", 7400));
    return readFile(folder.path() / "a.fbx").value();
}
uint32_t numberAt(const std::string& bytes, size_t position) {
    uint32_t number;
    // Copied because the position need not be aligned for a 32 bit number; the file's
    // little-endian order is taken to be the machine's.
    std::memcpy(&number, bytes.data() + position, 4);
    return number;
}
}

TEST(FBXNode, RecordsEndWhereTheySay) {
    FBXNode root;
    EXPECT_EQ(written(root).substr(27, 2), "\xfa\xbc");  // no null record
    root.add("A");
    const std::string file = written(root);
    EXPECT_EQ(numberAt(file, 27), 41u);
    // After the last record at the top comes one of 13 zero bytes, and only then the footer at 41
    // + 13 = 54.
    EXPECT_EQ(file.substr(41, 13), std::string(13, '\0'));
    EXPECT_EQ(file.substr(54, 2), "\xfa\xbc");
}

TEST(FBXNode, CompressesArraysPast128Bytes) {
    // 32 numbers take exactly 128 bytes and stay as they are, while 33 take 132 and are
    // compressed.
    for (size_t count : {0, 32, 33, 600'000}) {
        FBXNode root;
        root.add("A", std::vector<int32_t>(count, 7));
        const std::string file = written(root);
        EXPECT_EQ(numberAt(file, 42), count);
        EXPECT_EQ(numberAt(file, 46), count > 32 ? 1u : 0u);
        // The array has a type byte and three numbers of 4 bytes before its data, which makes 13;
        // the last of them, at 50, is the stored length.
        EXPECT_EQ(numberAt(file, 27), 41 + 13 + numberAt(file, 50));
    }
}

TEST(FBXNode, RefusesNamesThatDoNotFit) {
    FBXNode root;
    root.add(std::string(255, 'a'));
    try {
        root.add(std::string(256, 'a'));
        FAIL();
    } catch (const std::runtime_error& error) {
        EXPECT_STREQ(error.what(), "Exceeded record name length limit: 256");
    }
    // The refused record must not have been added to its parent.
    EXPECT_EQ(root.children.size(), 1u);
}

TEST(FBXDocument, WrongArraysFailWithoutAFile) {
    TemporaryFolder folder;
    const auto path = folder.path() / "a.fbx";
    const std::vector<float> triangle(9), uvs(6);
    for (auto& [mesh, reason] : std::vector<std::pair<SimpleObjMesh, std::string>>{{{{1, 2}, {}, {}}, "wrong vertex buffer size"},
                                                                                {{triangle, uvs, {0, 1}}, "wrong index buffer size"},
                                                                                {{triangle, std::vector<float>(7), {0, 1, 2}}, "wrong UV buffer size"}}) {
        auto result = WriteFBXFile(mesh, "", true, path);
        ASSERT_FALSE(result);
        EXPECT_EQ(result.reason(), reason);
        EXPECT_FALSE(std::filesystem::exists(path));
    }
    // Texture coordinates may be missing altogether. Only the sizes are checked: all three corners
    // lie at the origin here.
    EXPECT_TRUE(WriteFBXFile({triangle, {}, {0, 1, 2}}, "", true, path));
}
