#include "app/recording/SampleScan.h"
#include "core/Fusion/RefineFinish.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/geometry/ObjText.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <map>

namespace {
constexpr float voxel = 0.0135f;  // metres; the floor lies far from the middles of its edges

float median(std::vector<float> values) {
    std::nth_element(values.begin(), values.begin() + long(values.size() / 2), values.end());
    return values[values.size() / 2];
}

class Refine : public testing::Test {
protected:
    const TemporaryFolder folder;
    const std::string scan = folder.path() / "scan", refined = scan + "/export_refined.obj";
    RefineMeshArgs args;

    void SetUp() override {
        args.voxel_size_mm = voxel * 1000;
        args.truncation_dist_mm = 6 * args.voxel_size_mm;
        args.smoothing_iterations = 0;
        args.simplification_fraction = 1;
        args.auto_set_simplification = false;
    }

    void writeScan(int frames = 60, float noise = 1) const {
        SampleScan sample = SampleScan::small("table");
        sample.frames = frames;
        sample.sensor.depthNoise = noise;
        ASSERT_TRUE(sample.write(scan));
    }

    std::vector<float> errors(const SimpleObjMesh& mesh) const {
        const auto scene = ar::SimulatedScene::named("table", ar::SimulatedScene::Light::Plain);
        std::vector<float> errors(mesh.numVertices());
        parallelFor(errors.size(), [&](size_t v) { errors[v] = std::abs(scene->distance(Eigen::Vector3f::Map(&mesh.positions[v * 3]))); }, 1024);
        return errors;
    }
};
}

