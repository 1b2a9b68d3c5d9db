/*
 * Gives the commands that change a mesh one common frame: it picks the input, runs the work, and
 * reports counts and time. An OBJ file is left to itself and the result goes to the file named by
 * --out, while a scan takes the result itself and refuses --out. Both ways fill the same info,
 * from which the text or the JSON is printed.
 */
#include "tools/MeshCommand.h"

#include "app/storage/Crop.h"
#include "core/base/FileName.h"
#include "core/base/OutputFile.h"
#include "tools/ScanArgument.h"

#include <nlohmann/json.hpp>

#include <chrono>
#include <cstdio>

std::vector<Option> meshOptions(std::vector<Option> own) {
    own.push_back({"out", "FILE", "the new file, when an OBJ file is named"});
    own.push_back({"drop-texture", "", "continues although the scan's texture is lost"});
    return own;
}

void runOnMesh(const Arguments& arguments, const std::string& title, const MeshFileWork& work) {
    const std::string& word = arguments.words[0];
    const Job job = terminalJob(title);
    // Started before the scan is opened, so the reported seconds include finishing an interrupted
    // recording.
    const auto start = std::chrono::steady_clock::now();
    std::string output = arguments.text("out");
    SaveAnchorReturnInfo info;
    if (extensionOf(word) == ".obj") {
        if (output.empty()) throw UsageError("Name the new file: --out FILE");
        auto written = writeWhereNamed(output, [&](const std::filesystem::path& path) -> Result<void> {
            // The work writes to the path it is handed here, not to output directly. info is
            // captured by reference, so the counts are still there for the report.
            info = work(word, path, job);
            // A success below 1 becomes a Failure, with the job's own reason if it has one.
            if (info.success < 1) return Failure{job.reason().empty() ? "The mesh can't be changed that way" : job.reason()};
            return {};
        });
        if (!written) throw CommandError(written.reason());
    } else {
        if (!output.empty()) throw UsageError("--out is for OBJ files; a scan keeps the result itself");
        auto scan = openScan(word);
        // Must come before editMesh: it throws unless the user accepts losing the texture, and the
        // scan is then still unchanged.
        checkTextureMayGo(*scan, arguments, ModelChange::ChangeMesh);
        auto edited = editMesh(*scan, work, true, job);
        if (!edited) throw CommandError(edited.reason());
        info = *edited;
        output = scan->url / "export_refined.obj";
    }

    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    if (wantsJson())
        return printJson({{"mesh", output}, {"seconds", seconds}, {"vertices", info.numVerts}, {"faces", info.numFaces},
                          {"verticesBefore", info.inputNumVerts}, {"facesBefore", info.inputNumFaces}});
    std::printf("%zu vertices and %zu faces, before %zu and %zu, in %.2f s: %s\n", size_t(info.numVerts),
                size_t(info.numFaces), size_t(info.inputNumVerts), size_t(info.inputNumFaces), seconds, output.c_str());
}
