// Recordings that end in every way there is. The program runs as people run it.
#include "app/recording/Recording.h"
#include "app/storage/JournalState.h"
#include "app/storage/OwnNames.h"
#include "core/base/OutputFile.h"
#include "core/geometry/SimpleCloud.h"
#include "core/geometry/SimpleObjMesh.h"
#include "platform/preferences/Folders.h"
#include "tests/support/TrueDistance.h"

#include <csignal>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <pty.h>
#include <sys/wait.h>
#include <thread>

using namespace capture;
namespace fs = std::filesystem;

namespace {
const std::string scene = "table";

/// How a recording ends: a signal once a file is there, a closed terminal, or a full disk.
struct End {
    const char* name;
    int signal;
    const char* file;            ///< in the scan's folder; a recording without it ends by itself
    const char* disk = nullptr;  ///< its size
};
constexpr End ends[] = {
    {"Terminated", SIGTERM, "depth_00007.png|frame_00003.jpg"},
    {"TerminalClosed", SIGHUP, "depth_00007.png|frame_00003.jpg"},
    {"KilledAtOnce", SIGKILL, ".recording/journal"},
    {"KilledWhileRecording", SIGKILL, "depth_00007.png|frame_00003.jpg"},
    {"KilledAtTheMesh", SIGKILL, ".recording/mesh.obj|frame_00000.json"},
    {"KilledAtTheRecords", SIGKILL, "frame_00003.json"},
    {"KilledAtTheModel", SIGKILL, "export.obj|points.ply"},
    {"KilledAtTheTexture", SIGKILL, "textured_output.obj|points.ply"},
    {"DiskFullAtThePictures", 0, nullptr, "18000k"},
    {"DiskFullAtTheMesh", 0, nullptr, "18500k"},
    {"DiskFullAtTheRecord", 0, nullptr, "18800k"},
};

std::vector<std::string> alternatives(const std::string& names) {
    const size_t bar = names.find('|');
    if (bar == std::string::npos) return {names};
    return {names.substr(0, bar), names.substr(bar + 1)};
}

class Interruptions : public testing::Test {
protected:
    TemporaryFolder documents;
    std::string mode = "LowRes";

    void SetUp() override { setDocumentsFolder(documents.path()); }
    void TearDown() override { setDocumentsFolder({}); }

    /// The only folder in the documents folder; empty while there is none.
    fs::path scanFolder() const {
        for (const auto& entry : fs::directory_iterator(documents.path()))
            if (entry.path().filename().string()[0] != '.') return entry.path();
        return {};
    }

    std::vector<std::string> command(const fs::path& folder) const {
        return {PROGRAM, "capture", "--documents", folder, "--scene", scene, "--mode", mode, "--seconds", "2.2", "--anyway",
                "--set", "maxDepthRange=0.9"};
    }

    /// Starts the program on a terminal of its own; `terminal` is the other end.
    static pid_t start(std::vector<std::string> words, int& terminal) {
        const pid_t child = forkpty(&terminal, nullptr, nullptr, nullptr);
        if (child) return child;
        std::vector<char*> arguments;
        for (std::string& word : words) arguments.push_back(word.data());
        arguments.push_back(nullptr);
        std::signal(SIGHUP, SIG_DFL);   // whoever runs the tests may ignore it
        execv(arguments[0], arguments.data());
        _exit(127);
    }

