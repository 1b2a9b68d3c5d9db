/*
 * Checks reading of PLY points and faces from text and from binary, and that world coordinates
 * survive being written and read again. Files are built from strings in a temporary folder, so
 * that single bytes can be cut or changed. A file that is incomplete or contradicts itself has to
 * be refused as a whole.
 */
#include "core/geometry/PlyFile.h"

#include "core/base/OutputFile.h"

#include <gtest/gtest.h>

TEST(Ply, ReadsTextAndBinaryAndRefusesHalfFiles) {
    TemporaryFolder folder;
    const auto path = folder.path() / "a.ply";
    // Shared by both forms, which differ only in the format line and the data.
    const std::string head = "element vertex 3\nproperty float x\nproperty float y\nproperty float z\nproperty uchar red\nproperty uchar green\nproperty uchar blue\n"
                             "element face 1\nproperty list uchar int vertex_indices\nend_header\n";
    std::string binary = "ply\nformat binary_little_endian 1.0\n" + head;
    const size_t headLength = binary.size();
    for (float x : {0.f, 1.f, 2.f}) {
        const float position[] = {x, x * x, 0};
        // The colour's length is given because its last byte is zero, where a plain string would
        // end. Floats and indices are copied as they lie in memory, so the test needs a
        // little-endian machine.
        binary.append(reinterpret_cast<const char*>(position), 12).append("\xff\x80\x00", 3);
    }
    const int32_t corners[] = {0, 1, 2};
    binary.append("\3").append(reinterpret_cast<const char*>(corners), 12);
    ASSERT_TRUE(writeFile(path, binary));
    const auto fromBinary = readPly(path);
    ASSERT_TRUE(fromBinary);
    EXPECT_EQ(fromBinary->indices, (std::vector<uint32_t>{0, 1, 2}));
    EXPECT_EQ(fromBinary->points[2], Eigen::Vector3f(2, 4, 0));
    EXPECT_EQ(fromBinary->colors[2], CloudPoints::Color(255, 128, 0));
    ASSERT_TRUE(writeFile(path, "ply\nformat ascii 1.0\n" + head + "0 0 0 255 128 0\n1 1 0 255 128 0\n2 4 0 255 128 0\n3 0 1 2\n"));
    EXPECT_EQ(readPly(path)->points, fromBinary->points);

    // Steps of 17 are enough within the header. In the data each length is tried, as a cut may
    // fall inside a number or between the vertices and the face.
    for (size_t length = 0; length < binary.size(); length += length < headLength ? 17 : 1) {
        ASSERT_TRUE(writeFile(path, std::string_view(binary).substr(0, length)));
        EXPECT_FALSE(readPly(path)) << length;
    }
    // The fourth byte from the end is the lowest of the last index, which turns from 2 into 3
    // while only 0 to 2 exist.
    binary[binary.size() - 4] = 3;   // a corner that no vertex has
    ASSERT_TRUE(writeFile(path, binary));
    EXPECT_FALSE(readPly(path));
}

TEST(Ply, WorldCoordinatesKeepTheirDigits) {
    TemporaryFolder folder;
    const auto path = folder.path() / "a.ply", again = folder.path() / "b.ply";
    // The first point was mismeasured.
    ASSERT_TRUE(writeFile(path, "ply\nformat ascii 1.0\nelement vertex 4\nproperty double x\nproperty double y\nproperty double z\nproperty ushort red\nproperty ushort green\n"
                                "property ushort blue\nend_header\n1e9 0 0 0 0 0\n412345.123 310.5 5212345.678 65535 257 0\n412346.124 310.25 5212344.001 0 0 0\n412340 310 5212349 0 0 0\n"));
    auto cloud = readPly(path);
    ASSERT_TRUE(cloud);
    // Colours of 16 bits are scaled down to 8: 65535 becomes 255 and 257 becomes 1.
    EXPECT_EQ(cloud->colors[1], CloudPoints::Color(255, 1, 0));
    ASSERT_TRUE(writePly(again, *cloud));
    cloud = readPly(again);
    ASSERT_TRUE(cloud);
    // Floats near 5.2 million move in steps of 0.5, so this needs an origin close to the good
    // points. Measured from the first point, at 1e9, the steps would even be 64.
    EXPECT_LT((cloud->point(1) - Eigen::Vector3d(412345.123, 310.5, 5212345.678)).norm(), 1e-5);
    EXPECT_LT((cloud->point(2) - Eigen::Vector3d(412346.124, 310.25, 5212344.001)).norm(), 1e-5);
}

TEST(Ply, ASecondListOfVerticesIsRefused) {   // faces would name points of the first
    TemporaryFolder folder;
    const auto path = folder.path() / "a.ply";
    const std::string vertices = "element vertex 1\nproperty float x\nproperty float y\nproperty float z\n";
    // The data for both lists is complete, so only the repeated element can be the reason for the
    // refusal.
    ASSERT_TRUE(writeFile(path, "ply\nformat ascii 1.0\n" + vertices + vertices + "end_header\n0 0 0\n0 0 0\n"));
    EXPECT_FALSE(readPly(path));
}
