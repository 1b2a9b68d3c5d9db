#include "app/refine/ScanPoints.h"
#include "app/storage/Crop.h"
#include "core/meshing/CloudToMesh.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include "core/base/FileName.h"
#include "core/base/OutputFile.h"

#include <chrono>
#include <csignal>
#include <cstdio>
#include <nlohmann/json.hpp>

static void mesh(const Arguments& arguments) {
    const std::string& word = arguments.words[0];
    std::string output = arguments.text("out");
    const auto start = std::chrono::steady_clock::now();
    SaveAnchorReturnInfo made;
    if (extensionOf(word) == ".ply") {
        if (output.empty()) throw UsageError("Name the new file: --out FILE");
        const Job job = terminalJob("Points to mesh");
        std::signal(SIGINT, SIG_DFL);   // the library can't be asked to stop
        job.report(0);
        orThrow(writeWhereNamed(output, [&](const std::filesystem::path& path) -> Result<void> {
            const auto converted = ConvertCloudToMesh(word, path, job);
            if (!converted) return converted.failure();
            made = *converted;
            return {};
        }));
    } else {
        if (!output.empty()) throw UsageError("--out is for PLY files; a scan keeps the result itself");
        const auto scan = openScan(word);
        if (canMeshPoints(*scan)) checkTextureMayGo(*scan, arguments, ModelChange::Revert);
        if (std::filesystem::exists(scan->url / "export_refined.obj") && canMeshPoints(*scan) && !arguments.has("drop-refined"))
            throw CommandError("The scan has a refined mesh, which would be lost; --drop-refined continues");
        made = orThrow(makeMeshOfPoints(*scan, terminalJob("Points to mesh")));
        output = scan->url / "export.obj";
    }
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    if (wantsJson()) return printJson({{"mesh", output}, {"vertices", made.numVerts}, {"faces", made.numFaces}, {"seconds", seconds}});
    std::printf("A mesh of %zu faces in %.1f s: %s\n", size_t(made.numFaces), seconds, output.c_str());
}

extern const Command meshCommand;
const Command meshCommand{
    "mesh", "SCAN|FILE.ply", "makes a mesh of a point cloud",
    {{"out", "FILE", "the new OBJ file, when a PLY file is named"},
     {"drop-texture", "", "continues although the scan's texture is lost"},
     {"drop-refined", "", "continues although the scan's refined mesh is lost"}},
    mesh};
