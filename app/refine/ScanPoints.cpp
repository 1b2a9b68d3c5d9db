#include "app/refine/ScanPoints.h"

#include "app/storage/Crop.h"
#include "app/storage/ScanRun.h"
#include "core/exporters/ProjectCloud.h"
#include "core/geometry/ObjText.h"
#include "core/geometry/PlyFile.h"
#include "core/meshing/CloudToMesh.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <csignal>
#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {
/// Runs the program until it ends or the job is cancelled; it never outlives this one. Fails with what it says.
Result<void> runProcess(std::vector<std::string> words, const fs::path& said, double expectedSeconds, const Job& job) {
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    const int output = open(said.c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0600);
    if (output < 0) return Failure{"Can't write into the scan's folder"};
    const pid_t parent = getpid();
    const pid_t process = fork();
    if (process == 0) {   // only calls that are safe here
        setpgid(0, 0);    // Ctrl-C in a terminal is for the parent, which ends this one
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        if (getppid() != parent) _exit(1);
        dup2(output, STDERR_FILENO);
        dup2(output, STDOUT_FILENO);
        execv(arguments[0], arguments.data());
        _exit(127);
    }
    close(output);
    if (process < 0) return Failure{"There is no memory to work in"};
    int status = 0;
    const auto start = std::chrono::steady_clock::now();
    while (waitpid(process, &status, WNOHANG) == 0) {
        const double part = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count() / expectedSeconds;
        if (!job.report(float(0.95 * (1 - std::exp(-1.5 * part))))) {
            kill(process, SIGKILL);
            waitpid(process, &status, 0);
            return Failure::cancelled();
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    if (WIFEXITED(status) && WEXITSTATUS(status) == 0) return {};
    const auto text = readFile(said);
    if (!WIFEXITED(status) || !text || text->empty()) return Failure{"The points can't be made a mesh"};
    const size_t end = text->find_last_not_of('\n'), begin = text->find_last_of('\n', end);
    return Failure{text->substr(begin == std::string::npos ? 0 : begin + 1, end - (begin == std::string::npos ? size_t(-1) : begin))};
}
}

Result<std::optional<size_t>> makePointsOfDepth(const Scan& scan, const Job& job) {
    std::error_code error;
    if (scan.scanInfo && scan.scanInfo->captureMode == ScanMode::PointCloud && fs::exists(scan.url / "points.ply", error)) return std::optional<size_t>();
    auto run = ScanRun::begin(scan);
    if (!run) return run.failure();
    const auto count = export_project_ply(scan.url, scan.url, run->folder(), scan.hasDepthOffset(), job);
    if (!count) return count.failure();
    if (auto finished = run->finish({"points.ply"}); !finished) return finished.failure();
    return std::optional(*count);
}

bool canMeshPoints(const Scan& scan) {
    std::error_code error;
    if (!fs::exists(scan.url / "points.ply", error)) return false;
    return (scan.scanInfo && scan.scanInfo->captureMode == ScanMode::PointCloud) || !scan.untexturedMeshURL();
}

Result<SaveAnchorReturnInfo> meshOfPoints(const Scan& scan, const fs::path& folder, const Job& job, const fs::path& program) {
    std::error_code error;
    const fs::path mesh = folder / "export.obj";
    fs::path points = scan.url / "points.ply";
    auto cloud = readPly(points);
    if (!cloud) return cloud.failure();
    if (!cloud->points.empty() && !hasUsefulNormals(*cloud)) {
        std::vector<Eigen::Vector3d> cameras;
        for (const CameraFrame& frame : scan.loadCameraFrames({})) cameras.push_back(frame.cameraPoseARFrame.topRightCorner<3, 1>().cast<double>());
        estimateCloudNormals(*cloud, cameras);
        points = folder / "points.ply";
        cloud->colors.clear();
        if (auto written = writePly(points, *cloud); !written) return written.failure();
    }
    cloud = Failure{};   // the other process needs the memory
    const fs::path self = program.empty() ? fs::path("/proc/self/exe") : program;   // also when the file was replaced meanwhile
    const double expected = 3 + double(fs::file_size(scan.url / "points.ply", error)) / 3e6;
    auto made = runProcess({self, "mesh", points, "--out", mesh}, folder / "said", expected, job);
    if (!made) return made.failure();
    auto read = readObj(mesh);
    if (!read) return read.failure();
    SaveAnchorReturnInfo info;
    info.numVerts = read->mesh.numVertices(), info.numFaces = read->mesh.numFaces(), info.success = 1;
    return info;
}

Result<SaveAnchorReturnInfo> makeMeshOfPoints(Scan& scan, const Job& job, const fs::path& program) {
    std::error_code error;
    if (!fs::exists(scan.url / "points.ply", error)) return Failure{"The scan has no points"};
    if (!canMeshPoints(scan)) return Failure{"The scan has a captured mesh, which stays"};
    auto run = ScanRun::begin(scan);
    if (!run) return run.failure();
    run->catchUp(scan);
    const auto info = meshOfPoints(scan, run->folder(), job, program);
    if (!info) return info;
    std::vector<std::string> outdated = texturedModelFiles();
    outdated.push_back("export_refined.obj");
    auto finished = run->finish(scan, {"export.obj"}, outdated, [&](ScanInfo& record) {
        record.numVertices = record.numVertices_orig = int64_t(info->numVerts);
        record.numFaces = record.numFaces_orig = int64_t(info->numFaces);
        forgetEdit(record);
        forgetRefinedEdit(record, false);
    });
    if (!finished) return finished.failure();
    job.report(1);
    return info;
}
