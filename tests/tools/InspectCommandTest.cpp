#include "app/recording/SampleScan.h"
#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"
#include "core/geometry/ObjText.h"
#include "tools/Command.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>

namespace {
int run(std::vector<std::string> words) {
    words.insert(words.begin(), "inspect");
    return runCommandLine(std::move(words));
}

float medianError(const std::vector<float>& points) {
    const auto scene = ar::SimulatedScene::named("table", ar::SimulatedScene::Light::Plain);
    std::vector<float> errors;
    for (size_t i = 0; i + 2 < points.size(); i += 3) errors.push_back(std::abs(scene->distance(Eigen::Vector3f::Map(&points[i]))));
    std::nth_element(errors.begin(), errors.begin() + long(errors.size() / 2), errors.end());
    return errors[errors.size() / 2];
}
}

TEST(InspectCommand, EveryEngineShowsTheTrueSurface) {
    TemporaryFolder folder;
    const std::string scan = folder.path() / "scan";
    const auto out = folder.path() / "new" / "out";
    SampleScan sample = SampleScan::small("table");
    sample.frames = 12;
    ASSERT_TRUE(sample.write(scan));
    ASSERT_TRUE(writeFile(scan + "/depth_00007.png", "damaged"));

    for (const char* engine : {"hashed", "dense", "grid"}) ASSERT_EQ(run({scan, "--out", out, "--engine", engine}), 0) << engine;

    for (const char* name : {"max_z_OV.png", "rgb_OV_cpu.png", "raycast_normal.jpg"}) {
        const auto picture = readImage(out / name);
        ASSERT_TRUE(picture) << name;
        const auto [least, most] = std::minmax_element(picture->data.begin(), picture->data.end());
        EXPECT_GT(*most - *least, 100) << name;
    }
    const std::pair<const char*, float> meshes[] = {{"tsdf.obj", 0.0072f}, {"tsdf_smooth.obj", 0.004f}, {"tsdf_old.obj", 0.0036f}, {"tsdf_mc2.obj", 0.002f}};
    for (const auto& [name, tolerance] : meshes) {
        const auto read = readObj(out / name);
        ASSERT_TRUE(read) << name;
        EXPECT_GT(read->mesh.numFaces(), 50'000u) << name;
        EXPECT_LT(medianError(read->mesh.positions), tolerance) << name;
    }
    const std::string cloud = *readFile(out / "tsdf_old.ply");
    const size_t begin = cloud.find("end_header\n") + 11;
    std::vector<float> points((cloud.size() - begin) / sizeof(float));
    std::memcpy(points.data(), cloud.data() + begin, points.size() * sizeof(float));
    EXPECT_NE(cloud.find("element vertex " + std::to_string(points.size() / 3) + "\n"), std::string::npos);
    EXPECT_LT(medianError(points), 0.006f);
}

TEST(InspectCommand, TellsWhatIsWrong) {
    TemporaryFolder folder;
    const std::string scan = folder.path() / "scan", out = folder.path() / "out";
    SampleScan sample = SampleScan::small("table");
    sample.frames = 3;
    ASSERT_TRUE(sample.write(scan));
    EXPECT_EQ(run({scan}), 2);
    EXPECT_EQ(run({scan, "--out", out, "--engine", "other"}), 2);
    ASSERT_TRUE(writeFile(out, "a file"));
    for (const char* engine : {"hashed", "dense", "grid"}) EXPECT_EQ(run({scan, "--out", out, "--engine", engine}), 1);
    EXPECT_EQ(*readFile(out), "a file");
}
