// From a stopped recording to its scan.
#include "app/recording/Journal.h"
#include "app/recording/PointRing.h"
#include "app/storage/AppSettings.h"
#include "app/storage/Crop.h"
#include "app/storage/JournalState.h"
#include "app/storage/Project.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/GpsAlignment.h"
#include "core/geometry/MeshAnchors.h"
#include "core/geometry/MinimumBox.h"
#include "core/geometry/ObjText.h"
#include "core/geometry/SimpleMesh.h"
#include "core/meshing/Weld.h"
#include "core/tex/QuickTexture.h"

#include <Eigen/Geometry>
#include <algorithm>

namespace fs = std::filesystem;

namespace capture {
namespace {
constexpr uint64_t mostOrientedVertices = 249'999, mostTexturedFaces = 99'999;
constexpr float thinnestSide = 0.001f;   // metres; a flatter box tells no orientation

Eigen::Matrix4f translation(const Eigen::Vector3f& offset) { return Eigen::Affine3f(Eigen::Translation3f(offset)).matrix(); }

unsigned long long count(uint64_t number) { return number; }   // for printf

Failure unwritten(const fs::path& path, const std::string& reason) { return {"\"" + path.string() + "\" can't be written: " + reason}; }

/// The scan as it will be, until it is written.
struct NewScan {
    SimpleMesh mesh;
    Eigen::Matrix4f meshFromSession = Eigen::Matrix4f::Identity();
    std::vector<CameraFrame> earlierFrames;   ///< of the scan that was extended, in coordinates of the session
    std::shared_ptr<OrientedBoundingBox> box;
    std::string notice;

