/*
 * Covers the small mesh type from file to geometry: writing and reading OBJ text, merging,
 * standing a mesh on its floor, the smallest upright box around it, and saving several anchored
 * meshes as one. Most inputs are a handful of points whose result can be worked out by hand, and
 * files go to a temporary folder. Empty meshes and paths that cannot be opened are tried as well,
 * because results and return codes are defined for them.
 */
#include "core/geometry/SimpleMesh.h"

#include "core/base/OutputFile.h"
#include "core/geometry/FloorEstimate.h"
#include "core/geometry/MeshAnchors.h"

#include <Eigen/Geometry>
#include <gtest/gtest.h>
#include <random>

namespace {
SimpleMesh square() {
    SimpleMesh mesh;
    // Four corners and two triangles that share the diagonal from 0 to 2. The height 0.12345 shows
    // how many decimals the writer keeps.
    mesh.mesh = {{0, 0, 0, 1, 0.12345f, 0, 1, 0, 1, 0, 0, 1}, {0, 0, 0.5f, 0, 1, 1, 0, 1}, {0, 1, 2, 0, 2, 3}};
    return mesh;
}

Eigen::Matrix4f moved(float x, float y, float z) {
    return (Eigen::Translation3f(x, y, z) * Eigen::AngleAxisf(0.4f, Eigen::Vector3f::UnitY())).matrix();
}
}

TEST(SimpleMesh, WritesTextureCoordinatesOnlyWhenAllHaveThem) {
    TemporaryFolder folder;
    std::string path = folder.path() / "a.obj";
    SimpleMesh mesh = square();
    ASSERT_EQ(mesh.saveObj(path), 0);
    // The text is compared whole: positions have six decimals, texture coordinates four, and the
    // indices start at 1 in the file but at 0 in memory.
    EXPECT_EQ(*readFile(path),
              "# Obj  \nmtllib textured_output.mtl\nusemtl material_0\n"
              "v 0.000000 0.000000 0.000000\nv 1.000000 0.123450 0.000000\nv 1.000000 0.000000 1.000000\nv 0.000000 0.000000 1.000000\n"
              "vt 0.0000 0.0000\nvt 0.5000 0.0000\nvt 1.0000 1.0000\nvt 0.0000 1.0000\nf 1/1 2/2 3/3\nf 1/1 3/3 4/4\n");
    SimpleMesh read;
    ASSERT_EQ(read.loadObj(path, "t.jpg"), 0);
    EXPECT_EQ(read.mesh.texcoords, mesh.mesh.texcoords);
    // Three pairs for four vertices: the writer must then drop them all, along with the material
    // lines.
    mesh.mesh.texcoords.resize(6);
    ASSERT_EQ(mesh.saveObj(path), 0);
    EXPECT_EQ(readFile(path)->substr(0, 11), "# Obj  \nv 0");
    // With no vertices, none lacks its texture coordinates, so the material lines are written.
    EXPECT_EQ(SimpleMesh().saveObj(path), 0);
    EXPECT_EQ(*readFile(path), "# Obj  \nmtllib textured_output.mtl\nusemtl material_0\n");
    EXPECT_EQ(mesh.saveObj(folder.path() / "no/a.obj"), 1);
    // A failed load empties the mesh but leaves the texture path of the load before.
    EXPECT_EQ(read.loadObj(folder.path() / "none.obj"), 1);
    EXPECT_EQ(read.numVertices(), 0u);
    EXPECT_EQ(read.texture_path, "t.jpg");
}

TEST(SimpleMesh, MergesOnlyWithoutTexture) {
    SimpleMesh mesh = square(), other = square();
    EXPECT_FALSE(mesh.mergeWith(other));
    mesh.mesh.texcoords.clear(), other.mesh.texcoords.clear();
    EXPECT_TRUE(mesh.mergeWith(other));
    // The indices of the second mesh move up by the four vertices of the first.
    EXPECT_EQ(mesh.mesh.indices, (std::vector<uint32_t>{0, 1, 2, 0, 2, 3, 4, 5, 6, 4, 6, 7}));
    // Source and target are the same object here, so merging must cope with arrays that grow while
    // they are the input: 8 vertices become 16.
    EXPECT_TRUE(mesh.mergeWith(mesh));
    EXPECT_EQ(mesh.numVertices(), 16u);
}

