#include "core/meshing/SimplifyFiles.h"

#include "tests/support/NoisyRoom.h"
#include "core/base/FewThreads.h"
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
#include <set>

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
        {"combo", [](auto& in, auto& out, auto& job) { return SimplifyMeshFileCombo(in, out, 0.2f, job); }, 0.19, 0.2},
        {"vcg", [](auto& in, auto& out, auto& job) { return SimplifyMeshFileVCG(in, out, 0.2f, job); }, 0.19, 0.2},
        {"shape", [](auto& in, auto& out, auto& job) { return EqualizeMeshFaces(in, out, 0.2f, job); }, 0.19, 0.95},
        {"openmesh", [](auto& in, auto& out, auto& job) { return SimplifyMeshFileOpenMesh(in, out, 0.2f, job); }, 0.19, 0.21},
        {"chunks", [](auto& in, auto& out, auto& job) { return SimplifyMeshFileChunks(in, out, 0.2f, job); }, 0.15, 0.21},
    };
    TemporaryFolder folder;
    const std::string in = folder.path() / "in.obj", out = folder.path() / "out.obj";
    const SimpleObjMesh room = noisyRoom(60'000, 0.001f);
    ASSERT_TRUE(writeObj(in, room, {}));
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

TEST(Chunks, NoCutShowsInALargeRoom) {
    const SimpleObjMesh room = noisyRoom(400'000, 0.001f);
    const MeshParts parts = partsOf(room, 50'000);
    EXPECT_GT(parts.ends.size(), 5u);
    EXPECT_EQ(std::set(parts.faces.begin(), parts.faces.end()).size(), room.numFaces());
    TemporaryFolder folder;
    const std::string path = folder.path() / "room.obj";
    ASSERT_TRUE(writeObj(path, room, {}));
    const SaveAnchorReturnInfo info = SimplifyMeshFileChunks(path, path, 0.05f);
    ASSERT_EQ(info.success, 1);
    EXPECT_NEAR(double(info.numFaces) / double(info.inputNumFaces), 0.05, 0.0001);
    const SimpleObjMesh small = readObj(path)->mesh;
    EXPECT_EQ(oddEdges(small), 0u);
    EXPECT_LT(rmsDistance(small), 0.004);
}

TEST(FastSimplify, AsNearToTheTruthAsTheCarefulWayOnAnyNumberOfThreads) {
    const SimpleObjMesh room = noisyRoom(150'000, 0.004f);
    const size_t target = room.numFaces() / 20;
    SimpleObjMesh fast = room, alone = room, careful = room;
    simplifyFast(fast, target);
    withFewThreads(1, [&] { simplifyFast(alone, target); });
    collapseEdges(careful, target);
    EXPECT_EQ(fast, alone);
    EXPECT_EQ(oddEdges(fast), 0u);
    EXPECT_GT(fast.numFaces(), target * 99 / 100);
    EXPECT_LT(rmsDistance(fast), 1.05 * rmsDistance(careful));
}

TEST(FastSimplify, FacesKeepTheirMaterialsAcrossPieces) {
    ObjText content;
    content.mesh = noisyRoom(100'000, 0);
    auto onFloor = [&](size_t face) {
        float highest = 0;
        for (size_t k = 0; k < 3; ++k) highest = std::max(highest, content.mesh.positions[3 * size_t(content.mesh.indices[3 * face + k]) + 1]);
        return int32_t(highest < 0.1f);
    };
    for (size_t face = 0; face < content.mesh.numFaces(); ++face) {
        content.faceMaterials.push_back(onFloor(face));
        if (face % 3 == 0) std::swap(content.mesh.indices[3 * face], content.mesh.indices[3 * face + 1]);   // some seen from behind
    }
    simplify_mesh(content, 20'000);
    ASSERT_EQ(content.faceMaterials.size(), content.mesh.numFaces());
    EXPECT_LE(content.mesh.numFaces(), 20'000u);
    size_t wrong = 0;
    for (size_t face = 0; face < content.mesh.numFaces(); ++face) wrong += content.faceMaterials[face] != onFloor(face);
    EXPECT_LT(wrong, 400u);   // along its edge
}

TEST(FastSimplify, TakesLooseAndDoubleSidedFaces) {
    SimpleObjMesh room = noisyRoom(10'000, 0);
    room.indices.resize(3 * 4'000);
    SimpleObjMesh loose, doubled = room;
    for (size_t i = 0; i < room.indices.size(); ++i) {
        loose.indices.push_back(uint32_t(i));
        loose.positions.insert(loose.positions.end(), &room.positions[3 * size_t(room.indices[i])], &room.positions[3 * size_t(room.indices[i])] + 3);
        doubled.indices.push_back(room.indices[i - i % 3 + 2 - i % 3]);
    }
    for (SimpleObjMesh* mesh : {&loose, &doubled}) {
        const size_t target = mesh->numFaces() / 10;
        simplifyFast(*mesh, target);
        EXPECT_LE(mesh->numFaces(), target);
        EXPECT_GT(mesh->numFaces(), target / 2);
    }
}

// Metres, millimetres, kilometres, and metres in the coordinates of a survey.
TEST(SimplifyFiles, EveryMethodWorksInAnyUnitAndPlace) {
    struct Place {
        const char* name;
        float unit;
        std::array<double, 3> origin;
    };
    using Method = SaveAnchorReturnInfo (*)(const std::string&, const std::string&, float, const Job&);
    const TemporaryFolder folder;
    const std::string in = folder.path() / "in.obj", out = folder.path() / "out.obj";
    const SimpleObjMesh room = noisyRoom(30'000, 0.001f);
    for (const Method method : {Method(SimplifyMeshFile), Method(SimplifyMeshFileCombo), Method(SimplifyMeshFileVCG), Method(EqualizeMeshFaces), Method(SimplifyMeshFileOpenMesh)}) {
        double faces = 0;
        for (const Place& place : {Place{"metres", 1, {}}, Place{"millimetres", 1000, {}}, Place{"kilometres", 0.001f, {}}, Place{"far away", 1, {448'000, 5'412'000, 0}}}) {
            SCOPED_TRACE(place.name);
            ObjText content;
            content.origin = place.origin, content.mesh = room;
            for (float& value : content.mesh.positions) value *= place.unit;
            ASSERT_TRUE(writeObj(in, content, {}));
            ASSERT_EQ(method(in, out, 0.2f, {}).success, 1);
            ObjText read = readObj(out, {.origin = true}).value();
            SimpleObjMesh& small = read.mesh;
            if (!faces) faces = double(small.numFaces());
            EXPECT_NEAR(double(small.numFaces()), faces, 0.01 * faces);
            for (size_t i = 0; i < small.positions.size(); ++i)
                small.positions[i] = float(read.origin[i % 3] - place.origin[i % 3] + small.positions[i]) / place.unit;
            EXPECT_LT(rmsDistance(small), 0.004);
        }
    }
}