    void move(const Eigen::Matrix4f& transform) {
        mesh.applyTransform(transform);
        meshFromSession = transform * meshFromSession;
    }
};
}

void fillScanInfoFromFrames(ScanInfo& info, const std::vector<CameraFrame>& frames) {
    std::vector<GeodeticPosition> good, poor;
    for (const CameraFrame& frame : frames) {
        const GeodeticPosition place{frame.latitude, frame.longitude, frame.altitude};
        if (frame.hasGPS && isGpsFix(place, frame.horizontalAccuracy)) (frame.horizontalAccuracy < 100 ? good : poor).push_back(place);
    }
    const std::vector<GeodeticPosition>& all = good.empty() ? poor : good;
    if (all.empty()) return;
    std::vector<GeodeticPosition> some;
    for (size_t i = 0; i < all.size(); i += std::max<size_t>(all.size() / 15, 1)) some.push_back(all[i]);
    const GeodeticPosition mean = meanPosition(some);
    info.gpsLatitude = mean.latitude, info.gpsLongitude = mean.longitude, info.gpsAltitude = mean.height;
}

namespace {
/// Writes the surface as the engine has it, once. Then the engine's memory is free for what follows, and saving again begins here.
Result<SaveAnchorReturnInfo> captureMesh(Recording& recording, const fs::path& file) {
    if (recording.mesh) return *recording.mesh;
    SaveAnchorReturnInfo written;
    const Job job;
    std::error_code ignored;
    fs::create_directory(file.parent_path(), ignored);   // without a journal
    if (recording.surface) {
        std::vector<MeshAnchor> anchors;
        for (const auto& anchor : recording.surface->finish()) anchors.push_back(*anchor);
        written = saveMeshAnchors(anchors, file, true, job);
    } else if (recording.engine) {
        written = recording.engine->saveMesh(file, job);
        logFormat("fusion.saveMesh - offset: %.1f %.1f %.1f  num_verts: %llu  faces: %llu", written.offset.x(), written.offset.y(), written.offset.z(),
                  count(written.numVerts), count(written.numFaces));
    }
    if (!written.success) return Failure{job.reason().empty() ? "the mesh can't be written to \"" + file.string() + "\"" : job.reason()};
    recording.mesh = written;
    recording.surface.reset();
    recording.engine.reset();
    return written;
}

/// Adds the earlier scan's mesh, and its frames to `made`.
void mergeWithPreviousScan(const Scan& earlier, NewScan& made) {
    const Eigen::Matrix4f sessionFromEarlier = earlier.scanInfo ? Eigen::Matrix4f(earlier.scanInfo->transformToWorldMap.inverse()) : Eigen::Matrix4f(Eigen::Matrix4f::Identity());
    SimpleMesh old;
    if (!sessionFromEarlier.allFinite() || old.loadObj(earlier.url / "export.obj") != 0 || !old.numFaces()) {
        made.notice = "The new part is saved by itself, without the earlier scan: its mesh can't be read";
        return;
    }
    old.mesh.texcoords.clear();
    old.applyTransform(made.meshFromSession * sessionFromEarlier);
    const size_t before = made.mesh.numFaces();
    made.mesh.mergeWith(old);
    made.earlierFrames = transformCameraFrames(earlier.loadCameraFrames(earlier.url), sessionFromEarlier);   // as recorded, like that mesh
    if (posesInUse(earlier.url) != PoseSource::Recorded)
        made.notice = "The earlier scan is added as it was recorded, without its corrected poses: correct the poses of the new scan again";
    logFormat("Extended scan with %zu old faces, to %zu combined faces ", before, made.mesh.numFaces());
}

/// Puts the scan upright into the middle of its smallest box, facing the first camera.
void orient(const Recording& recording, NewScan& made, float tolerance, float voxelSize) {
    OBBPoints found;
    if (recording.frames.empty() || !made.mesh.getMinOBB(found, tolerance, voxelSize)) return;
    std::array<Eigen::Vector3f, 8> corners;
    std::copy_n(found.corners, 8, corners.begin());
    for (const Eigen::Vector3f& corner : corners) if (!corner.allFinite()) return;
    OrientedBoundingBox box(corners);
    Eigen::Vector3f direction = made.meshFromSession.topLeftCorner<3, 3>() * recording.frames[0].cameraPoseARFrame.block<3, 1>(0, 2);
    direction.y() = 0;
    if (direction.norm() > 1e-4f) box.alignLengthAxis(direction.normalized());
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
    made.move(boxFromMesh);
    box.applyTransform(boxFromMesh);
    made.box = std::make_shared<OrientedBoundingBox>(box.points);
}

Result<void> writeFrames(const Recording& recording, NewScan& made) {
    const fs::path& folder = recording.scan->url;
    std::vector<CameraFrame> frames = recording.frames;
    for (CameraFrame& frame : frames) frame.cameraPoseARFrame = made.meshFromSession * frame.cameraPoseARFrame;
    if (auto written = saveCameraFrames(folder, frames); !written) return written;

    // The earlier frames follow the new ones.
    const int64_t shift = frames.empty() ? 0 : frames.back().frame_index + 1;
    std::string lost;
    for (const CameraFrame& frame : made.earlierFrames)
        for (const auto& [kind, extension] : {std::pair{"depth", "png"}, {"frame", "jpg"}, {"conf", "png"}}) {
            const fs::path from = recording.earlier->url / frameFileName(kind, frame.frame_index, extension);
            const fs::path to = folder / frameFileName(kind, frame.frame_index + shift, extension);
            std::error_code error;
            if (!fs::exists(from, error)) continue;   // not every frame has all three
            try {
                fs::remove(to);   // of an earlier try
                copyFile(from, to);
            } catch (const fs::filesystem_error& failed) {
                if (failed.code() == std::errc::no_space_on_device) return Failure{unwritten(folder, failed.code().message())};
                if (lost.empty()) lost = "\"" + from.string() + "\" can't be copied: " + failed.code().message();
            } catch (const std::exception& failed) {
                if (lost.empty()) lost = failed.what();
            }
        }
    if (!lost.empty()) made.notice = "Some frames of the earlier scan are missing: " + lost;
    return saveCameraFrames(folder, transformCameraFrames(made.earlierFrames, made.meshFromSession), shift);
}

Result<void> writeMesh(Recording& recording, NewScan& made, const std::function<void(const std::string&)>& stage) {
    Scan& scan = *recording.scan;
    const fs::path file = scan.url / "export.obj";
    if (auto written = writeFrames(recording, made); !written) return written;
    roundPositions(made.mesh.mesh);
    removeFlatFaces(made.mesh.mesh);   // they would bend whenever the scan is turned
    if (auto written = writeObj(file, made.mesh.mesh, {"# OBJ Exported by " + std::string(productAddress) + " \n"}); !written) return written;
    // A session that has found the place of an earlier scan has its coordinates, mapped again or not.
    if (!recording.worldMap && recording.earlier)
        if (auto map = ar::readWorldMap(recording.earlier->url / "world_map.arkit")) recording.worldMap = *map;
    if (recording.worldMap) {
        if (auto written = ar::writeWorldMap(scan.url / "world_map.arkit", *recording.worldMap); !written) return written;
    } else {
        logLine(" world_map status NOT Mapped!! ! ");
    }

    ScanInfo& info = *scan.scanInfo;
    info.transformToWorldMap = made.meshFromSession;
    setBoxOf(info, ScanModel::Captured, made.box);
    info.numVertices = int64_t(made.mesh.numVertices()), info.numFaces = int64_t(made.mesh.numFaces());
    if (recording.mode == ScanMode::LowRes) info.numVertices_orig = info.numVertices, info.numFaces_orig = info.numFaces;
    if (!made.earlierFrames.empty()) {
        info.numImages = int64_t(scan.numFrameImages());
        std::vector<CameraFrame> all = recording.frames;
        all.insert(all.end(), made.earlierFrames.begin(), made.earlierFrames.end());
        fillScanInfoFromFrames(info, all);
    }

    const bool small = made.mesh.numFaces() <= mostTexturedFaces || (recording.mode == ScanMode::LowRes && AppSettings::alwaysAutoProcessLowresScan.get());
    if (!small || !AppSettings::autoFastTextureModels.get() || recording.purpose != AppCaptureMode::normal) return {};
    stage("Preview Texturing");
    const SaveAnchorReturnInfo textured = quick_texture_mesh_full(file, scan.url, scan.url);
    if (textured.success < 1) return {};
    info.numVertices = int64_t(textured.numVerts), info.numFaces = int64_t(textured.numFaces);
    if (recording.mode == ScanMode::LowRes) info.numVertices_orig = info.numVertices, info.numFaces_orig = info.numFaces;
    return {};
}

/// The project lists its new scan before the recording counts as saved, whatever ends the program afterwards.
/// One that extends the reference lies in its place.
Result<void> joinProject(Recording& recording, std::string& notice) {
    if (recording.purpose != AppCaptureMode::augmentReferenceScan && recording.purpose != AppCaptureMode::captureNewProjectScan) return {};
    Scan& scan = *recording.scan;
    auto project = Project::init(scan.url.parent_path());
    if (!project) {
        notice = "The scan is saved in \"" + scan.url.string() + "\", but its project can't be opened: " + project.reason();
        return {};
    }
    std::optional<Eigen::Matrix4f> placement;
    if (recording.purpose == AppCaptureMode::augmentReferenceScan) {
        (*project)->loadScene();
        if (const auto alignment = (*project)->projectInfo.scene->item((*project)->initialAlignmentReference())) placement = (*project)->placementByWorldMap(scan, alignment->placement);
        if (!placement) notice = "The scan isn't in its place yet: this isn't the place of the alignment scan";
    }
    return (*project)->addScan(scan, placement);
}

/// When the project was deleted during the recording, with the pictures so far, the surface becomes a scan of its own.
bool leaveDeletedProject(Recording& recording) {
    std::error_code error;
    if (recording.purpose == AppCaptureMode::normal || recording.mesh || fs::exists(recording.project, error) || error) return false;
    const auto scan = Scan::create();
    if (!scan) return false;
    recording.scan = scan;
    recording.purpose = AppCaptureMode::normal;
    recording.project.clear();
    recording.earlier.reset();
    recording.journal.reset();
    recording.frames.clear();
    recording.framesLost = true;
    return true;
}

/// Nothing needs the journal any more.
void closeJournal(Recording& recording, const fs::path& folder) {
    removeJournal(folder);
    recording.journal.reset();
}

/// The folder goes, with everything in it.
SavedRecording discard(Recording& recording, const std::string& notice) {
    if (recording.keepsFolder) throw std::runtime_error("Nothing can be made of this recording. Its folder stays as it is");
    logLine("Scan was empty, removing");
    closeJournal(recording, recording.scan->url);
    if (auto removed = recording.scan->remove(); !removed) logLine("[capture] " + removed.reason());
    return {nullptr, notice};
}

/// Makes the mesh and writes it with the frames. Empty without a surface.
Result<std::optional<NewScan>> saveSurface(Recording& recording, const std::function<void(const std::string&)>& stage) {
    const fs::path file = recording.scan->url / journalFolder / "mesh.obj";
    auto captured = captureMesh(recording, file);
    if (!captured) return captured.failure();
    if (captured->numVerts < 3 || captured->numFaces < 3) {
        logFormat("[event] record_empty_scan num_faces=%llu num_verts=%llu", count(captured->numFaces), count(captured->numVerts));
        return std::optional<NewScan>();
    }
    const bool highRes = recording.mode == ScanMode::HighRes;
    NewScan made;
    if (made.mesh.loadObj(file) != 0) return Failure{"the captured mesh \"" + file.string() + "\" can't be read"};
    weld(made.mesh.mesh);
    if (highRes) made.move(translation(captured->offset));   // to the middle
    else made.meshFromSession = translation(captured->offset);   // it lies there already
    ScanInfo& info = *recording.scan->scanInfo;
    info.numVertices_orig = int64_t(made.mesh.numVertices()), info.numFaces_orig = int64_t(made.mesh.numFaces());

    if (recording.earlier && recording.purpose == AppCaptureMode::normal) mergeWithPreviousScan(*recording.earlier, made);
    const size_t vertices = made.mesh.numVertices();
    logFormat("[event] scan_%s num_verts=%zu mask_mode=%d voxel_size=%g auto_texture=%d hide_ui=%d", highRes ? "highres" : "lowres", vertices,
              int(recording.mask), double(recording.voxelSize), AppSettings::autoFastTextureModels.get(), AppSettings::presentationMode.get());
    if (vertices <= mostOrientedVertices && (!highRes || vertices > 100) && AppSettings::autoCalcOBBForSmallModels.get() && recording.purpose == AppCaptureMode::normal) {
        if (highRes) stage("Orienting");
        orient(recording, made, highRes ? thingBoxTolerance : placeBoxTolerance, highRes ? 5 * recording.voxelSize : 0.05f);
    }
    if (auto written = writeMesh(recording, made, stage); !written) return written.failure();
    return std::optional(std::move(made));
}
}

Result<SavedRecording> saveRecording(Recording& recording, const std::function<void(const std::string&)>& stageOrNone) try {
    const auto stage = stageOrNone ? stageOrNone : [](const std::string&) {};
    const bool homeless = leaveDeletedProject(recording);
    const bool lowRes = recording.mode == ScanMode::LowRes, points = recording.mode == ScanMode::PointCloud;
    const bool hasSurface = recording.surface || recording.engine || recording.mesh || recording.points;
    if (recording.frames.empty() && !(recording.framesLost && hasSurface)) return discard(recording, lowRes ? "Empty scan; no data saved." : "");

    Scan& scan = *recording.scan;
    if (!scan.scanInfo) scan.scanInfo.emplace();
    scan.scanInfo->captureMode = recording.mode;
    if (recording.mode == ScanMode::HighRes) scan.scanInfo->captureResolution = recording.voxelSize;
    scan.scanInfo->numImages = int64_t(recording.frames.size());
    if (!points) fillScanInfoFromFrames(*scan.scanInfo, recording.frames);

    SavedRecording saved;
    if (points) {
        const auto particles = recording.points ? recording.points->points() : std::span<const ParticleUniforms>();
        if (std::none_of(particles.begin(), particles.end(), [](const ParticleUniforms& point) { return point.confidence >= 1 && point.depth <= 10; }))
            return discard(recording, "Empty scan, no data saved");
        NewScan asCaptured;
        if (auto written = writeFrames(recording, asCaptured); !written) return written.failure();
        if (auto written = SaveParticlesToPly(particles, 1, scan.url / "points.ply", 10); !written) return written.failure();
    } else {
        if (!recording.surface && !recording.engine && !recording.mesh) {
            // There was no depth to begin with: the photographs stay, with their poses.
            logLine("[event] record_fusion_not_setup");
            NewScan asCaptured;
            if (auto written = writeFrames(recording, asCaptured); !written) return written.failure();
            if (auto written = scan.saveScanInfo(); !written) return written.failure();
            closeJournal(recording, scan.url);
            return SavedRecording{nullptr, "Empty scan, no data saved"};
        }
        auto made = saveSurface(recording, stage);
        if (!made) return made.failure();
        if (!*made) return discard(recording, lowRes ? "Empty scan; no data saved." : "Empty scan, no data saved");
        saved.notice = (*made)->notice;
    }
    if (auto written = scan.saveScanInfo(); !written) return written.failure();
    syncToDisk(scan.url);
    saved.scan = recording.scan;
    if (auto joined = joinProject(recording, saved.notice); !joined) return joined.failure();
    if (homeless) saved.notice = "The project was deleted meanwhile, with the pictures of this scan. Its surface is saved among your scans";
    closeJournal(recording, saved.scan->url);
    return saved;
} catch (const std::exception& error) {
    return Failure{error.what()};
}

}