TEST(SimpleMesh, StandsOnItsFloor) {
    SimpleMesh mesh;  // a floor at 0.3 m, a few strays below
    for (int i = 0; i < 100; ++i) mesh.mesh.positions.insert(mesh.mesh.positions.end(), {float(i % 10), 0.3f, float(i / 10)});
    // The stray would be the floor if the lowest point counted. It stands at the middle of the
    // grid in x and z, so the centroid stays at 4.5.
    mesh.mesh.positions.insert(mesh.mesh.positions.end(), {4.5f, -1, 4.5f});
    mesh.alignModelToMinY();
    mesh.alignModelToCentroidXZ();
    EXPECT_NEAR(mesh.mesh.positions[1], 0, 1e-6);
    EXPECT_NEAR(mesh.mesh.positions[0], -4.5, 1e-5);
    // An empty mesh has no centroid to divide out; the call just has to return.
    SimpleMesh().alignModelToCentroidXZ();
}

TEST(FloorEstimate, FindsTheMostPopulatedHeight) {
    struct Case { std::vector<float> heights; float floor, weight; };
    // Nearby points add part of their weight: in the second case the point 5 cm away adds 0.05 to
    // the 1 of the other. Three points at 5.03 count 0.43 each for the height 5, which makes 1.29.
    // Where no height gathers enough, or 1e30 stretches the range, the weight is 0 and the lowest
    // height is returned, as with -9.
    for (auto& [heights, floor, weight] : {Case{{0, 0, 0}, 0, 3}, {{0, 0.05f}, 0.05f, 1.05f}, {{0, 0.06f}, 0, 0},
                                           {{-1.234f}, -1.234f, 0}, {{7, 7, -9, 1e30f}, -9, 0}, {{5.03f, 5.03f, 5.03f}, 5, 1.29f}}) {
        std::vector<float> vertices;
        for (float y : heights) vertices.insert(vertices.end(), {1, y, 2});
        FloorEstimate estimate = EstimateFloorHeight(vertices.data(), heights.size());
        EXPECT_FLOAT_EQ(estimate.floorY, floor);
        EXPECT_FLOAT_EQ(estimate.weight, weight);
        EXPECT_EQ(estimate.meanZ, 2);
    }
}

