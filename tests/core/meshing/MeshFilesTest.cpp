#include "core/meshing/MeshFiles.h"

#include "core/base/OutputFile.h"
#include "core/geometry/ObjText.h"
#include "core/meshing/Smooth.h"
#include "core/meshing/Weld.h"

#include <Eigen/Core>
#include <filesystem>
#include <gtest/gtest.h>
#include <map>
#include <random>

namespace fs = std::filesystem;

namespace {
/// A wavy sheet in which every triangle has corners of its own.
SimpleObjMesh looseSheet(int size) {
    SimpleObjMesh mesh;
    auto corner = [&](int x, int y) {
        for (float value : {float(x) / 64, std::sin(float(x * y)) / 64, float(y) / 64}) mesh.positions.push_back(value);
        mesh.indices.push_back(uint32_t(mesh.indices.size()));
    };
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x) {
            corner(x, y), corner(x, y + 1), corner(x + 1, y);
            corner(x + 1, y), corner(x, y + 1), corner(x + 1, y + 1);
        }
    return mesh;
}

/// The plain way, for comparison.
SimpleObjMesh weldSlowly(const SimpleObjMesh& mesh) {
    SimpleObjMesh welded;
    std::map<std::array<float, 3>, uint32_t> numbers;
    std::vector<uint32_t> number;
    for (size_t i = 0; i < mesh.positions.size(); i += 3) {
        const float* p = &mesh.positions[i];
        auto [entry, isNew] = numbers.emplace(std::array{p[0], p[1], p[2]}, uint32_t(numbers.size()));
        if (isNew) welded.positions.insert(welded.positions.end(), p, p + 3);
        number.push_back(entry->second);
    }
    for (uint32_t index : mesh.indices) welded.indices.push_back(number[index]);
    return welded;
}

struct MeshFiles : testing::Test {
    TemporaryFolder folder;
    std::string path = folder.path() / "mesh.obj", out = folder.path() / "out.obj";
    std::string write(const std::string& text) const {
        EXPECT_TRUE(writeFile(path, text));
        return text;
    }
};
}

TEST(Weld, SharesVerticesAsThePlainWayDoes) {
    SimpleObjMesh loose = looseSheet(300);  // several blocks
    SimpleObjMesh welded = loose;
    weld(welded);
    EXPECT_EQ(welded.numVertices(), 301u * 301u);
    EXPECT_TRUE(welded == weldSlowly(loose));
    SimpleObjMesh again = welded;
    weld(again);
    EXPECT_TRUE(again == welded);

    SimpleObjMesh zeros{{0, 0, 1, -0.0f, 0, 1, std::nextafter(0.0f, 1.0f), 0, 1, 1, 1, 1}, {}, {0, 1, 2, 1, 2, 3}};
    std::vector<int32_t> materials{4, 5};
    weld(zeros, &materials);
    EXPECT_EQ(zeros.indices, (std::vector<uint32_t>{0, 1, 2}));   // the other face has no area
    EXPECT_EQ(materials, std::vector<int32_t>{5});
    SimpleObjMesh empty;
    weld(empty);
    EXPECT_EQ(empty, SimpleObjMesh());
}

TEST(Weld, AFaceWithoutAreaLeavesNoHole) {
    SimpleObjMesh mesh{{0, 0, 0, 2, 0, 0, 1, 0, 0, 1, 1, 0, 1, -1, 0}, {}, {0, 1, 2, 1, 0, 3, 0, 2, 4, 2, 1, 4}};   // the first is a line
    removeFlatFaces(mesh);
    EXPECT_EQ(mesh.indices, (std::vector<uint32_t>{2, 0, 3, 1, 2, 3, 0, 2, 4, 2, 1, 4}));
}

TEST(Smooth, MovesEveryVertexToTheMeanOfItsSurroundings) {
    IsoMesh triangle{{0, 0, 0, 3, 0, 0, 0, 3, 0, 7, 7, 7}, {}, {0, 1, 2, 1, 0, 0}};
    laplacian_smooth(triangle, 1);
    EXPECT_EQ(triangle.vertices, (std::vector<float>{1, 1, 0, 1, 1, 0, 1, 1, 0, 7, 7, 7}));
    laplacian_smooth(triangle, 0);
    EXPECT_EQ(triangle.vertices[0], 1);

    IsoMesh pair{{0, 0, 0, 2, 0, 0, 0, 2, 0, 2, 2, 0, 5, 5, 5}, {}, {0, 1, 2, 1, 3, 2}};
    compute_vertex_normals(pair);
    EXPECT_EQ(std::vector(pair.normals.end() - 6, pair.normals.end()), (std::vector<float>{0, 0, -1, 0, 0, 1}));
    laplacian_smooth(pair, 1);
    EXPECT_EQ(pair.vertices[0], 2 / 3.0f);
    EXPECT_EQ(pair.vertices[3], 1);  // the shared edge counts once
}

