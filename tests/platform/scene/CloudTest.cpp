#include "platform/scene/PointCloudGeometry.h"

#include "core/base/OutputFile.h"
#include "platform/scene/PlyModel.h"

#include <cstring>
#include <gtest/gtest.h>

using namespace view3d;
using Eigen::Vector3f;

namespace {

const std::string colorsOnly = "ply\nformat ascii 1.0\nelement vertex 4\nproperty float x\nproperty float y\nproperty float z\n"
                               "property uchar red\nproperty uchar green\nproperty uchar blue\nend_header\n"
                               "0 0 0 255 0 0\n0.02 0 0 0 255 0\n0 0 0.02 0 0 255\n0.02 0 0.02 128 128 128\n";

}

TEST(SceneCloud, LoadsColorsAndEstimatesNormals) {
    TemporaryFolder folder;
    const auto path = folder.path() / "points.ply";
    ASSERT_TRUE(writeFile(path, colorsOnly));
    const PointCloudGeometry cloud = LoadPointCloudGeometry(path, true, false);
    EXPECT_TRUE(cloud.hasColors && cloud.hasNormals);
    EXPECT_TRUE(cloud.centroid.isApprox(Vector3f(0.01f, 0, 0.01f)));
    ASSERT_EQ(cloud.geometry->numElements(), 4u);
    EXPECT_EQ(cloud.geometry->data().colors[0], packColor(1, 0, 0));
    EXPECT_NEAR(std::abs(unpackNormal(cloud.geometry->data().normals[0]).y()), 1, 0.01);
    EXPECT_NEAR(cloud.geometry->data().pointSize, 0.032f, 0.001);
    // A ray that passes a millimetre beside a point hits it, one far from all hits none.
    EXPECT_TRUE(cloud.geometry->hit({{0.001f, 1, 0}, {0, -1, 0}}, true, INFINITY, 0.002f));
    EXPECT_FALSE(cloud.geometry->hit({{0.01f, 1, 0.01f}, {0, -1, 0}}, true, INFINITY, 0.002f));

    const PointCloudGeometry missing = LoadPointCloudGeometry(folder.path() / "none.ply", true, false);
    EXPECT_EQ(missing.geometry->numElements(), 0u);
    EXPECT_TRUE(missing.centroid.isZero());
}

TEST(SceneCloud, GoesRoundThroughAFile) {
    TemporaryFolder folder;
    ASSERT_TRUE(writeFile(folder.path() / "in.ply", colorsOnly));
    SimpleCloud cloud, again;
    ASSERT_TRUE(cloud.loadCloud(folder.path() / "in.ply"));
    Eigen::Matrix4f move = Eigen::Matrix4f::Identity();
    move(0, 3) = 2;
    cloud.transform(move);
    ASSERT_TRUE(cloud.save(folder.path() / "out.ply"));
    ASSERT_TRUE(again.loadCloud(folder.path() / "out.ply"));
    EXPECT_EQ(again.points(), cloud.points());
    EXPECT_EQ(again.hasColors(), true);
    EXPECT_FALSE(cloud.save(folder.path() / "out.unknown"));
    EXPECT_FALSE(cloud.save(folder.path() / "no folder" / "out.ply"));
    EXPECT_FALSE(std::filesystem::exists(folder.path() / "out.unknown"));
}

TEST(SceneCloud, VisualModesDressTheMaterial) {
    TemporaryFolder folder;
    ASSERT_TRUE(writeFile(folder.path() / "in.ply", colorsOnly));
    SCNSimpleCloud node(folder.path() / "in.ply", true, false);
    EXPECT_FALSE(node.userInteractionEnabled());
    node.vizMode = SCNSimpleCloud::VisualMode::shinyGlow;
    node.applyVisualMode();
    node.setColorOverride({0, 0, 1});
    EXPECT_TRUE(node.material().shader == Shader::CloudTint && node.material().blend == Blend::Add && node.material().color.blue == 1);
    node.vizMode = SCNSimpleCloud::VisualMode::rgb;
    node.applyVisualMode();
    EXPECT_EQ(node.material().color, Color{});   // the points' own colours, not tinted
}

TEST(ScenePly, ReadsTextAndBinaryAndRefusesHalfFiles) {
    TemporaryFolder folder;
    const auto path = folder.path() / "a.ply";
    const std::string head = "element vertex 3\nproperty float x\nproperty float y\nproperty float z\nproperty uchar red\nproperty uchar green\nproperty uchar blue\n"
                             "element face 1\nproperty list uchar int vertex_indices\nend_header\n";
    std::string binary = "ply\nformat binary_little_endian 1.0\n" + head;
    const size_t headLength = binary.size();
    for (float x : {0.f, 1.f, 2.f}) {
        const float position[] = {x, x * x, 0};
        binary.append(reinterpret_cast<const char*>(position), 12).append("\xff\x80\x00", 3);
    }
    const int32_t corners[] = {0, 1, 2};
    binary.append("\3").append(reinterpret_cast<const char*>(corners), 12);
    ASSERT_TRUE(writeFile(path, binary));
    const auto fromBinary = readPlyModel(path);
    ASSERT_TRUE(fromBinary);
    EXPECT_EQ((*fromBinary)->numElements(), 1u);
    EXPECT_EQ((*fromBinary)->bounds().high, Vector3f(2, 4, 0));
    EXPECT_EQ((*fromBinary)->data().colors[2], packColor(1, 0.502f, 0));
    ASSERT_TRUE(writeFile(path, "ply\nformat ascii 1.0\n" + head + "0 0 0 255 128 0\n1 1 0 255 128 0\n2 4 0 255 128 0\n3 0 1 2\n"));
    EXPECT_EQ((*readPlyModel(path))->data().positions, (*fromBinary)->data().positions);

    for (size_t length = 0; length < binary.size(); length += length < headLength ? 17 : 1) {
        ASSERT_TRUE(writeFile(path, std::string_view(binary).substr(0, length)));
        EXPECT_FALSE(readPlyModel(path)) << length;
    }
    binary[binary.size() - 4] = 3;   // a corner that no vertex has
    ASSERT_TRUE(writeFile(path, binary));
    EXPECT_FALSE(readPlyModel(path));
}
