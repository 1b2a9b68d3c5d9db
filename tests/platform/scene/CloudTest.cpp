/*
 * Writes a tiny coloured cloud to a temporary folder and loads it in three ways: as geometry to
 * draw and hit with rays, as a plain cloud to move and save, and as a scene node with visual
 * modes. Failing paths are covered too, such as a missing file or an unknown ending.
 */
#include "platform/scene/PointCloudGeometry.h"

#include "core/base/OutputFile.h"

#include <cstring>
#include <gtest/gtest.h>

using namespace view3d;
using Eigen::Vector3f;

namespace {

// Four corners of a 2 cm square in the plane y = 0, with colours but no normals. The known answers
// follow from this: the normals lie along y and the centroid is (0.01, 0, 0.01).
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
    // Points alone don't tell which side is outside, so the estimated normal may point up or down.
    // The tolerance leaves room for its packed form.
    EXPECT_NEAR(std::abs(unpackNormal(cloud.geometry->data().normals[0]).y()), 1, 0.01);
    EXPECT_NEAR(cloud.geometry->data().pointSize, 0.032f, 0.001);
    // A ray that passes a millimetre beside a point hits it, one far from all hits none.
    EXPECT_TRUE(cloud.geometry->hit({{0.001f, 1, 0}, {0, -1, 0}}, true, INFINITY, 0.002f));
    // This ray goes through the middle of the square, about 14 mm from each corner, well beyond
    // the reach of 2 mm.
    EXPECT_FALSE(cloud.geometry->hit({{0.01f, 1, 0.01f}, {0, -1, 0}}, true, INFINITY, 0.002f));

    // A file that can't be read gives an empty cloud, but geometry still points to an object, so
    // callers can ask it for its count.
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
    // Shifts by 2 along x, so the file must hold the moved points, not those first loaded.
    move(0, 3) = 2;
    cloud.transform(move);
    ASSERT_TRUE(cloud.save(folder.path() / "out.ply"));
    ASSERT_TRUE(again.loadCloud(folder.path() / "out.ply"));
    ASSERT_EQ(again.numPoints(), 4u);
    // Compared exactly: saving must not round the coordinates.
    for (size_t i = 0; i < 4; ++i) EXPECT_EQ(again.point(i), cloud.point(i));
    EXPECT_EQ(again.hasColors(), true);
    EXPECT_FALSE(cloud.save(folder.path() / "out.unknown"));
    EXPECT_FALSE(cloud.save(folder.path() / "no folder" / "out.ply"));
    // The failed save must not leave an empty file behind.
    EXPECT_FALSE(std::filesystem::exists(folder.path() / "out.unknown"));
}

TEST(SceneCloud, VisualModesDressTheMaterial) {
    TemporaryFolder folder;
    ASSERT_TRUE(writeFile(folder.path() / "in.ply", colorsOnly));
    SCNSimpleCloud node(folder.path() / "in.ply", true, false);
    EXPECT_FALSE(node.userInteractionEnabled());
    node.vizMode = SCNSimpleCloud::VisualMode::shinyGlow;
    // Setting vizMode alone isn't relied on: the mode is applied to the material here, before the
    // override gives it its tint.
    node.applyVisualMode();
    node.setColorOverride({0, 0, 1});
    EXPECT_TRUE(node.material().shader == Shader::CloudTint && node.material().blend == Blend::Add && node.material().color.blue == 1);
    // The blue override is still set at this point, and applying this mode must take the tint off
    // the material.
    node.vizMode = SCNSimpleCloud::VisualMode::rgb;
    node.applyVisualMode();
    EXPECT_EQ(node.material().color, Color{});   // the points' own colours, not tinted
}
