#include "app/refine/ScanProcess.h"

#include "app/refine/ScanPoints.h"
#include "app/refine/Simplify.h"
#include "app/storage/AppSettings.h"
#include "app/storage/Crop.h"
#include "app/storage/MeshEdit.h"
#include "app/storage/OwnNames.h"
#include "app/storage/ScanRun.h"
#include "core/Fusion/Refine.h"
#include "core/base/Log.h"
#include "core/geometry/SimpleObjMesh.h"
#include "core/meshing/FarthestMove.h"
#include "core/meshing/MeshFiles.h"
#include "core/tex/QuickTexture.h"
#include "core/tex/settings.h"
#include "core/tex/texture_mesh.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>

namespace fs = std::filesystem;

namespace {
bool present(const fs::path& path) {
    std::error_code error;
    return fs::exists(path, error);
}

double surfaceOf(const fs::path& path) {
    SimpleObjMesh mesh;
    return simple_obj_load(path.c_str(), mesh) ? areaOf(mesh) : 0;
}

/// What a stage of the core did, with its time in the log, or why it failed.
template <class Stage>
Result<SaveAnchorReturnInfo> step(const char* name, const Job& job, Stage stage) {
    const auto start = std::chrono::steady_clock::now();
    const SaveAnchorReturnInfo info = stage();
    if (job.cancelled()) return Failure::cancelled();
    if (info.success < 1) return Failure{job.reason().empty() ? std::string(name) + " failed" : job.reason()};
    logFormat("[ScanProcess] %s: %llu faces, %.1f s", name, static_cast<unsigned long long>(info.numFaces),
              std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    return info;
}

/// `folder` takes a copy of a mesh that was edited: the photographs know it only in its captured place. Of a scan that has
/// only points, these become its mesh there; `job` is then what remains of it.
Result<fs::path> meshToTexture(const Scan& scan, const fs::path& given, bool refined, const fs::path& folder, Job& job) {
    std::error_code error;
    if (!given.empty() && scan.scanInfo && scan.scanInfo->editTransform && fs::equivalent(given, scan.url / "textured_output.obj", error)) {
        const fs::path copy = folder / "captured_place.obj";
        auto moved = changeMesh(given, copy, [&](SimpleMesh& mesh) { mesh.applyTransform(scan.scanInfo->editTransform->inverse()); });
        return moved ? Result<fs::path>(copy) : moved.failure();
    }
    if (!given.empty()) return given;
    if (!refined && present(scan.url / "export.obj")) return scan.url / "export.obj";
    if (auto mesh = scan.untexturedMeshURL()) return *mesh;
    if (!canMeshPoints(scan)) return Failure{"The scan has no mesh to texture"};
    if (auto made = meshOfPoints(scan, folder, job.part(0, 0.5f)); !made) return made.failure();
    job = job.part(0.5f, 1);
    return folder / "export.obj";
}

/// What a run made for the scan, relative to its folder.
std::vector<std::string> madeIn(const fs::path& folder, const fs::path& scan) {
    std::vector<std::string> made;
    for (const TexturePicture& picture : texturePictures)
        if (present(folder / picture.file)) made.push_back(picture.file);
    for (const OwnFile& file : ownFiles)
        if (file.isMade && present(folder / file.name)) made.emplace_back(file.name);
    // Photographs from a video never replace captured ones.
    auto addPhotographs = [&](const fs::path& from) {
        std::error_code error;
        for (const fs::directory_entry& entry : fs::directory_iterator(folder / from, error)) {
            const std::string name = entry.path().filename();
            if (name.starts_with("frame_") && entry.path().extension() == ".jpg" && !present(scan / from / name)) made.push_back(from / name);
        }
    };
    addPhotographs({});
    const char* resized = "images_resized";
    if (present(scan / resized)) addPhotographs(resized);
    else if (present(folder / resized)) made.push_back(resized);
    return made;
}

bool texturedModelIsEdited(const Scan& scan) {
    return scan.scanInfo && scan.scanInfo->editStatusTexturedModel == ScanInfo::EditStatus::Edited;
}

/// Cropped, smoothed or simplified: records of earlier versions don't tell which.
bool refinedMeshIsEdited(const Scan& scan) {
    return scan.scanInfo && scan.scanInfo->modifiedStatusRefinedModel == ScanInfo::ModifiedStatus::Modified;
}

/// Who colors the edited model itself keeps what was done to it. Old records don't tell whether there was an edit.
bool texturingLosesEdits(const Scan& scan, const fs::path& mesh, bool refined) {
    std::error_code error;
    const auto& info = scan.scanInfo;
    auto colors = [&](const char* name) { return !mesh.empty() && fs::equivalent(mesh, scan.url / name, error); };
    if (!info || colors("textured_output.obj")) return false;
    if (info->editStatusTexturedModel != ScanInfo::EditStatus::NotEdited && scan.hasTextureFiles()) return true;
    return carriesCrop(*info, ScanModel::Refined) && !(mesh.empty() ? refined : colors("export_refined.obj"));
}

/// The box for the whole model that a run made in `folder`: other poses put a surface elsewhere.
std::shared_ptr<OrientedBoundingBox> boxAfterRefining(const Scan& scan, const fs::path& folder) {
    const auto box = scan.scanInfo ? scan.scanInfo->userOBB : nullptr;
    const auto made = box ? EditedModel::shapeIn(folder / "export_refined.obj") : std::nullopt;
    return made ? made->boxAfter(wholeShape(scan), box) : box;
}

/// A texture may be made of another mesh than the scan's best one. Null when it can share that one's box.
std::shared_ptr<OrientedBoundingBox> boxAfterTexturing(const Scan& scan, const fs::path& folder, uint64_t faces) {
    const auto best = scan.untexturedMeshURL();
    if (!scan.scanInfo || !best || ReadObjInfo(best->c_str()) >> 32 == faces) return nullptr;
    const auto box = boxOf(*scan.scanInfo, ScanModel::Refined);
    const auto made = box ? EditedModel::shapeIn(folder / "textured_output.obj") : std::nullopt;
    const auto fitted = made ? made->boxAfter(EditedModel::shapeIn(*best), box) : box;
    return fitted == box ? nullptr : fitted;
}

double textureDuration(int64_t faces) { return std::max(std::pow(double(faces) * 0.000045, 1.19) + 2, 10.0); }

constexpr float keepsAll = 0.98f;  ///< above this share nothing is simplified
int64_t share(int64_t faces, float fraction) { return fraction < keepsAll ? int64_t(double(faces) * double(fraction)) : faces; }
}

// --- sizes ---

ScanSize ScanSize::of(const Scan& scan) {
    ScanSize size = counted(scan);
    size.measure(scan);
    return size;
}

ScanSize ScanSize::counted(const Scan& scan) {
    ScanSize size;
    if (const auto& info = scan.scanInfo) {
        size.hasRecord = true;
        size.captureMode = info->captureMode;
        size.faces = info->numFaces_orig > 0 ? info->numFaces_orig : info->numFaces;
    }
    size.depthImages = int64_t(scan.numDepthImages());
    size.frameImages = int64_t(scan.numFrameImages());
    size.depthThroughout = scan.hasDepthForAllFrames();
    size.refined = present(scan.url / "export_refined.obj");
    return size;
}

void ScanSize::measure(const Scan& scan) {
    for (const char* name : {"export.obj", "export_refined.obj"})
        if (surface <= 0 && present(scan.url / name)) surface = surfaceOf(scan.url / name);
}

bool ScanSize::isRefineable() const {
    return captureMode != ScanMode::TrueDepth && depthImages >= 1 && depthThroughout && depthImages < AppSettings::maxRefineImages();
}

int64_t ScanSize::refinedFaces(float voxelSizeMM) const {
    const double voxel = double(voxelSizeMM) / 1000;
    return int64_t(2.5 * surface / (voxel * voxel));
}

// --- running ---

bool ScanProcess::losesEdits(const Scan& scan) const { return texturedModelIsEdited(scan) || refinedMeshIsEdited(scan); }

Result<SaveAnchorReturnInfo> ScanProcess::run(Scan& scan, const Job& job, Edits edits) const {
    auto run = ScanRun::begin(scan);
    if (!run) return run.failure();
    run->catchUp(scan);
    if (edits == Edits::Stay && losesEdits(scan)) return Failure{editsWouldGo};
    auto info = make(scan, run->folder(), job);
    if (!info) return info;
    if (job.cancelled()) return Failure::cancelled();

    const bool refined = present(run->folder() / "export_refined.obj"), textured = present(run->folder() / "textured_output.obj");
    if (!refined && !textured) return Failure{"Processing made no model"};
    const bool keepsEdits = textured && texturedModelIsEdited(scan) && !losesEdits(scan);   // the edited model itself was colored
    if (keepsEdits && scan.scanInfo->editTransform) {
        const fs::path model = run->folder() / "textured_output.obj";
        auto moved = changeMesh(model, model, [&](SimpleMesh& mesh) { mesh.applyTransform(*scan.scanInfo->editTransform); });
        if (!moved) return moved.failure();
    }
    std::vector<std::string> outdated;   // those pictures fit only their own texture
    for (const TexturePicture& picture : texturePictures)
        if (textured && !present(run->folder() / picture.file)) outdated.push_back(picture.file);
    const uint64_t captured = ReadObjInfo((run->folder() / "export.obj").c_str());   // made of points
    if (present(run->folder() / "optimized_poses") && !present(run->folder() / "tracks.mp4")) outdated.push_back("tracks.mp4");
    const auto wholeBox = refined ? boxAfterRefining(scan, run->folder()) : nullptr;
    const auto texturedBox = refined || keepsEdits ? nullptr : boxAfterTexturing(scan, run->folder(), info->numFaces);
    auto finished = run->finish(scan, madeIn(run->folder(), scan.url), outdated, [&](ScanInfo& record) {
        record.numVertices = int64_t(info->numVerts), record.numFaces = int64_t(info->numFaces);
        if (keepsEdits) record.refinedSinceTextured = false;
        else if (textured) forgetEdit(record, texturedBox);
        else record.refinedSinceTextured = scan.hasTextureFiles();
        if (captured) record.numVertices_orig = int64_t(uint32_t(captured)), record.numFaces_orig = int64_t(captured >> 32);
        if (refined) forgetRefinedEdit(record, record.refinedSinceTextured), setBoxOf(record, ScanModel::Captured, wholeBox);
    });
    if (!finished) return finished.failure();
    if (!leftOut.empty()) job.note(leftOut);
    job.report(1);
    return info;
}

RefineScanProcess RefineScanProcess::withSettings() {
    RefineScanProcess process;
    if (const auto chosen = AppSettings::minConfidenceForTSDFRecon.chosen()) process.minConfidence = int(*chosen), process.keepsDoubtfulLines = false;
    process.truncDistMultiplier = AppSettings::truncationMultiplierTSDF.get();
    return process;
}

double RefineScanProcess::estimatedDuration(const ScanSize& scan) const {
    return double(scan.depthImages) * 0.08 / double(voxelSizeMM / 20);
}

bool RefineScanProcess::canProcess(const ScanSize& scan) const {
    return scan.refinedFaces(voxelSizeMM) <= AppSettings::maxProcessableMeshSize();
}

/// An edited model would no longer be the one that is shown; an edited mesh would be overwritten.
bool RefineScanProcess::losesEdits(const Scan& scan) const {
    return (texturedModelIsEdited(scan) && scan.hasTexturedModel()) || refinedMeshIsEdited(scan);
}

Result<SaveAnchorReturnInfo> RefineScanProcess::make(const Scan& scan, const fs::path& folder, const Job& job) const {
    if (scan.numDepthImages() && !scan.hasDepthForAllFrames())
        return Failure{"A part of this scan was captured without depth images and would get lost by refining"};
    RefineMeshArgs args;
    args.smoothing_iterations = smoothingIterations;
    args.simplification_fraction = simplificationFraction;
    args.voxel_size_mm = voxelSizeMM;
    args.truncation_dist_mm = truncDistMultiplier * voxelSizeMM;
    args.min_confidence = minConfidence;
    args.keeps_doubtful_lines = keepsDoubtfulLines;
    args.auto_set_simplification = autoSetSimplifySettings;
    args.use_weird_depth_offset = scan.hasDepthOffset();
    args.is_phone = AppUI::isPhone();
    return step("Refining", job, [&] { return refineScan(scan.url, scan.url, folder, args, AppSettings::autoChooseOpen3dForRefine.get(), job); });
}

double TextureScanProcess::estimatedDuration(const ScanSize& scan) const { return textureDuration(scan.faces); }

bool TextureScanProcess::canProcess(const ScanSize& scan) const { return scan.faces <= AppSettings::maxOutputFaces(); }

bool TextureScanProcess::losesEdits(const Scan& scan) const { return texturingLosesEdits(scan, mesh, useRefinedMeshIfAvailable); }

Result<SaveAnchorReturnInfo> TextureScanProcess::make(const Scan& scan, const fs::path& folder, const Job& whole) const {
    Job job = whole;
    auto input = meshToTexture(scan, mesh, useRefinedMeshIfAvailable, folder, job);
    if (!input) return input.failure();
    uint32_t options = 0;
    if (AppUI::isPhone()) options |= tex::TEXTURING_PHONE_BUDGET;
    if (AppSettings::localSeamLeveling.get()) options |= tex::TEXTURING_LOCAL_SEAM_LEVELING;
    if (AppSettings::gammaCorrection.get()) options |= tex::TEXTURING_GAMMA_CORRECTION;
    if (diagnose) options |= tex::TEXTURING_DIAGNOSE;
    return step("Texturing", job, [&] { return texture_mesh(*input, scan.url, scan.url, folder, options, job); });
}

double QuickTextureScanProcess::estimatedDuration(const ScanSize& scan) const { return std::max(double(scan.faces) * 0.000012, 4.0); }

bool QuickTextureScanProcess::canProcess(const ScanSize& scan) const { return scan.faces <= AppSettings::maxComboSimplifyFaces(); }

bool QuickTextureScanProcess::losesEdits(const Scan& scan) const { return texturingLosesEdits(scan, mesh, useRefinedMeshIfAvailable); }

Result<SaveAnchorReturnInfo> QuickTextureScanProcess::make(const Scan& scan, const fs::path& folder, const Job& whole) const {
    Job job = whole;
    auto input = meshToTexture(scan, mesh, useRefinedMeshIfAvailable, folder, job);
    if (!input) return input.failure();
    return step("Texturing", job, [&] { return (fullMode ? quick_texture_mesh_full : quick_texture_mesh)(*input, scan.url, folder, job, scan.url); });
}

// --- refine and texture ---

void HighQualityProcess::autoVoxelSize(const ScanSize& scan) {
    if (!scan.hasRecord) return;
    if (autoSetSimplifySettings) simplificationFraction = ScanProcessing::simplificationFraction(scan.faces, scan.frameImages);
    if (scan.captureMode == ScanMode::HighRes && !isRefineEnabled) smoothingIterations = 0;
    refineVoxelSizeMM = std::round(std::clamp(float(scan.frameImages) * 11 / 60, 12.f, 21.f));
    // A small thing needs no coarser mesh for having many photographs: what counts is its surface.
    constexpr int64_t quicklyTextured = 1'000'000;   // faces
    for (float finer = 12; scan.surface > 0 && finer < refineVoxelSizeMM; ++finer)
        if (scan.refinedFaces(finer) <= quicklyTextured) refineVoxelSizeMM = finer;
    logFormat("[ScanProcess] auto set voxel size for %lld images:  %.0f mm", static_cast<long long>(scan.frameImages), double(refineVoxelSizeMM));
}

RefineScanProcess HighQualityProcess::refine() const {
    RefineScanProcess process = RefineScanProcess::withSettings();
    process.voxelSizeMM = refineVoxelSizeMM;
    process.smoothingIterations = smoothingIterations;
    process.autoSetSimplifySettings = autoSetSimplifySettings;
    process.simplificationFraction = simplificationFraction;
    return process;
}

int64_t HighQualityProcess::facesToTexture(const ScanSize& scan) const {
    if (!isRefineEnabled) return share(scan.faces, simplificationFraction);
    const int64_t refined = scan.refinedFaces(refineVoxelSizeMM);
    return share(refined, autoSetSimplifySettings ? ScanProcessing::simplificationFraction(refined, scan.frameImages) : simplificationFraction);
}

double HighQualityProcess::estimatedDuration(const ScanSize& scan) const {
    return (isRefineEnabled ? refine().estimatedDuration(scan) : 0) + textureDuration(facesToTexture(scan));
}

bool HighQualityProcess::canProcess(const ScanSize& scan) const {
    return (isRefineEnabled ? refine().canProcess(scan) : scan.faces <= AppSettings::maxProcessableMeshSize()) &&
           facesToTexture(scan) <= AppSettings::maxOutputFaces();
}

Result<SaveAnchorReturnInfo> HighQualityProcess::make(const Scan& scan, const fs::path& folder, const Job& job) const {
    const fs::path refined = folder / "export_refined.obj";
    const Job first = job.part(0, 0.5f);
    auto made = isRefineEnabled ? refine().make(scan, folder, first) : smoothAndSimplify(scan, refined, first);
    if (!made) return made;
    TextureScanProcess texture;
    texture.mesh = refined;
    return texture.make(scan, folder, job.part(0.5f, 1));
}

Result<SaveAnchorReturnInfo> HighQualityProcess::smoothAndSimplify(const Scan& scan, const fs::path& output, const Job& whole) const {
    Job job = whole;
    auto input = meshToTexture(scan, {}, false, output.parent_path(), job);
    if (!input) return input.failure();
    auto smoothed = step("Smoothing", job, [&] { return SmoothMeshFile(*input, output, smoothingIterations, job.part(0, 0.3f)); });
    if (!smoothed || simplificationFraction >= keepsAll) return smoothed;
    const Job rest = job.part(0.3f, 1).separate();
    auto simplified = step("Simplifying", rest, [&] {
        const SaveAnchorReturnInfo info = simplifyMesh(SimplifyMethod::Automatic, output, output, simplificationFraction, rest);
        if (info.success >= 1 || !info.inputNumFaces || rest.cancelled()) return info;
        logLine("[ScanProcess] the mesh stays as it is: " + rest.reason());   // it was read, but there is no way to less
        return *smoothed;
    });
    return simplified;
}

// --- presets ---

constexpr int64_t mostToRefineAtOnce = 1500;   // depth images

/// Why a preset leaves the captured mesh as coarse as it is, and what refines it.
static std::string whyUnrefined(const ScanSize& scan, bool texturesOnly) {
    const auto over = [](int64_t images) {
        char text[80];
        std::snprintf(text, sizeof text, "Not refined: over %lld,%03lld depth images; ", static_cast<long long>(images / 1000), static_cast<long long>(images % 1000));
        return std::string(text);
    };
    if (scan.captureMode == ScanMode::TrueDepth || scan.depthImages < 1) return {};
    if (texturesOnly && (scan.refined || scan.depthImages <= mostToRefineAtOnce)) return {};   // so it was wanted
    if (!scan.depthThroughout) return "Not refined: a part of the scan was captured without depth images";
    if (!scan.isRefineable()) return over(AppSettings::maxRefineImages()) + "\"Refine\" does it, then \"Texture\" colors it";
    return texturesOnly ? over(mostToRefineAtOnce) + "the preset \"HD\" does it" : std::string();
}

/// Of the newest mesh, as everywhere.
template <class Process>
static std::unique_ptr<ScanProcess> texturing() {
    auto process = std::make_unique<Process>();
    process->useRefinedMeshIfAvailable = true;
    return process;
}

std::unique_ptr<ScanProcess> ScanProcessing::preset(ProcessScanPresetType type, const ScanSize& scan) {
    if (type == ProcessScanPresetType::MediumQuality) {
        auto process = texturing<TextureScanProcess>();
        process->leftOut = whyUnrefined(scan, true);
        return process;
    }
    if (type == ProcessScanPresetType::FastQuality) return texturing<QuickTextureScanProcess>();
    auto process = std::make_unique<HighQualityProcess>();
    process->isRefineEnabled = scan.isRefineable();
    process->leftOut = whyUnrefined(scan, false);
    if (type == ProcessScanPresetType::HighQuality) {
        process->autoVoxelSize(scan);
    } else {
        process->title = "Custom";
        process->autoSetSimplifySettings = false;
        process->refineVoxelSizeMM = std::round(std::clamp(AppSettings::customPresetVoxelSize.get(), 0.007f, 0.021f) * 1000);
        process->smoothingIterations = int(std::clamp<int64_t>(AppSettings::customPresetSmoothIters.get(), 0, 100));
        process->simplificationFraction = AppSettings::customPresetSimplifyFraction.get();
    }
    return process;
}

ProcessScanPresetType ScanProcessing::firstChoice(const ScanSize& scan) {
    return scan.isRefineable() && scan.depthImages > mostToRefineAtOnce ? ProcessScanPresetType::MediumQuality : ProcessScanPresetType::HighQuality;
}

float ScanProcessing::simplificationFraction(int64_t faces, int64_t images) {
    return limitedFraction(automaticFraction(uint64_t(faces), uint64_t(images)), uint64_t(faces) / 2, AppUI::isPhone());
}