TEST(MinimumBox, FitsATurnedBlockAndIgnoresStrays) {
    std::mt19937 random(5);
    std::uniform_real_distribution<float> unit(-0.5f, 0.5f);
    SimpleMesh mesh;
    for (int i = 0; i < 200'000; ++i) mesh.mesh.positions.insert(mesh.mesh.positions.end(), {2 * unit(random), unit(random), 0.5f * unit(random)});
    // One stray far outside and one vertex that is not a number; neither may widen the box.
    mesh.mesh.positions.insert(mesh.mesh.positions.end(), {30, 3, 3, NAN, 0, 0});
    mesh.applyTransform(moved(3, -2, 1));
    OBBPoints box;
    ASSERT_TRUE(mesh.getMinOBB(box, 0.2f, 0.05f));
    // Which side is called width is not fixed, so the longer and the shorter one are compared: 2
    // and 0.5 m, with the height of 1 m along y.
    EXPECT_NEAR(std::max(box.width, box.depth), 2, 0.08);
    EXPECT_NEAR(std::min(box.width, box.depth), 0.5, 0.08);
    EXPECT_NEAR(box.height, 1, 0.08);
    EXPECT_TRUE(box.center.isApprox(Eigen::Vector3f(3, -2, 1), 0.01f));
    // Corners 0 to 3 are the bottom and 4 to 7 stand straight above them in the same order.
    for (int i = 0; i < 4; ++i) EXPECT_TRUE((box.corners[i + 4] - box.corners[i]).isApprox(Eigen::Vector3f(0, box.height, 0)));

    std::vector<Eigen::Vector3d> cloud;
    for (size_t i = 0; i < mesh.numVertices(); ++i) cloud.emplace_back(Eigen::Map<Eigen::Vector3f>(&mesh.mesh.positions[3 * i]).cast<double>());
    OBBPoints cloudBox;
    ASSERT_TRUE(get_min_vertical_obb_cloud(cloud, cloudBox, 0.2f, 0.05f));
    // The same points as a cloud must give exactly the same box, not just a similar one.
    EXPECT_EQ(cloudBox.volume, box.volume);
}

TEST(MinimumBox, ACornersOnlyBlockKeepsItsSize) {
    SimpleMesh mesh;
    // The bits of i choose the corner: 1 for x, 2 for y, 4 for z. Corner 5 is (2, 0, 0.5).
    for (int i = 0; i < 8; ++i) mesh.mesh.positions.insert(mesh.mesh.positions.end(), {i & 1 ? 2.f : 0.f, i & 2 ? 1.f : 0.f, i & 4 ? 0.5f : 0.f});
    OBBPoints box;
    ASSERT_TRUE(mesh.getMinOBB(box, 0.2f, 0.05f));
    EXPECT_FLOAT_EQ(box.height, 1);
    EXPECT_NEAR(box.volume, 1, 1e-5);
    EXPECT_TRUE(box.center.isApprox(Eigen::Vector3f(1, 0.5f, 0.25f)));
    for (float voxelSize : {0.0f, -1.0f, NAN}) {
        EXPECT_FALSE(mesh.getMinOBB(box, 0.2f, voxelSize));
        // The box still holds the volume 1 from the call above, so a failure has to reset it.
        EXPECT_EQ(box.volume, 0);
    }
    EXPECT_FALSE(mesh.getMinOBB(box, 5, 0.05f));  // no voxel is that dense
    EXPECT_FALSE(SimpleMesh().getMinOBB(box, 0.2f, 0.05f));
}

TEST(MeshAnchors, StandTogetherInTheWorld) {
    TemporaryFolder folder;
    std::string path = folder.path() / "export.obj";
    MeshAnchor first{Eigen::Matrix4f::Identity(), {0, 1, 0, 1, 1, 0, 0, 1, 1}, {0, 1, 2}};
    MeshAnchor second = first;
    second.transform(0, 3) = 1;
    SaveAnchorReturnInfo info = saveMeshAnchors({first, second}, path, false);
    EXPECT_EQ(info.numVerts, 6u);
    EXPECT_EQ(info.offset, Eigen::Vector3f::Zero());
    std::string text = *readFile(path);
    // The last two vertices of the second anchor, moved by 1 in x, come before all faces, and its
    // face counts on from the first anchor's three vertices.
    EXPECT_NE(text.find("v 2.00000 1.00000 0.00000\nv 1.00000 1.00000 1.00000\n\n\nf 1 2 3\nf 4 5 6\n"), std::string::npos);

    info = saveMeshAnchors({first, second}, path, true);
    EXPECT_EQ(info.offset.y(), -1);
    // The offset brings the middle to 0: the x values 0, 1, 0, 1, 2, 1 have the mean 5 / 6. In y
    // each vertex is at 1, hence -1.
    EXPECT_FLOAT_EQ(info.offset.x(), -5 / 6.f);
    info = saveMeshAnchors({}, path, true);
    EXPECT_EQ(info.success, 1);
    EXPECT_EQ(info.offset, Eigen::Vector3f::Zero());
    // Here 1 means success and 0 failure, the reverse of saveObj.
    EXPECT_EQ(saveMeshAnchors({first}, folder.path() / "no/a.obj", true).success, 0);
}
