/*
 * Compares a written OBJ file with its exact text, then tries a missing directory and a coloured
 * mesh.
 */
#include "core/meshing/TriangleMeshObj.h"

#include "core/base/OutputFile.h"

#include <gtest/gtest.h>
#include <open3d/geometry/TriangleMesh.h>

TEST(TriangleMeshObj, WritesPositionsAndTrianglesOnly) {
    TemporaryFolder folder;
    std::string path = folder.path() / "mesh.obj";
    open3d::geometry::TriangleMesh mesh({{0, 0, 0}, {1, 0, 0}, {0, 1.23456, 0}}, {{0, 1, 2}});
    mesh.ComputeVertexNormals(false);
    // The normals of the vertices stay, and the expected text shows that they don't reach the
    // file.
    mesh.triangle_normals_.clear();
    ASSERT_TRUE(write_triangle_mesh_obj(path, mesh));
    const std::string text = "# Obj  \nv 0.00000 0.00000 0.00000\nv 1.00000 0.00000 0.00000\nv 0.00000 1.23456 0.00000\nf 1 2 3\n";
    EXPECT_EQ(*readFile(path), text);
    EXPECT_FALSE(write_triangle_mesh_obj(folder.path() / "no/mesh.obj", mesh));
    mesh.PaintUniformColor({1, 0, 0});
    EXPECT_THROW(write_triangle_mesh_obj(path, mesh), std::runtime_error);
    // The refused write must leave the earlier file intact.
    EXPECT_EQ(*readFile(path), text);
}