    static int wait(pid_t child) {
        int status = 0;
        waitpid(child, &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
    }

    static bool runs(pid_t child) {
        siginfo_t info{};
        return waitid(P_PID, id_t(child), &info, WEXITED | WNOHANG | WNOWAIT) == 0 && info.si_pid == 0;
    }

    /// Ends the program as soon as the file is there.
    int endAt(const End& end) {
        int terminal = -1;
        const pid_t child = start(command(documents.path()), terminal);
        for (bool there = false; !there && runs(child);) {
            const fs::path scan = scanFolder();
            for (const std::string& name : alternatives(end.file)) there |= !scan.empty() && access((scan / name).c_str(), F_OK) == 0;
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
        if (end.signal == SIGHUP) close(terminal);
        kill(child, end.signal);
        const int status = wait(child);
        if (end.signal != SIGHUP) close(terminal);
        return status;
    }

    /// Runs the program on a disk of that size, which only it sees, and takes what it has left.
    int endOnSmallDisk(const char* size) {
        TemporaryFolder disk;
        std::string words;
        for (const std::string& word : command(disk.path())) words += "'" + word + "' ";
        const std::string script = "mount -t tmpfs -o size=" + std::string(size) + " none '" + disk.path().string() + "' || exit 99\n" +
                                   words + "< /dev/null > /dev/null 2>&1; status=$?\ncp -a '" + disk.path().string() + "/.' '" + documents.path().string() + "'; exit $status";
        const pid_t child = fork();
        if (!child) {
            execlp("unshare", "unshare", "--map-root-user", "--mount", "sh", "-c", script.c_str(), nullptr);
            _exit(99);
        }
        return wait(child);
    }
};

class InterruptedCapture : public Interruptions, public testing::WithParamInterface<std::tuple<std::string, End>> {};

std::string caseName(const testing::TestParamInfo<std::tuple<std::string, End>>& info) {
    return std::get<0>(info.param) + std::get<1>(info.param).name;
}
}

TEST_P(InterruptedCapture, BecomesTheScanThatItWouldHaveBeen) {
    mode = std::get<0>(GetParam());
    const End& end = std::get<1>(GetParam());
    const int status = end.disk ? endOnSmallDisk(end.disk) : endAt(end);
    if (status == 99) GTEST_SKIP() << "This system gives no disk of its own to a test";
    if (end.disk) {
        EXPECT_EQ(status, 1) << "the disk didn't fill: choose a smaller one";
    }
    const fs::path folder = scanFolder();
    ASSERT_FALSE(folder.empty());
    if (end.signal == SIGTERM || end.signal == SIGHUP) {
        EXPECT_EQ(status, 0);
        EXPECT_EQ(journalState(folder), JournalState::None);   // saved by itself
    }
    // The last image may have been written before its line.
    auto images = [&, kept = Scan::init(folder)] { return mode == "HighRes" ? kept->numFrameImages() : kept->numDepthImages(); };
    const size_t before = images();
    if (journalState(folder) == JournalState::Left) {
        ASSERT_EQ(interruptedRecordings(), std::vector{folder});
        auto finished = finishRecording(folder);
        if (!finished || !finished->scan) {
            EXPECT_LE(before, 1u) << (finished ? "" : finished.reason());   // nothing was recorded yet
            EXPECT_EQ(fs::exists(folder), !finished);                        // a picture alone stays where it is
            return;
        }
    }
    EXPECT_EQ(journalState(folder), JournalState::None);
    const auto scan = Scan::init(folder);
    ASSERT_TRUE(scan && scan->scanInfo);
    const std::vector<CameraFrame> frames = scan->loadCameraFrames();
    EXPECT_GE(frames.size() + 1, before);
    EXPECT_GE(images() + 1, before);
    for (const auto& entry : fs::directory_iterator(folder))   // else a broken save's would remain
        EXPECT_TRUE(isWorkingFile(entry.path()) || isOwnName(folder, entry.path().filename().native())) << entry.path();

    const auto truth = ar::SimulatedScene::named(scene, ar::SimulatedScene::Light::Plain);
    std::vector<float> positions;
    if (mode == "PointCloud") {
        SimpleCloud cloud;
        ASSERT_TRUE(cloud.loadCloud(folder / "points.ply"));
        for (size_t i = 0; i < cloud.numPoints(); ++i) for (double coordinate : cloud.point(i)) positions.push_back(float(coordinate));
    } else {
        SimpleObjMesh mesh;
        ASSERT_TRUE(simple_obj_load((folder / "export.obj").c_str(), mesh));
        positions = mesh.positions;
    }
    EXPECT_GT(positions.size(), 1000u);
    EXPECT_LT(medianDistance(positions, placeFromScan(frames, *truth), *truth), 0.005f);
}

INSTANTIATE_TEST_SUITE_P(Ends, InterruptedCapture, testing::Combine(testing::Values("LowRes", "HighRes", "PointCloud"), testing::ValuesIn(ends)), caseName);

TEST_F(Interruptions, TheWindowSavesTheRecordingWhenItStarts) {
    endAt({"Killed", SIGKILL, "depth_00007.png"});
    const fs::path folder = scanFolder();
    ASSERT_EQ(journalState(folder), JournalState::Left);

    int terminal = -1;
    const pid_t window = start({"/usr/bin/env", "DISPLAY=:none", "QT_QPA_PLATFORM=offscreen", PROGRAM, "--documents", documents.path()}, terminal);
    const auto latest = std::chrono::steady_clock::now() + std::chrono::minutes(5);
    while (fs::exists(folder / ".recording/journal") && runs(window) && std::chrono::steady_clock::now() < latest)
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    kill(window, SIGTERM);
    EXPECT_EQ(wait(window), 0);
    close(terminal);

    EXPECT_EQ(journalState(folder), JournalState::None);
    const auto scan = Scan::init(folder);
    ASSERT_TRUE(scan && scan->scanInfo);
    EXPECT_GT(scan->scanInfo->numFaces, 1000);
}
