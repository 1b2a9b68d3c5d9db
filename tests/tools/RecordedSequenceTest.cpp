#include "app/recording/SampleScan.h"
#include "core/base/Log.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/ObjText.h"
#include "tests/support/FolderContents.h"
#include "tests/support/SequenceOf.h"
#include "tools/Command.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <set>

namespace {
/// The share of points that have none of `others` closer than the distance.
float shareAlone(const std::vector<float>& points, const std::vector<float>& others, float distance) {
    using Cell = std::array<int, 3>;
    std::vector<std::pair<Cell, Eigen::Vector3f>> sorted;
    auto cellOf = [&](const Eigen::Vector3f& p) { return Cell{int(std::floor(p.x() / distance)), int(std::floor(p.y() / distance)), int(std::floor(p.z() / distance))}; };
    for (size_t i = 0; i < others.size(); i += 3) sorted.emplace_back(cellOf(Eigen::Vector3f::Map(&others[i])), Eigen::Vector3f::Map(&others[i]));
    auto before = [](const auto& a, const auto& b) { return a.first < b.first; };
    std::sort(sorted.begin(), sorted.end(), before);
    size_t alone = 0;
    for (size_t i = 0; i < points.size(); i += 3) {
        const Eigen::Vector3f p = Eigen::Vector3f::Map(&points[i]);
        const Cell cell = cellOf(p);
        bool found = false;
        for (int n = 0; n < 27 && !found; ++n) {
            const std::pair<Cell, Eigen::Vector3f> near{{cell[0] + n % 3 - 1, cell[1] + n / 3 % 3 - 1, cell[2] + n / 9 - 1}, {}};
            const auto [from, to] = std::equal_range(sorted.begin(), sorted.end(), near, before);
            found = std::any_of(from, to, [&](const auto& other) { return (other.second - p).norm() < distance; });
        }
        alone += !found;
    }
    return float(alone) / float(points.size() / 3);
}
}

TEST(RecordedSequence, FusesIntoTheMeshOfTheScan) {
    TemporaryFolder folder;
    const std::string scan = folder.path() / "scan", sequence = folder.path() / "sequence";
    SampleScan sample = SampleScan::small("table");
    sample.frames = 60;
    ASSERT_TRUE(sample.write(scan));
    writeSequenceOf(scan, true, 1, sequence);
    const auto before = contentsOf(sequence);

    // The sensor's offset is taken off the scan's depth, and nothing off the sequence's.
    for (const char* engine : {"", "--dense"}) {
        SCOPED_TRACE(engine);
        std::vector<float> meshes[2];
        for (const std::string& source : {scan, sequence}) {
            const std::string mesh = source + ".obj";
            std::vector<std::string> words{"fuse", source, "--out", mesh, "--set", "maxDepthRange=4", "--set", "useWeirdDepthOffset=true", "--set", "confidenceThreshold=1"};
            if (*engine) words.push_back(engine);
            ASSERT_EQ(runCommandLine(words), 0);
            meshes[source == sequence] = readObj(mesh)->mesh.positions;
        }
        ASSERT_GT(meshes[0].size(), 150'000u);
        // Whole millimetres decide at the fringe, where a last frame makes the surface; the offset would part nearly all of it.
        EXPECT_LT(shareAlone(meshes[0], meshes[1], 0.009f), 0.002f);
        EXPECT_LT(shareAlone(meshes[1], meshes[0], 0.009f), 0.002f);
    }
    EXPECT_EQ(contentsOf(sequence), before);
}

TEST(RecordedSequence, EveryEngineShowsIt) {
    TemporaryFolder folder;
    const std::string scan = folder.path() / "scan", sequence = folder.path() / "sequence", out = folder.path() / "out";
    SampleScan sample = SampleScan::small("table");
    sample.frames = 12;
    ASSERT_TRUE(sample.write(scan));
    writeSequenceOf(scan, true, 1, sequence);

    for (const char* engine : {"hashed", "dense", "grid"}) ASSERT_EQ(runCommandLine({"inspect", sequence, "--out", out, "--engine", engine}), 0) << engine;
    std::vector<std::string> written;
    for (const auto& [name, text] : contentsOf(out)) written.push_back(name);
    EXPECT_EQ(written, (std::vector<std::string>{"max_z_OV.png", "raycast_normal.jpg", "rgb_OV_cpu.png", "tsdf.obj", "tsdf.ply", "tsdf_smooth.obj"}));

    // In the first camera's coordinates: behind its picture lies the scene's surface.
    const std::string cloud = *readFile(out + "/tsdf.ply");
    const size_t begin = cloud.find("end_header\n") + 11;
    std::vector<Eigen::Vector3f> points((cloud.size() - begin) / sizeof(Eigen::Vector3f));
    std::memcpy(static_cast<void*>(points.data()), cloud.data() + begin, points.size() * sizeof points[0]);
    ASSERT_GT(points.size(), 50'000u);
    const auto scene = ar::SimulatedScene::named("table", ar::SimulatedScene::Light::Plain);
    const Eigen::Affine3f worldFromCamera(flipCameraAxes(sample.truePose(0)));
    std::vector<float> errors;
    for (const Eigen::Vector3f& point : points) errors.push_back(std::abs(scene->distance(worldFromCamera * point)));
    std::nth_element(errors.begin(), errors.begin() + long(errors.size() / 2), errors.end());
    EXPECT_LT(errors[errors.size() / 2], 0.006f);
}

TEST(RecordedSequence, TellsWhatIsWrongAndKeepsWhatWasThere) {
    TemporaryFolder folder;
    const std::string scan = folder.path() / "scan", sequence = folder.path() / "sequence", mesh = folder.path() / "mesh.obj";
    SampleScan sample = SampleScan::small("table");
    sample.frames = 3;
    ASSERT_TRUE(sample.write(scan));
    writeSequenceOf(scan, true, 1, sequence);
    ASSERT_TRUE(writeFile(mesh, "earlier"));
    EXPECT_EQ(runCommandLine({"info", sequence}), 1);

    const std::string intrinsics = sequence + "/camera-intrinsics.txt";
    std::filesystem::rename(intrinsics, folder.path() / "private");
    std::filesystem::create_symlink("../private", intrinsics);
    EXPECT_EQ(runCommandLine({"fuse", sequence, "--out", mesh}), 1);
    std::filesystem::remove(intrinsics);
    for (const char* text : {"", "500 0 320 0 500 240 0 0", "500 0 320 0 nan 240 0 0 1", "500 0 0 0 500 0 320 240 1", "5 0 320 0 5 240 0 0 1"}) {
        ASSERT_TRUE(writeFile(intrinsics, text));
        EXPECT_EQ(runCommandLine({"fuse", sequence, "--out", mesh}), 1) << text;
    }
    std::filesystem::remove(intrinsics);
    EXPECT_EQ(runCommandLine({"fuse", sequence, "--out", mesh}), 1);
    EXPECT_EQ(*readFile(mesh), "earlier");
}
