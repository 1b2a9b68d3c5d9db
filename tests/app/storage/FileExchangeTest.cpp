#include "app/storage/FileExchange.h"

#include "app/storage/ScanRun.h"
#include "core/base/Json.h"
#include "tests/app/storage/Dying.h"

#include <gtest/gtest.h>

#include <fstream>
#include <map>
#include <thread>

namespace fs = std::filesystem;

namespace {
using Contents = std::map<std::string, std::string>;

void write(const fs::path& folder, const Contents& files) {
    for (const auto& [name, text] : files) {
        fs::create_directories((folder / name).parent_path());
        std::ofstream(folder / name) << text;
    }
}

/// What a user or a copy finds there.
Contents read(const fs::path& folder) {
    Contents files;
    for (fs::recursive_directory_iterator entry(folder), end; entry != end; ++entry) {
        if (isWorkingFile(entry->path())) entry.disable_recursion_pending();
        else if (entry->is_regular_file()) files[entry->path().lexically_relative(folder)] = readFile(entry->path()).value();
    }
    return files;
}

const Contents earlier{{"export.obj", "v 0 0 0\n"}, {"export_refined.obj", "old mesh"}, {"optimized_poses/a", "old pose"},
                       {"optimized_poses/b", "old pose"}, {"textured_output.jpg", "texture"}, {"textured_output.obj", "textured"}};

struct FileExchange : testing::Test {
    TemporaryFolder parent{fs::exists("/dev/shm") ? "/dev/shm" : ""};   // hundreds of exchanges
    const fs::path folder = parent.path() / "scan";
    std::shared_ptr<Scan> scan;

    void start() {
        fs::remove_all(folder);
        write(folder, earlier);
        scan = Scan::init(folder);
        scan->scanInfo.emplace();
        scan->scanInfo->title = "Chair", scan->scanInfo->numFaces = 1;
        ASSERT_TRUE(scan->saveScanInfo());
    }

    /// New mesh and poses, one new file, no texture, another count.
    Result<void> process() {
        auto run = ScanRun::begin(*scan);
        if (!run) return run.failure();
        write(run->folder(), {{"export_refined.obj", "new mesh"}, {"optimized_poses/a", "new pose"}, {"points.ply", "new"}});
        return run->finish(*scan, {"export_refined.obj", "optimized_poses", "points.ply"}, {"textured_output.obj", "textured_output.jpg", "tracks.mp4"},
                           [](ScanInfo& record) { record.numFaces = 2; });
    }
};
}

TEST_F(FileExchange, KilledAnywhereTheScanIsWholeOldOrNew) {
    for (const auto& change : {std::function([this] { return process(); }), std::function([this] { return scan->revertToOriginalMesh(); })}) {
        start();
        const Contents old = read(folder);
        ASSERT_TRUE(change());
        const Contents made = read(folder);
        ASSERT_NE(made, old);
        for (const auto& entry : fs::directory_iterator(folder)) EXPECT_NE(entry.path().filename().string()[0], '.');

        int deaths = 0, takenBack = 0;
        for (bool died = true; died; ++deaths) {
            bool diedAgain = true;
            for (int calls = 1; diedAgain; ++calls) {
                start();
                died = dies(deaths + 1, change);
                diedAgain = died && dies(calls, [&] { Scan::init(folder); });
                takenBack += diedAgain;
                ASSERT_TRUE(Scan::init(folder));
                const Contents now = read(folder);
                ASSERT_TRUE(now == old || (now == made && !diedAgain)) << "killed after " << deaths + 1 << " and " << calls;
                ASSERT_FALSE(fs::exists(folder / ".replaced"));
            }
        }
        EXPECT_GT(deaths, 15);
        EXPECT_GT(takenBack, 20);
    }
    start();
    ASSERT_TRUE(process());
    EXPECT_EQ(read(folder).at("optimized_poses/a"), "new pose");
    EXPECT_FALSE(read(folder).contains("optimized_poses/b") || read(folder).contains("textured_output.obj"));
    EXPECT_EQ(Scan::init(folder)->scanInfo->numFaces, 2);
}

