#include "app/refine/Simplify.h"

#include "core/base/OutputFile.h"
#include "core/geometry/ObjText.h"
#include "core/meshing/MeshFiles.h"
#include "tests/support/HostileMeshes.h"

#include <Eigen/Geometry>
#include <csignal>
#include <gtest/gtest.h>
#include <sys/resource.h>

namespace {
struct Edit {
    std::string name;
    std::function<SaveAnchorReturnInfo(const std::string& input, const std::string& output, const Job& job)> run;
};

std::vector<Edit> edits() {
    std::vector<Edit> all{
        {"weld", [](auto& in, auto& out, auto& job) { return SmoothMeshFile(in, out, 0, job); }},
        {"smooth", [](auto& in, auto& out, auto& job) { return SmoothMeshFile(in, out, 1, job); }},
        {"gentle", [](auto& in, auto& out, auto& job) { return SmoothMeshFileOpenMesh(in, out, 2, job); }},
    };
    for (const Simplifier& method : simplifiers())
        all.push_back({method.name, [&](auto& in, auto& out, auto& job) { return method.run(in, out, 0.2f, job); }});
    return all;
}

double areaOf(const SimpleObjMesh& mesh) {
    auto corner = [&](size_t i) { return Eigen::Vector3f(&mesh.positions[3 * size_t(mesh.indices[i])]).cast<double>().eval(); };
    double area = 0;
    for (size_t i = 0; i < mesh.indices.size(); i += 3) area += (corner(i + 1) - corner(i)).cross(corner(i + 2) - corner(i)).norm() / 2;
    return area;
}
}

TEST(MeshEdits, MakeSomethingSoundOfAnyFileOrTellWhyNot) {
    const TemporaryFolder folder;
    const std::string in = folder.path() / "in.obj", out = folder.path() / "out.obj";
    for (const HostileMesh& hostile : hostileMeshes()) {
        ASSERT_TRUE(writeFile(in, hostile.text));
        for (const Edit& edit : edits()) {
            SCOPED_TRACE(hostile.name + ", " + edit.name);
            ASSERT_TRUE(writeFile(out, "old"));
            const Job job;
            const SaveAnchorReturnInfo info = edit.run(in, out, job);
            if (info.success < 1) {
                EXPECT_NE(job.reason(), "");
                EXPECT_EQ(readFile(out).value(), "old");
                EXPECT_EQ(info.numFaces, info.inputNumFaces);
                EXPECT_TRUE(!hostile.readable || info.inputNumFaces < 20 || !hostile.area) << job.reason();
                continue;
            }
            EXPECT_TRUE(hostile.readable);
            const auto result = readObj(out);
            ASSERT_TRUE(result) << result.reason();
            EXPECT_GT(result->mesh.numFaces(), 0u);
            EXPECT_LE(result->mesh.numFaces(), info.inputNumFaces);
            EXPECT_EQ(result->mesh.numFaces(), info.numFaces);
            EXPECT_EQ(result->mesh.numVertices(), info.numVerts);
            if (hostile.area) {
                EXPECT_NEAR(areaOf(result->mesh), hostile.area, 0.2);   // smoothing draws the border in
            }
        }
        EXPECT_EQ(readFile(in).value(), hostile.text);
    }
}

TEST(MeshEdits, TellWhatTheyLeaveOut) {
    const TemporaryFolder folder;
    const std::string in = folder.path() / "in.obj", out = folder.path() / "out.obj";
    const std::string sheet = hostileMeshes()[6].text;
    struct Case { std::string text, word; };
    for (const Case& one : {Case{sheet + "v 0 0 0 1.0 # a weight\n", ""}, Case{sheet + "v 0 0 0 1 0.5 0\n", "colors"},
                            Case{hostileMeshes()[7].text, "texture coordinates"}, Case{"usemtl red\n" + sheet, "materials"}}) {
        ASSERT_TRUE(writeFile(in, one.text));
        for (const Edit& edit : edits()) {
            SCOPED_TRACE(one.word + ", " + edit.name);
            std::string notes;
            const Job job({}, [&](const std::string& note) { notes += note.ends_with("left out") ? note : ""; });
            ASSERT_EQ(edit.run(in, out, job).success, 1);
            const bool whole = one.word.empty() || readFile(out)->find("usemtl red") != std::string::npos;
            EXPECT_TRUE(whole ? notes.empty() : notes.find(one.word) != std::string::npos) << notes;
        }
    }
}

TEST(MeshEdits, StopWhenAskedFromOutside) {
    const TemporaryFolder folder;
    const std::string in = folder.path() / "in.obj", out = folder.path() / "out.obj";
    ASSERT_TRUE(writeFile(in, hostileMeshes()[7].text));
    for (const Edit& edit : edits()) {
        SCOPED_TRACE(edit.name);
        // At any of the moments when the work asks, also while no progress is told.
        for (int patience : {0, 1, 2, 3, 5, 8, 1'000'000}) {
            ASSERT_TRUE(writeFile(out, "old"));
            std::atomic<int> left = patience;
            const Job job({}, {}, [&] { return left-- <= 0; });
            const bool done = edit.run(in, out, job).success == 1;
            EXPECT_TRUE(done ? patience >= 3 : patience < 100);   // the last time is when all is written
            EXPECT_EQ(readFile(out).value() != "old", done);
            EXPECT_TRUE(done || job.reason() == "Cancelled") << job.reason();
        }
    }
}

TEST(MeshEdits, FullDiskCostsNothing) {
    const TemporaryFolder folder;
    const std::string in = folder.path() / "in.obj", out = folder.path() / "out.obj";
    ASSERT_TRUE(writeFile(in, hostileMeshes()[7].text));
    ASSERT_TRUE(writeFile(out, "old"));
    rlimit before{};   // a limit on the size of files acts like a disk that fills up
    getrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, SIG_IGN);
    for (const Edit& edit : edits()) {
        SCOPED_TRACE(edit.name);
        const Job job;
        const rlimit small{10'000, before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &small);
        const SaveAnchorReturnInfo info = edit.run(in, out, job);
        setrlimit(RLIMIT_FSIZE, &before);
        EXPECT_EQ(info.success, 0);
        EXPECT_EQ(job.reason(), "Can't write \"" + out + "\": File too large");
        EXPECT_EQ(readFile(out).value(), "old");
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 2);
    }
}