TEST_F(MeshFiles, WeldRewritesInPlace) {
    write("mtllib a.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nv 1 0 0\nv 1.00049 1 0\nv 0 1 0\nvt 1 1\nf 1/1 2/5 3/2\nf 4 5 6\n");
    SaveAnchorReturnInfo info = UndupeVertsFileWithOffset(path, {1, 0, -2});
    EXPECT_EQ(info.success, 1);
    EXPECT_EQ(info.numVerts, 4u);
    EXPECT_EQ(info.numFaces, 2u);
    EXPECT_EQ(info.offset, Eigen::Vector3f::Zero());
    EXPECT_EQ(*readFile(path), "# OBJ Exported by " + std::string(productAddress) + " \n"
              "v 1.00000 0.00000 -2.00000\nv 2.00000 0.00000 -2.00000\nv 1.00000 1.00000 -2.00000\nv 2.00049 1.00000 -2.00000\nf 1 2 3\nf 2 4 3\n");
    std::string once = *readFile(path);
    EXPECT_EQ(UndupeVertsFile(path).success, 1);
    EXPECT_EQ(*readFile(path), once);
}

TEST_F(MeshFiles, FailuresTellWhyAndLeaveTheOldFile) {
    std::string wild = write("v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 9000000\n");
    ASSERT_TRUE(writeFile(out, "old"));
    using Entry = SaveAnchorReturnInfo (*)(const std::string&, const std::string&, const Job&);
    const Entry entries[] = {
        [](const std::string& in, const std::string&, const Job& job) { return UndupeVertsFile(in, job); },
        [](const std::string& in, const std::string& out, const Job& job) { return SmoothMeshFile(in, out, 1, job); },
        [](const std::string& in, const std::string& out, const Job& job) { return SmoothMeshFileOpenMesh(in, out, 1, job); },
    };
    for (Entry entry : entries) {
        for (const std::string& input : {path, path + ".missing", folder.path().string()}) {
            Job job;
            SaveAnchorReturnInfo info = entry(input, out, job);
            EXPECT_EQ(info.success, 0);
            EXPECT_EQ(info.numVerts, 0u);
            EXPECT_NE(job.reason(), "");
        }
        EXPECT_EQ(*readFile(path), wild);
        EXPECT_EQ(*readFile(out), "old");
    }
    write("v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n");
    for (Entry entry : {entries[1], entries[2]}) EXPECT_EQ(entry(path, "/dev/full/x.obj", {}).success, 0);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 2);
}

TEST_F(MeshFiles, BothSmoothingsCalmASheet) {
    SimpleObjMesh sheet = looseSheet(40);
    ASSERT_TRUE(writeObj(path, sheet, {}));
    auto roughness = [](const std::string& file) {
        SimpleObjMesh mesh = readObj(file)->mesh;
        double sum = 0;
        for (size_t i = 1; i < mesh.positions.size(); i += 3) sum += std::abs(mesh.positions[i]);
        return sum / double(mesh.numVertices());
    };
    ASSERT_EQ(SmoothMeshFile(path, out, 0).success, 1);
    double before = roughness(out);
    SaveAnchorReturnInfo info = SmoothMeshFile(path, out, 3);
    EXPECT_EQ(info.numVerts, 41u * 41u);
    EXPECT_EQ(info.numFaces, 40u * 40u * 2);
    EXPECT_LT(roughness(out), before / 2);

    ASSERT_EQ(UndupeVertsFile(path).success, 1);
    info = SmoothMeshFileOpenMesh(path, out, 20);
    EXPECT_EQ(info.numVerts, 41u * 41u);
    EXPECT_LT(roughness(out), before / 2);
    ASSERT_EQ(SmoothMeshFileOpenMesh(path, out, 0).success, 1);
    EXPECT_TRUE(readObj(out)->mesh == readObj(path)->mesh);
}

TEST_F(MeshFiles, OpenMeshLosesNoFace) {
    // Three faces at one edge, a face back to back with another, an unused vertex.
    write("v 0 0 0\nv 1 0 0\nv 0 1 0\nv 0 -1 0\nv 0 0 1\nv 9 9 9\nf 1 2 3\nf 2 1 4\nf 1 2 5\nf 1 3 2\n");
    SaveAnchorReturnInfo info = SmoothMeshFileOpenMesh(path, out, 1);
    EXPECT_EQ(info.success, 1);
    EXPECT_EQ(info.numFaces, 4u);
    SimpleObjMesh smoothed = readObj(out)->mesh;
    EXPECT_EQ(std::vector(&smoothed.positions[15], &smoothed.positions[18]), (std::vector<float>{9, 9, 9}));
    for (float value : smoothed.positions) EXPECT_TRUE(std::isfinite(value));
}