TEST_F(Refine, BothWaysFindTheTrueSurfaceInSpiteOfABrokenDepthFile) {
    for (bool chunks : {false, true}) {
        SCOPED_TRACE(chunks ? "chunks" : "one volume");
        writeScan();
        ASSERT_TRUE(writeFile(scan + "/depth_00000.png", "damaged"));
        std::filesystem::remove(scan + "/depth_00007.png");
        Job job;
        const auto info = (chunks ? processFramesChunks : processFramesOpen3d)(scan, scan, scan, args, job);
        ASSERT_EQ(info.success, 1) << job.reason();
        const SimpleObjMesh mesh = readObj(refined)->mesh;
        EXPECT_EQ(info.numFaces, mesh.numFaces());
        EXPECT_GT(mesh.numFaces(), 100'000u);
        // With vertices at the middles of edges it would be 4 mm.
        const std::vector<float> off = errors(mesh);
        EXPECT_LT(median(off), 0.0015f);
        EXPECT_LT(std::count_if(off.begin(), off.end(), [](float error) { return error > 2 * voxel; }), long(off.size() / 100));
    }
}

/// How smooth what the mesh shows is: the share of its edges that bend by more than 30 degrees, and its faces without area.
struct Smoothness { double bent; size_t flat; };
Smoothness smoothnessOf(const SimpleObjMesh& mesh) {
    std::map<std::pair<uint32_t, uint32_t>, Eigen::Vector3f> open;
    Smoothness found{};
    size_t edges = 0;
    for (size_t i = 0; i < mesh.indices.size(); i += 3) {
        Eigen::Vector3f corners[3];
        for (size_t k = 0; k < 3; ++k) corners[k] = Eigen::Vector3f::Map(&mesh.positions[3 * size_t(mesh.indices[i + k])]);
        const Eigen::Vector3f cross = (corners[1] - corners[0]).cross(corners[2] - corners[0]), normal = cross.normalized();
        found.flat += cross.norm() == 0;
        for (size_t k = 0; k < 3; ++k) {
            const auto [edge, isNew] = open.try_emplace(std::minmax(mesh.indices[i + k], mesh.indices[i + (k + 1) % 3]), normal);
            if (!isNew) ++edges, found.bent += edge->second.dot(normal) < std::cos(30 * M_PI / 180);
        }
    }
    found.bent /= double(edges);
    return found;
}

// Rounding between the steps would dent it.
TEST_F(Refine, WhatIsSmoothStaysSmooth) {
    writeScan(60, 0.25f);
    args.voxel_size_mm = 4, args.truncation_dist_mm = 24;
    ASSERT_EQ(processFramesOpen3d(scan, scan, scan, args).success, 1);
    const Smoothness fine = smoothnessOf(readObj(refined)->mesh);
    EXPECT_LT(fine.bent, 0.005);
    EXPECT_EQ(fine.flat, 0u);
}

// A preset's "once" is once, however large the scan.
TEST_F(Refine, SmoothingOnceEvensTheSurfaceAndKeepsItTrue) {
    writeScan();
    for (auto way : {processFramesOpen3d, processFramesChunks}) {
        SimpleObjMesh meshes[2];
        for (int32_t times : {0, 1}) {
            args.smoothing_iterations = times;
            ASSERT_EQ(way(scan, scan, scan, args, {}).success, 1);
            meshes[times] = readObj(refined)->mesh;
        }
        EXPECT_LT(smoothnessOf(meshes[1]).bent, 0.6 * smoothnessOf(meshes[0]).bent);
        EXPECT_LE(median(errors(meshes[1])), median(errors(meshes[0])));
    }
}

// Both hang in the air; only what is near a wall can have strayed from it.
TEST_F(Refine, CrumbsNearAWallGoAndWhatStandsAloneStays) {
    auto addBit = [](SimpleObjMesh& mesh, float height, float size) {
        const auto first = uint32_t(mesh.numVertices());
        for (float at : {0.f, 0.f, 0.f, 1.f, 0.f, 0.f, 0.f, 1.f, 0.f, 0.f, 0.f, 1.f}) mesh.positions.push_back(at * size * voxel);
        for (size_t i = 1; i < 12; i += 3) mesh.positions[3 * first + i] += height * voxel;
        for (uint32_t corner : {0, 2, 1, 0, 1, 3, 0, 3, 2, 1, 2, 3}) mesh.indices.push_back(first + corner);
    };
    SimpleObjMesh alone, all{{0, 0, 0, 40, 0, 0, 40, 0, 40, 0, 0, 40}, {}, {0, 2, 1, 0, 3, 2}};
    for (float& at : all.positions) at *= voxel;
    addBit(all, 3, 1.5f), addBit(all, 30, 1.5f), addBit(all, 40, 0.2f);
    addBit(alone, 0, 0.2f);
    ASSERT_TRUE(finishRefinedMesh(all, args, {}, {}));
    ASSERT_TRUE(finishRefinedMesh(alone, args, {}, {}));
    EXPECT_EQ(all.numFaces(), 2u + 4u);
    EXPECT_NEAR(all.positions[all.positions.size() - 2], 30 * voxel, 1e-3);
    EXPECT_EQ(alone.numFaces(), 4u);
}

// A seam would be a row of open edges in one plane of the grid, with faces that leave this plane.
TEST_F(Refine, CubesJoinWithoutSeams) {
    writeScan(60, 0);
    args.voxel_size_mm = 6;  // two cubes along x and z
    ASSERT_EQ(processFramesChunks(scan, scan, scan, args).success, 1);
    const SimpleObjMesh mesh = readObj(refined)->mesh;
    struct Edge {
        int uses = 0;
        uint32_t opposite = 0;
    };
    std::map<std::pair<uint32_t, uint32_t>, Edge> edges;
    for (size_t i = 0; i < mesh.indices.size(); i += 3)
        for (size_t k = 0; k < 3; ++k) {
            Edge& edge = edges[std::minmax(mesh.indices[i + k], mesh.indices[i + (k + 1) % 3])];
            ++edge.uses;
            edge.opposite = mesh.indices[i + (k + 2) % 3];
        }
    std::map<std::pair<int, int>, int> openInPlane;
    for (const auto& [ends, edge] : edges)
        for (int axis = 0; axis < 3 && edge.uses == 1; axis += 2) {
            auto millimetres = [&](uint32_t vertex) { return int(std::lround(mesh.positions[vertex * 3 + size_t(axis)] * 1000)); };
            const int at = millimetres(ends.first);
            if (at == millimetres(ends.second) && at != millimetres(edge.opposite)) ++openInPlane[{axis, at}];
        }
    int most = 0;
    for (const auto& [plane, open] : openInPlane) most = std::max(most, open);
    EXPECT_LT(most, 100);
}

TEST_F(Refine, FailureKeepsTheEarlierMesh) {
    writeScan(12);
    ASSERT_TRUE(writeFile(refined, "earlier"));
    for (auto way : {processFramesOpen3d, processFramesChunks}) {
        Job job([&](float done) { if (done > 0.4f) job.cancel(); });
        EXPECT_EQ(way(scan, scan, scan, args, job).success, 0);
        EXPECT_EQ(job.reason(), "Cancelled");

        RefineMeshArgs none = args;
        none.voxel_size_mm = 0.4f;
        Job refused;
        EXPECT_EQ(way(scan, scan, scan, none, refused).success, 0);
        EXPECT_EQ(refused.reason(), "The voxel size must be at least 1 mm");

        none = args;
        none.truncation_dist_mm = 0;
        Job flat;
        EXPECT_EQ(way(scan, scan, scan, none, flat).success, 0);
        EXPECT_EQ(flat.reason(), "The truncation distance must be more than 0 mm");

        none = args;
        none.min_confidence = 3;  // no depth is that sure
        EXPECT_EQ(way(scan, scan, scan, none, {}).success, 0);
    }
    EXPECT_EQ(*readFile(refined), "earlier");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
}

TEST_F(Refine, MemoryGrowsWithTheSquareOfTheDetail) {
    writeScan(12);
    const uint64_t coarse = refineMemoryEstimate(scan, scan, args);
    args.voxel_size_mm /= 2;
    EXPECT_GT(coarse, 10u << 20);
    EXPECT_NEAR(double(refineMemoryEstimate(scan, scan, args)) / double(coarse), 4, 1e-3);
}
