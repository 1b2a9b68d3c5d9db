/*
 * Measures how the processor time and memory of the program's commands grow with the size of a
 * scan. It starts from one captured room, given by an option or recorded from a simulated scene,
 * and lays copies of it in a row as a new scan. Each command then runs on it as a child process,
 * and the system's account of that process gives the cost. From the second size on, a row also
 * shows the exponent of growth since the row before. Each run gets a scan built afresh, so what
 * one command writes can't change the work of the next.
 */
#include "app/storage/Scan.h"
#include "bench/Benchmark.h"
#include "core/base/OutputFile.h"
#include "core/geometry/ObjText.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdio>
#include <fcntl.h>
#include <spawn.h>
#include <sstream>
#include <sys/resource.h>
#include <sys/wait.h>

namespace fs = std::filesystem;

namespace {
constexpr float apart = 5;         // metres between rooms
constexpr double pause = 5;        // seconds from one to the next, at a walking pace

struct Work {
    std::string name;
    std::vector<std::string> words;   // SCAN and OUT stand for folders
};
// The words exclude the program and its documents folder, which run() adds. SCAN is replaced only
// where it is the whole word, OUT also at the start of a longer one, as in "OUT/fused.obj".
const std::vector<Work> works{
    {"replay", {"capture", "--replay", "SCAN", "--anyway"}},
    {"fuse", {"fuse", "SCAN", "--out", "OUT/fused.obj"}},
    {"refine", {"refine", "SCAN"}},
    {"poses", {"poses", "SCAN"}},
    {"sfm", {"sfm", "SCAN"}},
    {"texture", {"texture", "SCAN"}},
    {"cloud", {"cloud", "SCAN"}},
};

struct Cost {
    double processor = 0;   // seconds
    size_t memory = 0;      // bytes
    // Stays -1 if the process couldn't start, else holds the status as wait4() gives it: 0 for
    // success, positive for an error code or a signal.
    int status = -1;
};

/// Runs the program, as users do, in a process of its own: what earlier work left in memory doesn't count.
Cost run(std::vector<std::string> words, const fs::path& folder) {
    // The program is looked for beside the benchmark's own executable, so both must lie in the
    // same folder.
    words.insert(words.begin(), fs::read_symlink("/proc/self/exe").replace_filename("orvalis"));
    words.insert(words.end(), {"--documents", folder / "documents"});
    // These pointers lead into the strings of words, so words mustn't be changed from here until
    // the process has started. The list has to end with a null pointer.
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    const std::string said = folder / "said.txt";
    posix_spawn_file_actions_t streams;
    posix_spawn_file_actions_init(&streams);
    // The order matters: output goes to the file first, then errors are made a copy of output, so
    // both end up in said.txt in the order they were written.
    posix_spawn_file_actions_addopen(&streams, 1, said.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
    posix_spawn_file_actions_adddup2(&streams, 1, 2);
    pid_t process = 0;
    peakMemory();   // the new process begins with the peak of this one
    const int failed = posix_spawn(&process, arguments[0], &streams, nullptr, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&streams);
    if (failed) return std::printf("  Can't start \"%s\"\n", arguments[0]), Cost();
    rusage used{};
    int status = 0;
    // A signal can interrupt the wait, which is then simply repeated. wait4() also fills in the
    // resources used by this child, apart from those of earlier ones.
    while (wait4(process, &status, 0, &used) < 0 && errno == EINTR) {}
    auto seconds = [](const timeval& time) { return double(time.tv_sec) + double(time.tv_usec) * 1e-6; };
    // After a failure the last 400 characters of what the program said are shown. The minimum
    // keeps the start within the text: 1000 characters begin at 600, 90 characters at 0.
    if (status)
        if (const auto text = readFile(said)) std::printf("  %s: %s\n", words[1].c_str(), text->substr(text->size() - std::min<size_t>(text->size(), 400)).c_str());
    // User and system time are added over all threads, so the sum can exceed the time on the
    // clock. Linux gives ru_maxrss in units of 1024 bytes.
    return {seconds(used.ru_utime) + seconds(used.ru_stime), size_t(used.ru_maxrss) * 1024, status};
}

/// Copies of a room in a row, recorded one after the other. Their pictures take no space of their own.
Result<void> build(const Scan& room, int rooms, const fs::path& folder) {
    fs::create_directories(folder);
    const std::vector<CameraFrame> frames = room.loadCameraFrames(room.url);
    if (frames.empty()) return Failure{"The room has no frames"};
    // Each copy gets a block of frame numbers of this length. If the last index is 119, the block
    // is 120, and frame 5 of copy 2 becomes 245. This relies on the last frame having the highest
    // index.
    const int64_t numbers = frames.back().frame_index + 1;
    SimpleObjMesh mesh, all;
    if (!simple_obj_load((room.url / "export.obj").c_str(), mesh)) return Failure{"The room has no mesh"};
    for (int k = 0; k < rooms; ++k) {
        Eigen::Matrix4f shift = Eigen::Matrix4f::Identity();
        shift(0, 3) = apart * float(k);
        std::vector<CameraFrame> moved = transformCameraFrames(frames, shift);
        for (CameraFrame& frame : moved) {
            // A picture that the room lacks is skipped, so scans without depth or confidence for
            // some frames can be copied too.
            for (const auto& [kind, extension] : {std::pair{"frame", "jpg"}, {"depth", "png"}, {"conf", "png"}})
                if (const fs::path file = room.url / frameFileName(kind, frame.frame_index, extension); fs::exists(file))
                    copyFile(file, folder / frameFileName(kind, frame.frame_index + k * numbers, extension), true);
            // Each copy follows the one before after the pause. For a recording of 60 s, copy 2 is
            // moved by 2 x (60 + 5) = 130 s, so times keep rising from room to room.
            frame.time += k * (frames.back().time - frames.front().time + pause);
        }
        // frame_index is left as it was in the moved frames, so the offset that named the pictures
        // has to be passed on here for the poses.
        if (auto saved = saveCameraFrames(folder, moved, k * numbers); !saved) return saved;
        // Taken before this copy's vertices are added, since its corners count from there. With
        // 1000 vertices a room, corner 7 of copy 2 becomes 2007. Of the positions only every third
        // value, x, is shifted, as the poses were.
        const auto first = uint32_t(all.numVertices());
        for (size_t i = 0; i < mesh.positions.size(); ++i) all.positions.push_back(mesh.positions[i] + (i % 3 ? 0 : shift(0, 3)));
        for (const uint32_t corner : mesh.indices) all.indices.push_back(first + corner);
    }
    if (auto written = writeObj(folder / "export.obj", all, {}); !written) return written;
    const auto scan = Scan::init(folder);
    if (!scan) return Failure{"The copy can't be read"};
    // The caller has checked that the room has its information. The counts are then brought in
    // line with the copies, while the rest stays that of the single room.
    scan->scanInfo = room.scanInfo;
    scan->scanInfo->numImages *= rooms;
    scan->scanInfo->numVertices = scan->scanInfo->numVertices_orig = int64_t(all.numVertices());
    scan->scanInfo->numFaces = scan->scanInfo->numFaces_orig = int64_t(all.numFaces());
    return scan->saveScanInfo();
}

// Splits at commas. An empty text gives an empty list, which run() reads as "all kinds of work";
// "1,,3" gives an empty part in the middle, which counts as one room there.
std::vector<std::string> listed(const std::string& text) {
    std::vector<std::string> parts;
    std::istringstream stream(text);
    for (std::string part; std::getline(stream, part, ',');) parts.push_back(part);
    return parts;
}

void run() {
    const TemporaryFolder place;
    fs::path captured = option("scan");
    if (captured.empty()) {
        if (run({"capture", "--scene", "room", "--anyway"}, place.path()).status) return;
        // The child was told to keep its documents under this place, so the folder of its new scan
        // is found here.
        for (const auto& entry : fs::directory_iterator(place.path() / "documents")) if (entry.is_directory()) captured = entry.path();
    }
    const auto room = Scan::init(captured);
    if (!room || !room->scanInfo) return void(std::printf("  \"%s\" is no scan\n", captured.c_str()));
    const std::vector<std::string> wanted = listed(option("work")), sizes = listed(option("rooms").empty() ? "1,3,9" : option("rooms"));
    std::puts("work       rooms  processor   memory   grows to the power of");
    for (const Work& work : works) {
        if (!wanted.empty() && std::find(wanted.begin(), wanted.end(), work.name) == wanted.end()) continue;
        double before = 0, roomsBefore = 0;
        for (const std::string& size : sizes) {
            const int rooms = std::max(1, std::atoi(size.c_str()));
            const TemporaryFolder folder;
            if (auto built = build(*room, rooms, folder.path() / "scan"); !built) return void(std::printf("  %s\n", built.reason().c_str()));
            std::vector<std::string> words = work.words;
            for (std::string& word : words)
                if (word == "SCAN") word = folder.path() / "scan";
                else if (word.starts_with("OUT")) word.replace(0, 3, folder.path());
            const Cost cost = run(words, folder.path());
            // A program that can't start ends the benchmark, since no other row would do better.
            // One that ran and failed still gets its row, with a note at the end.
            if (cost.status < 0) return;
            // Better poses may be refused, since a simulated room has true ones: the search takes as long.
            std::printf("%-10s %5d %8.1f s %5.0f MB", work.name.c_str(), rooms, cost.processor, double(cost.memory) / (1 << 20));
            // The slope on logarithmic scales. From 10 s for one room to 90 s for three it is log
            // 9 / log 3 = 2, growth with the square; 30 s would give 1. Equal sizes are left out,
            // because log 1 = 0 would be the divisor.
            if (before > 0 && rooms != roomsBefore) std::printf("   %.2f", std::log(cost.processor / before) / std::log(rooms / roomsBefore));
            std::puts(cost.status ? "   as it says above" : "");
            // A row can take long, so each is shown before the next one starts.
            std::fflush(stdout);
            before = cost.processor, roomsBefore = rooms;
        }
    }
}
}

extern const Benchmark growth{"growth", "how the cost grows from one room to a building of nine; --work=sfm,cloud --rooms=1,3 --scan=ROOM choose", run};
