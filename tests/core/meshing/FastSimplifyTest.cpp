#include "core/meshing/FastSimplify.h"
#include "core/meshing/SimplifyFiles.h"

#include "core/base/OutputFile.h"

#include <Eigen/Core>
#include <gtest/gtest.h>
#include <map>

namespace {
/// A sheet of `size` × `size` squares, raised in its middle, 1 m wide.
ObjText sheet(int size) {
    ObjText content;
    for (int y = 0; y <= size; ++y)
        for (int x = 0; x <= size; ++x) {
            float u = float(x) / float(size), v = float(y) / float(size);
            for (float value : {u, 0.2f * std::sin(3 * u) * std::sin(3 * v), v}) content.mesh.positions.push_back(value);
        }
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x) {
            uint32_t a = uint32_t(y * (size + 1) + x), b = a + 1, c = a + uint32_t(size) + 1, d = c + 1;
            content.mesh.indices.insert(content.mesh.indices.end(), {a, c, b, b, c, d});
        }
    return content;
}

size_t openEdges(const SimpleObjMesh& mesh) {
    std::map<std::pair<uint32_t, uint32_t>, int> uses;
    for (size_t i = 0; i < mesh.indices.size(); ++i) {
        uint32_t a = mesh.indices[i], b = mesh.indices[i % 3 == 2 ? i - 2 : i + 1];
        ++uses[std::minmax(a, b)];
    }
    return size_t(std::count_if(uses.begin(), uses.end(), [](auto& use) { return use.second == 1; }));
}
}

TEST(FastSimplify, ReachesItsTargetOnTheSurface) {
    ObjText content = sheet(100);
    simplify_mesh(content, 1000);
    EXPECT_LE(content.mesh.numFaces(), 1000u);
    EXPECT_GE(content.mesh.numFaces(), 990u);
    for (size_t v = 0; v < content.mesh.numVertices(); ++v) {
        const float* p = &content.mesh.positions[3 * v];
        ASSERT_NEAR(p[1], 0.2f * std::sin(3 * p[0]) * std::sin(3 * p[2]), 5e-3f);
    }
}

TEST(FastSimplify, KeepsTheBorderWhenAsked) {
    ObjText content = sheet(40);
    simplify_mesh(content, 500, {.keepBorder = true});
    EXPECT_LT(content.mesh.numFaces(), 1600u);
    EXPECT_EQ(openEdges(content.mesh), 160u);
}

TEST(FastSimplify, FacesWithoutAreaFreezeNothing) {
    ObjText content = sheet(30);
    auto& mesh = content.mesh;
    for (uint32_t v = 0; v + 2 < 31 * 31; v += 7) mesh.indices.insert(mesh.indices.end(), {v, v, v + 1});
    uint32_t twin = uint32_t(mesh.numVertices());  // a triangle with two corners at one place
    mesh.positions.insert(mesh.positions.end(), &mesh.positions[3 * 480], &mesh.positions[3 * 480] + 3);
    mesh.indices.insert(mesh.indices.end(), {480, twin, 481});
    simplify_mesh(content, 200);
    EXPECT_LE(content.mesh.numFaces(), 200u);
    for (float value : mesh.positions) ASSERT_TRUE(std::isfinite(value));
}

TEST(FastSimplify, FilesKeepMaterialsAndRefusalsChangeNothing) {
    TemporaryFolder folder;
    std::string in = folder.path() / "in.obj", out = folder.path() / "out.obj";
    ObjText content = sheet(20);
    content.materialLibrary = "a.mtl";
    content.materials = {{"red", ""}};
    content.faceMaterials.assign(800, -1);
    std::fill(content.faceMaterials.begin() + 400, content.faceMaterials.end(), 0);
    ASSERT_TRUE(writeObj(in, content, {}));
    ASSERT_TRUE(writeFile(out, "old"));
    for (float fraction : {1.f, 0.003f, 1.5f, 0.f, NAN}) {
        EXPECT_EQ(SimplifyMeshFile(in, out, fraction).success, 0) << fraction;
        EXPECT_EQ(readFile(out).value(), "old");
    }
    EXPECT_EQ(SimplifyMeshFile(folder.path() / "none.obj", out, 0.5f).success, 0);
    SaveAnchorReturnInfo info = SimplifyMeshFile(in, out, 0.5f);
    EXPECT_EQ(info.success, 1);
    EXPECT_EQ(info.inputNumFaces, 800u);
    ObjText result = readObj(out, {.materials = true}).value();
    EXPECT_EQ(result.mesh.numFaces(), info.numFaces);
    EXPECT_EQ(result.materialLibrary, "a.mtl");
    EXPECT_EQ(result.faceMaterials.front(), -1);
    EXPECT_EQ(result.faceMaterials.back(), 0);
}
