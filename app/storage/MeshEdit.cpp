#include "app/storage/MeshEdit.h"

#include "app/storage/Crop.h"
#include "app/storage/ScanRun.h"
#include "core/geometry/FrameLoader.h"
#include "core/meshing/Weld.h"

#include <Eigen/Dense>
#include <algorithm>

namespace fs = std::filesystem;

Result<void> changeMesh(const fs::path& from, const fs::path& to, const std::function<void(SimpleMesh&)>& change) {
    SimpleMesh mesh;
    if (mesh.loadObj(from) != 0) return Failure{"Can't read \"" + from.string() + "\""};
    change(mesh);
    if (mesh.saveObj(to) != 0) return Failure{"Can't write \"" + to.string() + "\""};
    return {};
}

static bool showsEditedModel(const Scan& scan) {
    return scan.scanInfo && scan.scanInfo->editStatusTexturedModel == ScanInfo::EditStatus::Edited && scan.hasTexturedModel();
}

/// What the user cut out of the textured model stays cut when its texture goes. `folder` then takes that shape, in its captured place.
static Result<fs::path> meshToChange(const Scan& scan, const fs::path& folder) {
    if (!showsEditedModel(scan)) return *scan.untexturedMeshURL();
    const fs::path path = folder / "edited.obj";
    auto changed = changeMesh(scan.url / "textured_output.obj", path, [&](SimpleMesh& shape) {
        shape.applyTransform(scan.scanInfo->editedFromCaptured().inverse());
        shape.texture_path.clear();
        weld(shape.mesh);
    });
    if (!changed) return changed.failure();
    return path;
}

/// The box for the mesh `changed`, from which small parts may have vanished, and whether it is that of a crop.
static std::pair<std::shared_ptr<OrientedBoundingBox>, bool> boxAfterChange(const Scan& scan, const fs::path& from,
                                                                            const fs::path& changed) {
    if (!scan.scanInfo) return {};
    const ScanModel model = showsEditedModel(scan) ? ScanModel::Textured : ScanModel::Refined;
    const bool cropped = carriesCrop(*scan.scanInfo, model);
    const auto box = boxOf(*scan.scanInfo, model);
    const auto shape = box || cropped ? EditedModel::shapeIn(changed) : std::nullopt;
    if (!shape) return {box, cropped};
    if (cropped && box == scan.scanInfo->userOBB) return {shape->leastBox(), true};   // an earlier version kept none for it
    return {shape->boxAfter(EditedModel::shapeIn(from), box), cropped};
}

Result<SaveAnchorReturnInfo> editMesh(Scan& scan, const MeshFileWork& work, bool dropTexture, const Job& job) {
    if (!scan.untexturedMeshURL()) return Failure{"The scan has no untextured mesh"};
    if (scan.hasTextureFiles() && !dropTexture) return Failure{"The scan has a texture, which would be lost"};

    auto run = ScanRun::begin(scan);
    if (!run) return run.failure();
    run->catchUp(scan);
    const auto input = meshToChange(scan, run->folder());
    if (!input) return input.failure();
    const SaveAnchorReturnInfo info = work(*input, run->folder() / "export_refined.obj", job);
    if (job.cancelled()) return Failure::cancelled();
    if (info.success < 1) return Failure{job.reason().empty() ? "The mesh can't be changed that way" : job.reason()};
    if (scan.scanInfo && scan.scanInfo->editTransform) job.note("The model is back in the place and size it was captured in");
    const auto [box, cropped] = boxAfterChange(scan, *input, run->folder() / "export_refined.obj");
    // A textured model without its picture would be shown still.
    auto finished = run->finish(scan, {"export_refined.obj"}, texturedModelFiles(), [&](ScanInfo& record) {
        record.numVertices = int64_t(info.numVerts);
        record.numFaces = int64_t(info.numFaces);
        recordMeshChange(record, box, cropped);
    });
    if (!finished) return finished.failure();
    return info;
}

// --- going back ---

std::vector<std::string> texturedModelFiles() {
    std::vector<std::string> files{"textured_output.obj", "textured_output.mtl", "textured_output.jpg"};
    for (const TexturePicture& picture : texturePictures) files.push_back(picture.file);
    return files;
}

/// The model that comes back may have been made with other poses than the one that the box was fitted to.
static std::shared_ptr<OrientedBoundingBox> wholeBoxWithout(const Scan& scan, const std::vector<std::string>& outdated) {
    if (!scan.scanInfo || !scan.scanInfo->userOBB) return nullptr;
    const auto& box = scan.scanInfo->userOBB;
    std::error_code error;
    const bool refinedGoes = std::ranges::count(outdated, "export_refined.obj") > 0;
    if (!refinedGoes && fs::exists(scan.url / "export_refined.obj", error)) return box;
    const auto remaining = wholeShape(scan, outdated);
    if (!remaining) return box;
    // Where a crop has taken the place of that model, nothing is left to compare with.
    const bool otherPoses = posesInUse(scan.url) != PoseSource::Recorded;
    return remaining->boxAfter(otherPoses && carriesCrop(*scan.scanInfo, ScanModel::Refined) ? std::nullopt : wholeShape(scan), box);
}

static Result<void> removeModels(Scan& scan, std::vector<std::string> outdated, const char* nothingLeft) {
    auto run = ScanRun::begin(scan);
    if (!run) return run.failure();
    run->catchUp(scan);
    auto goes = [&](const char* name) { return std::find(outdated.begin(), outdated.end(), name) != outdated.end(); };
    // The best that remains. An empty or damaged file is no mesh to go back to.
    std::string remaining;
    uint64_t counts = 0;
    for (const char* name : {"textured_output.obj", "export_refined.obj", "export.obj"})
        if (remaining.empty() && !goes(name) && (counts = ReadObjInfo((scan.url / name).c_str()))) remaining = name;
    if (remaining.empty()) return Failure{nothingLeft};
    const auto box = wholeBoxWithout(scan, outdated);
    return run->finish(scan, {}, outdated, [&](ScanInfo& record) {
        setBoxOf(record, ScanModel::Captured, box);
        const bool recorded = remaining == "export.obj" && record.numVertices_orig > 0 && record.numFaces_orig > 0;
        record.numVertices = recorded ? record.numVertices_orig : int64_t(uint32_t(counts));
        record.numFaces = recorded ? record.numFaces_orig : int64_t(counts >> 32);
        if (goes("textured_output.obj")) forgetEdit(record);
        if (goes("export_refined.obj")) forgetRefinedEdit(record, remaining == "textured_output.obj"), record.refinedSinceTextured = false;
    });
}

Result<void> Scan::revertToOriginalMesh() {
    std::vector<std::string> outdated = texturedModelFiles();
    outdated.push_back("export_refined.obj");
    return removeModels(*this, outdated, "The scan has no captured mesh to go back to");
}

Result<void> Scan::deleteTexturedMesh() { return removeModels(*this, texturedModelFiles(), "The textured model is the only one of this scan"); }

Result<void> Scan::deleteRefinedMesh() { return removeModels(*this, {"export_refined.obj"}, "The refined mesh is the only model of this scan"); }
