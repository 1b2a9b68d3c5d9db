#include "app/storage/MeshEdit.h"

#include "app/storage/ScanRun.h"

namespace fs = std::filesystem;

std::optional<fs::path> editableMesh(const Scan& scan) {
    std::error_code error;
    for (const char* name : {"export_refined.obj", "export.obj"})
        if (fs::exists(scan.url / name, error)) return scan.url / name;
    return {};
}

Result<SaveAnchorReturnInfo> editMesh(Scan& scan, const MeshFileWork& work, bool dropTexture, const Job& job) {
    const auto input = editableMesh(scan);
    if (!input) return Failure{"The scan has no untextured mesh"};
    const bool textured = scan.hasTexturedModel();
    if (textured && !dropTexture) return Failure{"The scan has a texture, which would be lost"};

    auto run = ScanRun::begin(scan);
    if (!run) return run.failure();
    const SaveAnchorReturnInfo info = work(*input, run->folder() / "export_refined.obj", job);
    if (job.cancelled()) return Failure{"Cancelled"};
    if (info.success < 1) return Failure{job.reason().empty() ? "The mesh can't be changed that way" : job.reason()};
    std::vector<std::string> outdated;
    if (textured) outdated = {"textured_output.obj", "textured_output.mtl", "textured_output.jpg"};
    auto finished = run->finish(scan, {"export_refined.obj"}, outdated, [&](ScanInfo& record) {
        record.numVertices = int64_t(info.numVerts);
        record.numFaces = int64_t(info.numFaces);
        record.modifiedStatusRefinedModel = ScanInfo::ModifiedStatus::Modified;
    });
    if (!finished) return finished.failure();
    return info;
}