TEST_F(FileExchange, AFailureLeavesFilesAndRecord) {
    start();
    const Contents old = read(folder);
    auto run = ScanRun::begin(*scan);
    ASSERT_TRUE(run);
    EXPECT_EQ(ScanRun::begin(*Scan::init(folder)).reason(), "This scan is being processed already");
    write(run->folder(), {{"optimized_poses/a", "new"}});
    EXPECT_FALSE(run->finish(*scan, {"optimized_poses", "points.ply"}, {"textured_output.obj"}, [](ScanInfo& record) { record.numFaces = 2; }));
    EXPECT_EQ(read(folder), old);
    EXPECT_EQ(scan->scanInfo->numFaces, 1);
}

// After a kill it wouldn't be taken back. An outdated name counts though no such file is there, so that every test of its caller tells.
TEST_F(FileExchange, ANameThatIsNotListedFailsBeforeAnythingIsTouched) {
    start();
    const Contents old = read(folder);
    auto run = ScanRun::begin(*scan);
    write(run->folder(), {{"export.obj", "new"}, {"novel.bin", "new"}});
    const std::string told = "The result can't be put in place: \"novel.bin\" is no file that belongs to a scan";
    EXPECT_EQ(run->finish({"export.obj", "novel.bin"}).reason(), told);
    EXPECT_EQ(run->finish({"export.obj"}, {"novel.bin"}).reason(), told);
    EXPECT_EQ(read(folder), old);
}

// On a disk without second names the only file that makes it a scan is away for a moment.
TEST_F(FileExchange, AScanWhoseMeshWaitsIsStillOne) {
    write(folder, {{".replaced/names", "-export.obj\n"}, {".replaced/files/export.obj", "old"}});
    ASSERT_TRUE(Scan::init(folder));
    EXPECT_EQ(read(folder), (Contents{{"export.obj", "old"}}));
}

TEST_F(FileExchange, AJournalFromElsewhereReachesNoFileOutside) {
    start();
    write(parent.path(), {{"mine", "kept"}, {"scan/.replaced/names", "+../mine\n+" + (parent.path() / "mine").string() + "\n-\n\n+.\n"}});
    ASSERT_TRUE(Scan::init(folder));
    EXPECT_EQ(readFile(parent.path() / "mine").value(), "kept");
    EXPECT_TRUE(fs::exists(folder / "export.obj"));
}

// One program exchanges and one renames the scan, while a third takes snapshots and copies.
TEST_F(FileExchange, SnapshotsAreNeverMixed) {
    start();
    const pid_t child = fork();
    if (child == 0) {
        auto mine = Scan::init(folder);
        for (int i = 1; i <= 60; ++i) {
            auto run = ScanRun::begin(*mine);
            const std::string text = std::to_string(i);
            write(run->folder(), {{"export_refined.obj", text}, {"optimized_poses/a", text}});
            if (!run->finish(*mine, {"export_refined.obj", "optimized_poses"}, {}, [&](ScanInfo& record) { record.numFaces = i; })) _exit(1);
        }
        _exit(0);
    }
    std::thread renames([&] {
        for (int i = 0; i <= 100; ++i) {
            scan->scanInfo->title = std::to_string(i);
            EXPECT_TRUE(scan->saveScanInfo());
        }
    });
    int status = 0, snapshots = 0;
    while (waitpid(child, &status, WNOHANG) == 0) {
        const TemporaryFolder now(parent.path());
        takeSnapshot(folder, now.path(), {"export_refined.obj", "optimized_poses", "info.json", "none"});
        const std::string mesh = readFile(now.path() / "export_refined.obj").value();
        if (mesh == "old mesh") continue;
        ++snapshots;
        ASSERT_EQ(readFile(now.path() / "optimized_poses/a").value(), mesh);
        ASSERT_EQ(readJson(now.path() / "info.json").value()["numFaces"], std::stoi(mesh));
    }
    renames.join();
    EXPECT_EQ(status, 0);
    EXPECT_GT(snapshots, 5);
    EXPECT_EQ(Scan::init(folder)->scanInfo->title, "100");
    EXPECT_EQ(Scan::init(folder)->scanInfo->numFaces, 60);

    write(folder, {{".processing", ""}, {".writing-1-1/half", ""}});
    const auto copy = scan->duplicate();
    ASSERT_TRUE(copy);
    EXPECT_EQ(read(*copy).size(), read(folder).size());
    EXPECT_FALSE(fs::exists(*copy / ".processing") || fs::exists(*copy / ".writing-1-1"));
}
