// From a stopped recording to the saved scan.
#include "app/recording/ViewController.h"

#include "app/storage/AppSettings.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/geometry/MinimumBox.h"
#include "core/geometry/SimpleMesh.h"
#include "core/meshing/MeshFiles.h"
#include "core/tex/QuickTexture.h"

#include <Eigen/Geometry>

namespace fs = std::filesystem;

namespace capture {
namespace {
constexpr uint64_t mostOrientedVertices = 249'999, mostTexturedFaces = 99'999;
constexpr float thinnestSide = 0.001f;   // metres; a flatter box tells no orientation

Eigen::Matrix4f translation(const Eigen::Vector3f& offset) { return Eigen::Affine3f(Eigen::Translation3f(offset)).matrix(); }

unsigned long long count(uint64_t number) { return number; }   // for printf

const char* const emptyScan = "Empty scan, no data saved";
}

struct ViewController::Save {
    std::shared_ptr<Scan> scan, earlier;   ///< the earlier one is extended by this
    ScanMode mode;
    AppCaptureMode purpose;
    std::shared_ptr<IFusion> engine;
    std::vector<MeshAnchor> anchors;
    std::optional<ar::WorldMap> worldMap;
    SaveAnchorReturnInfo record;           ///< counts of the mesh as it stands
    Eigen::Vector3f offset = Eigen::Vector3f::Zero();   ///< mesh from session
    std::string failure, notice;           ///< the scan isn't saved; it is, but something is to be said
    bool empty = false;
    bool meshDone = false;                 ///< only the scan's record is missing
};

void fillScanInfoFromFrames(ScanInfo& info, const std::vector<CameraFrame>& frames) {
    std::vector<const CameraFrame*> tagged;
    for (const CameraFrame& frame : frames) if (frame.hasGPS) tagged.push_back(&frame);
    if (tagged.empty()) return;
    const size_t step = tagged.size() < 15 ? 1 : tagged.size() / 15;
    double latitude = 0, longitude = 0, altitude = 0, count = 0;
    for (size_t i = 0; i < tagged.size(); i += step, ++count)
        latitude += tagged[i]->latitude, longitude += tagged[i]->longitude, altitude += tagged[i]->altitude;
    info.gpsLatitude = latitude / count, info.gpsLongitude = longitude / count, info.gpsAltitude = altitude / count;
}

void ViewController::deleteEmptyScan() {
    logLine("Scan was empty, removing");
    if (currentScan) (void)currentScan->remove();
    currentScan = frameSaver.currentScan = nullptr;
}

void ViewController::finishRecording() {
    const bool lowRes = mode_ == ScanMode::LowRes;
    const ar::FramePtr frame = session->currentFrame();
    if (frameSaver.currentFrameIndex == 0 || (lowRes && (!frame || frame->meshAnchors.empty()))) {
        frameSaver.imageQueue.wait();
        deleteEmptyScan();
        saving_ = false;
        if (lowRes) view_.showAlert("Alert", "Empty scan; no data saved.", {{"OK"}});
        return view_.controlsChanged();
    }
    startSave();
}

void ViewController::startSave() {
    saving_ = true;
    view_.showProgress("Saving");
    if (auto save = std::exchange(unfinished_, nullptr)) {
        saveQueue_.async([this, save] {
            auto saved = save->scan->saveScanInfo();
            save->failure = saved ? "" : saved.reason();
            later(0, [this, save] { finishSave(save); });
        });
        return;
    }
    auto save = std::make_shared<Save>();
    save->scan = currentScan;
    save->mode = mode_;
    save->purpose = appCaptureMode;
    if (appCaptureMode == AppCaptureMode::normal) save->earlier = mergeWithScan_;
    save->engine = renderer.fusion();
    save->worldMap = session->currentWorldMap();
    if (!save->worldMap) logLine(" world_map status NOT Mapped!! ! ");
    if (const ar::FramePtr& frame = session->currentFrame(); frame && mode_ == ScanMode::LowRes)
        for (const auto& anchor : frame->meshAnchors) save->anchors.push_back(*anchor);

    if (save->scan->scanInfo) {
        save->scan->scanInfo->numImages = frameSaver.currentFrameIndex;
        if (mode_ != ScanMode::PointCloud) fillScanInfoFromFrames(*save->scan->scanInfo, frameSaver.capturedFrames);
    }
    saveQueue_.async([this, save] {
        frameSaver.imageQueue.wait();   // the images come first
        if (auto saved = save->scan->saveScanInfo(); !saved) save->failure = saved.reason();
        else save->failure = save->mode == ScanMode::HighRes ? saveFusionScan(*save) : save->mode == ScanMode::LowRes ? saveMeshAnchorScan(*save) : savePointCloudScan(*save);
        if (save->failure.empty() && !save->empty) syncToDisk(save->scan->url);
        later(0, [this, save] { finishSave(save); });
    });
}

void ViewController::finishSave(const std::shared_ptr<Save>& save) {
    view_.hideProgress();
    saving_ = false;
    if (save->empty) {
        if (save->engine) deleteEmptyScan(), renderer.releaseFusion();
        view_.showAlert("Alert", emptyScan, {{"OK"}});
        return view_.controlsChanged();
    }
    if (save->failure.empty() && save->purpose == AppCaptureMode::initialAlignmentToReference) save->failure = takeAlignmentPlace(save->scan);
    if (!save->failure.empty()) {
        // Frames, engine and folder are still there.
        if (save->meshDone) unfinished_ = save;
        view_.showAlert("Alert", "The scan isn't saved: " + save->failure, {{"Try Again", [this] { if (!saving_ && !isRecording()) startSave(); }}, {"Cancel"}});
        return view_.controlsChanged();
    }
    renderer.releaseFusion();
    if (!save->notice.empty()) view_.showAlert("Alert", save->notice, {{"OK"}});
    currentScan = save->scan;
    if (save->purpose != AppCaptureMode::normal) currentProject.clear();
    cancelExtendScan();
    view_.scanSaved(save->scan);
    view_.controlsChanged();
}

// The recording for a project's first alignment takes the place of the earlier one. Returns why it couldn't.
std::string ViewController::takeAlignmentPlace(std::shared_ptr<Scan>& scan) {
    if (scan->url.filename() != ".initial_align") return {};
    const fs::path place = scan->url.parent_path() / "initial_align", old = scan->url.parent_path() / ".initial_align_old";
    std::error_code error, ignored;
    fs::remove_all(old, ignored);
    const bool hadOne = fs::exists(place);
    if (hadOne) fs::rename(place, old, error);
    if (!error) fs::rename(scan->url, place, error);
    if (error) {
        if (hadOne && !fs::exists(place)) fs::rename(old, place, ignored);
        return "Can't replace \"" + place.string() + "\": " + error.message();
    }
    fs::remove_all(old, ignored);
    if (auto moved = Scan::init(place)) scan = moved;
    return {};
}

void ViewController::captureWorldMap(const Save& save) {
    if (!save.worldMap) return;
    if (auto written = ar::writeWorldMap(save.scan->url / "world_map.arkit", *save.worldMap); !written)
        logLine("Error writing world_map to file " + written.reason());
}

std::string ViewController::saveFusionScan(Save& save) {
    const fs::path mesh = save.scan->url / "export.obj";
    if (!save.engine) {
        logLine("[event] record_fusion_not_setup");
        save.empty = true;
        return {};
    }
    save.record = save.engine->saveMesh(mesh);
    logFormat("fusion.saveMesh - offset: %.1f %.1f %.1f  num_verts: %llu  faces: %llu", save.record.offset.x(), save.record.offset.y(), save.record.offset.z(),
              count(save.record.numVerts), count(save.record.numFaces));
    if (!save.record.success) return "the mesh can't be written to \"" + mesh.string() + "\"";
    if (save.record.numVerts < 3 || save.record.numFaces < 3) {
        logFormat("[event] record_empty_scan num_faces=%llu num_verts=%llu", count(save.record.numFaces), count(save.record.numVerts));
        save.empty = true;
        return {};
    }
    captureWorldMap(save);
    if (auto written = frameSaver.saveAllFramesToJsonFiles(Eigen::Vector3f::Zero()); !written) return written.reason();
    save.engine.reset();
    renderer.releaseFusion();   // mesh and frames are safe, what follows needs the memory
    save.meshDone = true;

    // Mesh and cameras move together to the middle, or stay together where they are.
    const Eigen::Vector3f offset = save.record.offset;
    if (const SaveAnchorReturnInfo welded = UndupeVertsFile(mesh); welded.success >= 1) {
        save.record = welded;
        if (auto moved = save.scan->applyTransform(translation(offset), true)) save.offset = offset;
        else logLine("[capture] " + moved.reason());
    }
    if (save.scan->scanInfo) {
        ScanInfo& info = *save.scan->scanInfo;
        info.transformToWorldMap = translation(save.offset);
        info.numVertices = info.numVertices_orig = int64_t(save.record.numVerts);
        info.numFaces = info.numFaces_orig = int64_t(save.record.numFaces);
    }
    if (save.earlier) save.notice = mergeWithPreviousScan(save);
    const int mask = renderer.depthMaskMode();
    logFormat("[event] scan_highres num_verts=%llu mask_mode=%s voxel_size=%g auto_texture=%d auto_simplify=%d hide_ui=%d", count(save.record.numVerts),
              mask == 0 ? "none" : mask == 1 ? "object" : mask == 2 ? "person" : "unknown", double(renderer.voxel_size),
              AppSettings::autoFastTextureModels.get(), AppSettings::autoSimplifyHighResModels.get(), AppSettings::presentationMode.get());
    if (save.record.numVerts > 100 && save.record.numVerts <= mostOrientedVertices && AppSettings::autoCalcOBBForSmallModels.get() && save.purpose == AppCaptureMode::normal) {
        later(0, [this] { view_.showProgress("Orienting"); });
        orientScan(save, 0.15f, 5 * renderer.voxel_size);
    }
    if (save.record.numFaces <= mostTexturedFaces) textureScan(save);
    if (save.scan->scanInfo) {
        save.scan->scanInfo->numVertices = int64_t(save.record.numVerts), save.scan->scanInfo->numFaces = int64_t(save.record.numFaces);
        if (auto saved = save.scan->saveScanInfo(); !saved) return saved.reason();
    }
    return {};
}

std::string ViewController::saveMeshAnchorScan(Save& save) {
    const fs::path mesh = save.scan->url / "export.obj";
    save.record = saveMeshAnchors(save.anchors, mesh, true);
    if (!save.record.success) return "the mesh can't be written to \"" + mesh.string() + "\"";
    save.offset = save.record.offset;
    if (auto written = frameSaver.saveAllFramesToJsonFiles(save.offset); !written) return written.reason();
    save.meshDone = true;
    if (save.scan->scanInfo) save.scan->scanInfo->transformToWorldMap = translation(save.offset);
    if (save.earlier) {
        const uint64_t before = save.record.numFaces;
        save.notice = mergeWithPreviousScan(save);
        logFormat("Extended scan with %llu old faces, to %llu combined faces ", count(before), count(save.record.numFaces));
    }
    captureWorldMap(save);
    logFormat("[event] scan_lowres num_verts=%llu auto_texture=%d hide_ui=%d viz_mode=%s", count(save.record.numVerts), AppSettings::autoFastTextureModels.get(),
              AppSettings::presentationMode.get(), lowResVizMode_ == LowResVizMode::transparentWireframe ? "wireframe" : "purple");
    if (const SaveAnchorReturnInfo welded = UndupeVertsFile(mesh); welded.success >= 1) save.record = welded;
    if (save.record.numVerts <= mostOrientedVertices && AppSettings::autoCalcOBBForSmallModels.get() && save.purpose == AppCaptureMode::normal) orientScan(save, 0.1f, 0.05f);
    if (save.record.numFaces <= mostTexturedFaces || AppSettings::alwaysAutoProcessLowresScan.get()) textureScan(save);
    if (save.scan->scanInfo) {
        ScanInfo& info = *save.scan->scanInfo;
        info.numVertices = info.numVertices_orig = int64_t(save.record.numVerts);
        info.numFaces = info.numFaces_orig = int64_t(save.record.numFaces);
        if (auto saved = save.scan->saveScanInfo(); !saved) return saved.reason();
    }
    return {};
}

std::string ViewController::savePointCloudScan(Save& save) {
    if (auto written = frameSaver.saveAllFramesToJsonFiles(Eigen::Vector3f::Zero()); !written) return written.reason();
    renderer.finish();   // the last points are in
    if (auto written = SaveParticlesToPly(renderer.particles(), 1, save.scan->url / "points.ply", 10); !written) return written.reason();
    return {};
}

// Adds the earlier scan's mesh and frames. Returns what to tell when that can't be done; the new scan then stays as it is.
std::string ViewController::mergeWithPreviousScan(Save& save) {
    const Scan& earlier = *save.earlier;
    const Eigen::Matrix4f meshFromSession = earlier.scanInfo ? earlier.scanInfo->transformToWorldMap : Eigen::Matrix4f(Eigen::Matrix4f::Identity());
    const Eigen::Matrix4f move = translation(save.offset) * meshFromSession.inverse();
    const std::string sorry = "The new part is saved by itself, without the earlier scan: ";
    SimpleMesh old, merged;
    if (!move.allFinite() || old.loadObj(earlier.url / "export.obj") != 0 || !old.numFaces()) return sorry + "its mesh can't be read";
    if (merged.loadObj(save.scan->url / "export.obj") != 0) return sorry + "the new mesh can't be read";
    old.applyTransform(move);
    if (!merged.mergeWith(old) || merged.saveObj(save.scan->url / "export.obj") != 0) return sorry + "the merged mesh can't be written";
    save.record.numVerts = merged.numVertices(), save.record.numFaces = merged.numFaces();
    logLine("Saved merged scan");

    const int64_t shift = int64_t(frameSaver.capturedFrames.size());
    const std::vector<CameraFrame> frames = earlier.loadCameraFrames();
    std::string lost;
    for (const CameraFrame& frame : frames)
        for (const auto& [kind, extension] : {std::pair{"depth", "png"}, {"frame", "jpg"}, {"conf", "png"}}) {
            const fs::path from = earlier.url / frameFileName(kind, frame.frame_index, extension);
            std::error_code error;
            if (!fs::exists(from, error)) continue;   // not every frame has all three
            fs::copy_file(from, save.scan->url / frameFileName(kind, frame.frame_index + shift, extension), error);
            if (error && lost.empty()) lost = "\"" + from.string() + "\" can't be copied: " + error.message();
        }
    if (auto written = saveCameraFrames(save.scan->url, transformCameraFrames(frames, move), shift); !written) lost = written.reason();
    if (!lost.empty()) return "Some frames of the earlier scan are missing: " + lost;
    if (save.scan->scanInfo) save.scan->scanInfo->numImages = int64_t(save.scan->numFrameImages());
    return {};
}

// Puts the scan upright into the middle of its smallest box, facing the first camera.
void ViewController::orientScan(Save& save, float tolerance, float voxelSize) {
    SimpleMesh mesh;
    if (!save.scan->scanInfo || mesh.loadObj(save.scan->url / "export.obj") != 0) return;
    OBBPoints found;
    if (!mesh.getMinOBB(found, tolerance, voxelSize)) return;
    std::array<Eigen::Vector3f, 8> corners;
    std::copy_n(found.corners, 8, corners.begin());
    for (const Eigen::Vector3f& corner : corners) if (!corner.allFinite()) return;
    OrientedBoundingBox box(corners);
    if (const auto frames = save.scan->loadCameraFrames(); !frames.empty()) {
        Eigen::Vector3f direction = frames[0].cameraPoseARFrame.block<3, 1>(0, 2);
        direction.y() = 0;
        if (direction.norm() > 1e-4f) box.alignLengthAxis(direction.normalized());
    }
    const auto width = box.widthAxis(), height = box.heightAxis(), length = box.lengthAxis();
    if (!(std::min({width.second, height.second, length.second}) >= thinnestSide)) return;

    Eigen::Matrix4f meshFromBox = Eigen::Matrix4f::Identity();
    meshFromBox.block<3, 1>(0, 0) = width.first;
    meshFromBox.block<3, 1>(0, 1) = height.first;
    meshFromBox.block<3, 1>(0, 2) = length.first;
    meshFromBox.block<3, 1>(0, 3) = box.center();
    if (meshFromBox.determinant() < 0) meshFromBox.col(0) *= -1;   // else the scan would become its mirror image
    const Eigen::Matrix4f boxFromMesh = meshFromBox.inverse();
    if (!boxFromMesh.allFinite()) return;
    if (auto moved = save.scan->applyTransform(boxFromMesh, true); !moved) return logLine("[capture] " + moved.reason());
    box.applyTransform(boxFromMesh);
    save.scan->scanInfo->transformToWorldMap = boxFromMesh * translation(save.offset);
    save.scan->scanInfo->userOBB = std::make_shared<OrientedBoundingBox>(box.points);
    (void)save.scan->saveScanInfo();   // written again at the end, where a failure counts
}

void ViewController::textureScan(Save& save) {
    if (!AppSettings::autoFastTextureModels.get() || save.purpose != AppCaptureMode::normal) return;
    later(0, [this] { view_.showProgress("Preview Texturing"); });
    const SaveAnchorReturnInfo textured = quick_texture_mesh_full(save.scan->url / "export.obj", save.scan->url, save.scan->url);
    if (textured.success >= 1) save.record = textured;
}

}
