#include "app/storage/MeshEdit.h"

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

    SaveAnchorReturnInfo info = work(*input, scan.url / "export_refined.obj", job);
    if (info.success < 1) return Failure{job.reason().empty() ? "The mesh can't be changed that way" : job.reason()};
    if (textured) {
        scan.deleteTextureFiles();
        scan.deleteTexturedMesh();
    }
    if (scan.scanInfo) {
        scan.scanInfo->numVertices = int64_t(info.numVerts);
        scan.scanInfo->numFaces = int64_t(info.numFaces);
        scan.scanInfo->modifiedStatusRefinedModel = ScanInfo::ModifiedStatus::Modified;
        if (auto saved = scan.saveScanInfo(); !saved) return saved.failure();
    }
    return info;
}
