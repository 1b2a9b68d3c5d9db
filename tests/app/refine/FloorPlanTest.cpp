#include "app/refine/FloorPlan.h"

#include "app/recording/SampleScan.h"
#include "core/base/OutputFile.h"
#include "tests/support/FolderContents.h"
#include "tests/support/StandIn.h"

#include <gtest/gtest.h>

#include <thread>

namespace fs = std::filesystem;
using nlohmann::json;

namespace {
struct FloorPlanTest : testing::Test {
    StandIn server;
    TemporaryFolder folder;
    std::shared_ptr<Scan> scan;
    FloorPlanService service{.address = server.address + "/floor-plans", .pause = 0.05, .patience = 2};

    void SetUp() override {
        SampleScan sample = SampleScan::small("room");
        sample.frames = 60;
        ASSERT_TRUE(sample.write(folder.path()));
        scan = Scan::init(folder.path());
    }
    std::string reason() {
        const auto plan = findFloorPlan(*scan, service);
        return plan ? "a plan" : plan.reason();
    }
};
}

TEST_F(FloorPlanTest, LiesOnTheTrueWalls) {
    const auto plan = findFloorPlan(*scan, service);
    ASSERT_TRUE(plan) << plan.reason();
    ASSERT_EQ(plan->walls.size(), 4u);
    const Eigen::AlignedBox3f room = ar::SimulatedScene::named("room", ar::SimulatedScene::Light::Plain)->bounds();
    for (const auto& wall : plan->walls)
        for (float along : {0.f, 0.5f, 1.f}) {
            const Eigen::Vector3f point = plan->corners[wall[0]] + along * (plan->corners[wall[1]] - plan->corners[wall[0]]);
            const Eigen::Array3f distance = (point - room.min()).array().abs().min((room.max() - point).array().abs());
            EXPECT_LT(std::min(distance.x(), distance.z()), 0.05f) << point.transpose();
            EXPECT_NEAR(point.y(), 0, 0.03f);
        }
    EXPECT_TRUE(fs::exists(folder.path() / "fp_point_cloud.ply"));
    const json upload = server.requests()[0];
    EXPECT_EQ(upload["path"], "/floor-plans/upload");
    EXPECT_EQ(server.requests()[1]["path"].get<std::string>() + ".zip", "/floor-plans/download/" + upload["parts"][0]["fileName"].get<std::string>());
}

TEST_F(FloorPlanTest, WhateverTheServiceDoesTheRunEnds) {
    const std::string upload = "POST /floor-plans/upload";
    server.rules({{upload, {{"status", 403}}}});
    EXPECT_EQ(reason(), "Upload failed");
    server.rules({{upload, {{"breaks", 100}}}});
    EXPECT_TRUE(reason().starts_with("Upload failed: The server can't be reached"));
    server.rules({{upload, {{"silent", true}}}});
    const Job job;
    std::jthread stop([&] { std::this_thread::sleep_for(std::chrono::seconds(4)), job.cancel(); });
    EXPECT_EQ(findFloorPlan(*scan, service, job).reason(), "Cancelled");

    service.address += "/none";   // takes the upload, and never has a plan
    server.rules({{"POST /floor-plans/none/upload", {{"status", 201}}}});
    EXPECT_EQ(reason(), "Timed out");

    service.address = "http://example.com";
    EXPECT_EQ(reason(), "Upload failed: \"http://example.com/upload\" isn't encrypted: it must begin with https");
}

TEST_F(FloorPlanTest, ASceneWithoutSurfaceSendsNothing) {
    ASSERT_TRUE(writeFile(folder.path() / "export.obj", "v 0 0 0\n"));
    const auto before = contentsOf(folder.path());
    EXPECT_NE(reason(), "a plan");
    fs::remove(folder.path() / "export.obj");
    EXPECT_EQ(reason(), "The scan has no mesh");
    EXPECT_TRUE(server.requests().empty());
}

TEST(FloorPlan, LeavesOutWhatDoesntFitInAnAnswer) {
    const FloorPlanFrame frame{.x = -2.2f, .z = -1.1f, .side = 4.4f, .floorHeight = 0.5f};
    const auto plan = readFloorPlan(R"({"nodes": [[9, 9], [128, 64, 7], [256e9, 0], [0, 64], [3], "x", [-1, 0]],
                                        "edges": [[1, 3], [1, 2], [0, 7], [1], [5, 1], [4, 1], [6, 1], [-1, 0], [1, 1], null, ["a", 1], [1e300, 1]]})", frame);
    ASSERT_TRUE(plan);
    ASSERT_EQ(plan->walls.size(), 1u);
    ASSERT_EQ(plan->corners.size(), 2u);
    EXPECT_TRUE(plan->corners[0].isApprox(Eigen::Vector3f(0, 0.5f, 0), 1e-5f)) << plan->corners[0].transpose();
    for (const char* answer : {"", "<html>", "[]", "{}", R"({"nodes": []})", R"({"nodes": {}, "edges": []})"}) EXPECT_FALSE(readFloorPlan(answer, frame)) << answer;
}
