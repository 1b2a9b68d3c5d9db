#include "app/storage/ScanRun.h"
#include "core/base/Json.h"
#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/MatrixCoding.h"
#include "core/geometry/SimpleMesh.h"

namespace fs = std::filesystem;
using nlohmann::json;

namespace {
Result<void> moveMesh(const fs::path& from, const fs::path& to, const Eigen::Matrix4f& transform) {
    logLine("Apply transform to mesh: " + from.string());
    SimpleMesh mesh;
    if (mesh.loadObj(from) != 0) return Failure{"Can't read \"" + from.string() + "\""};
    mesh.applyTransform(transform);
    if (mesh.saveObj(to) != 0) return Failure{"Can't write the moved \"" + from.string() + "\""};
    return {};
}

/// Moves the pose in a frame's record and keeps all else. A record that no reader understands isn't written.
Result<void> moveRecord(const fs::path& from, const fs::path& to, const Eigen::Matrix4f& transform) {
    auto record = readJson(from);
    if (!record || !record->is_object()) return {};
    Eigen::Matrix4f pose = Eigen::Matrix4f::Identity();
    try {
        if (auto stored = matrix4FromArray(record->at("cameraPoseARFrame").get<std::vector<float>>())) pose = *stored;
    } catch (const json::exception&) {  // readers take the identity too
    }
    (*record)["cameraPoseARFrame"] = toArray(Eigen::Matrix4f(transform * pose));
    int64_t number = 0;
    if (!record->contains("frame_index") && std::sscanf(from.filename().c_str(), "frame_%ld", &number) == 1)
        (*record)["frame_index"] = number;
    return writeJson(to, *record);
}
}

Result<void> Scan::applyTransform(const Eigen::Matrix4f& transform, bool alsoMeshes) const try {
    if (!transform.allFinite()) return Failure{"The transform is not finite"};
    auto run = ScanRun::begin(*this);
    if (!run) return run.failure();
    const fs::path aside = run->folder();
    std::vector<std::string> names;  // of files to replace, relative to the scan
    for (const char* name : {"export.obj", "textured_output.obj", "export_refined.obj"}) {
        if (!alsoMeshes || !fs::exists(url / name)) continue;
        if (auto moved = moveMesh(url / name, aside / name, transform); !moved) return moved;
        names.push_back(name);
    }

    const size_t meshes = names.size();
    for (const char* folder : {"", "optimized_poses"}) {
        if (!fs::is_directory(url / folder)) continue;
        fs::create_directories(aside / folder);
        for (const fs::directory_entry& entry : fs::directory_iterator(url / folder)) {
            fs::path name = entry.path().filename();
            if (name.string().starts_with("frame_") && name.extension() == ".json") names.push_back(folder / name);
        }
    }
    std::vector<Result<void>> outcomes(names.size());
    parallelFor(names.size(), [&](size_t i) {
        if (i >= meshes) outcomes[i] = moveRecord(url / names[i], aside / names[i], transform);
    }, 16);
    for (const Result<void>& outcome : outcomes)
        if (!outcome) return outcome;

    std::erase_if(names, [&](const std::string& name) { return !fs::exists(aside / name); });
    return run->finish(names);
} catch (const fs::filesystem_error& error) {
    return Failure{"Can't move the scan \"" + url.string() + "\": " + error.code().message()};
}
