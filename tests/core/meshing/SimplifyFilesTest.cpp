#include "core/meshing/SimplifyFiles.h"

#include "tests/support/NoisyRoom.h"
#include "core/base/OutputFile.h"
#include "core/geometry/ObjText.h"
#include "core/meshing/Chunks.h"
#include "core/meshing/EdgeCollapse.h"
#include "core/meshing/FastSimplify.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <map>

namespace {
/// Edges that don't have exactly two faces; the room has none.
size_t oddEdges(const SimpleObjMesh& mesh) {
    std::map<std::pair<uint32_t, uint32_t>, int> uses;
    for (size_t i = 0; i < mesh.indices.size(); ++i) ++uses[std::minmax(mesh.indices[i], mesh.indices[i % 3 == 2 ? i - 2 : i + 1])];
    return size_t(std::count_if(uses.begin(), uses.end(), [](auto& use) { return use.second != 2; }));
}

double rmsDistance(const SimpleObjMesh& mesh) {
    double sum = 0;
    for (size_t f = 0; f < mesh.numFaces(); ++f) {
        Eigen::Vector3f centre = Eigen::Vector3f::Zero();
        for (size_t k = 0; k < 3; ++k) centre += Eigen::Vector3f(&mesh.positions[3 * size_t(mesh.indices[3 * f + k])]) / 3;
        sum += std::pow(distanceToRoom(centre), 2);
    }
    return std::sqrt(sum / double(mesh.numFaces()));
}
}

TEST(SimplifyFiles, EveryMethodKeepsTheShape) {
    struct Case {
        const char* name;
        std::function<SaveAnchorReturnInfo(const std::string&, const std::string&, const Job&)> run;
        double least, most;  // share of the faces that may remain
    };
    const Case cases[] = {
        {"combo", [](auto& in, auto& out, auto& job) { return SimplifyMeshFileCombo(in, out, 0.2f, job); }, 0.2, 0.3},
        {"vcg", [](auto& in, auto& out, auto& job) { return SimplifyMeshFileVCG(in, out, 0.2f, job); }, 0.19, 0.2},
        {"shape", [](auto& in, auto& out, auto& job) { return EqualizeMeshFaces(in, out, 0.2f, job); }, 0.19, 0.95},
        {"openmesh", [](auto& in, auto& out, auto& job) { return SimplifyMeshFileOpenMesh(in, out, 0.2f, job); }, 0.19, 0.21},
        {"chunks", [](auto& in, auto& out, auto& job) { return SimplifyMeshFileChunks(in, out, false, 0.2f, job); }, 0.15, 0.21},
    };
    TemporaryFolder folder;
    const std::string in = folder.path() / "in.obj", out = folder.path() / "out.obj";
    const SimpleObjMesh room = noisyRoom(60'000, 0.001f);
    ASSERT_TRUE(writeObj(in, room, {.numbers = ObjNumbers::SixDigits}));
    for (const Case& method : cases) {
        SCOPED_TRACE(method.name);
        const SaveAnchorReturnInfo info = method.run(in, out, {});
        ASSERT_EQ(info.success, 1);
        const SimpleObjMesh mesh = readObj(out).value().mesh;
        EXPECT_EQ(mesh.numFaces(), info.numFaces);
        EXPECT_GE(double(mesh.numFaces()), method.least * double(room.numFaces()) - 2);
        EXPECT_LE(double(mesh.numFaces()), method.most * double(room.numFaces()) + 2);
        EXPECT_LT(rmsDistance(mesh), 0.004);
        EXPECT_EQ(oddEdges(mesh), 0u);

        ASSERT_TRUE(writeFile(out, "old"));
        Job cancelled;
        cancelled.cancel();
        EXPECT_EQ(method.run(in, out, cancelled).success, 0);
        EXPECT_EQ(method.run(folder.path() / "none.obj", out, {}).success, 0);
        EXPECT_EQ(readFile(out).value(), "old");
    }
}

TEST(Chunks, CutsLeaveNoSeamAndNoFaceOut) {
    SimpleObjMesh room = noisyRoom(20'000, 0.001f);
    // A triangle that crosses many cubes without a corner in them, far from the rest.
    const uint32_t first = uint32_t(room.numVertices());
    for (float value : {-30.f, 9.f, -30.f, 30.f, 9.f, -29.f, 0.f, 9.f, 30.f}) room.positions.push_back(value);
    room.indices.insert(room.indices.end(), {first, first + 1, first + 2});
    auto area = [](const SimpleObjMesh& mesh) {
        double sum = 0;
        for (size_t f = 0; f < mesh.numFaces(); ++f) {
            Eigen::Vector3d p[3];
            for (size_t k = 0; k < 3; ++k) p[k] = Eigen::Vector3f(&mesh.positions[3 * size_t(mesh.indices[3 * f + k])]).cast<double>();
            const Eigen::Vector3d normal = (p[1] - p[0]).cross(p[2] - p[0]);
            sum += normal.norm() / 2;
        }
        return sum;
    };
    const std::vector<SimpleObjMesh> chunks = splitIntoChunks(room);
    EXPECT_GT(chunks.size(), 8u);
    const SimpleObjMesh joined = joinChunks(chunks);
    EXPECT_NEAR(area(joined) / area(room), 1, 1e-5);
    size_t open = oddEdges(joined);
    EXPECT_LT(open, 60u);  // the border of the lone triangle only, cut into pieces
    EXPECT_GE(open, 3u);
}
