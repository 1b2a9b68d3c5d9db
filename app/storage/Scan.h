#pragma once

#include "app/storage/CameraFrame.h"
#include "app/storage/FolderListing.h"
#include "app/storage/ScanInfo.h"
#include "core/base/Pixels.h"
#include "core/base/Result.h"

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// A position on earth, with accuracies in metres.
struct GeoLocation {
    double latitude = 0, longitude = 0;  ///< degrees
    double altitude = 0;                 ///< metres
    double horizontalAccuracy = 4, verticalAccuracy = 4;
    Date time;
};

/// Pictures in the texture's layout that tell how it came about. They go with their texture.
struct TexturePicture {
    const char *file, *title, *name;   ///< in the viewer, and on the command line
};
inline constexpr TexturePicture texturePictures[] = {{"chart_idx_texture.jpg", "Charts", "charts"},
                                                     {"cam_idx_texture.jpg", "Cameras", "cameras"},
                                                     {"cam_counts_texture.jpg", "Counts", "counts"}};
/// All files of a scan's textured model.
std::vector<std::string> texturedModelFiles();

/// One scan: a folder with fixed file names and the record "info.json". Screens share the object.
/// A change of the record lasts once `saveScanInfo` has written it:
///     if (scan.scanInfo) scan.scanInfo->title = "Chair";
///     scan.saveScanInfo();
class Scan {
public:
    const std::filesystem::path url;
    const Date creationDate;           ///< as the folder's name tells it, so that copies keep it; else the disk's
    std::optional<ScanInfo> scanInfo;  ///< absent when the folder has no readable record

    /// Opens a folder; null when it holds no mesh, cloud or first depth image, and no recording that isn't finished.
    static std::shared_ptr<Scan> init(const std::filesystem::path& path);
    /// Makes the folder of a new scan: `exact` when given, else one named by the time in `parent`
    /// (the documents folder when empty). Its record is written by the first `saveScanInfo`.
    /// Null when the folder can't be made.
    static std::shared_ptr<Scan> create(const std::filesystem::path& parent = {}, const std::filesystem::path& exact = {});
    /// The scans in the documents folder, newest first.
    static std::vector<std::shared_ptr<Scan>> loadAllScans();

    /// The folder of the copy, which stands beside this one and has a number behind its title.
    Result<std::filesystem::path> duplicate() const;
    /// Deletes the folder with everything in it.
    Result<void> remove() const;

    void loadScanInfo();
    /// Writes what was changed since this object last read or wrote its record; what others
    /// changed on disk meanwhile stays. Nothing happens without a record.
    Result<void> saveScanInfo();

    /// What people see: the title, or when it was captured, such as "Today, 23:34".
    std::string shownName() const;

    // The model of the scan is the newest finished one. Every view, export, upload and count takes it; "untextured" only
    // leaves out its colours.
    std::optional<std::filesystem::path> meshURL() const;
    /// Whether it has a texture. One that is older than the refined mesh doesn't count.
    bool hasTexturedModel() const;
    /// Its picture; empty without a texture.
    std::filesystem::path textureURL() const;
    /// How it was moved, turned and scaled in the editor.
    Eigen::Matrix4f shownFromCaptured() const;
    /// Why something can't be done that needs a texture.
    Result<void> needTexture() const;

    /// Where the camera saw it: only for what compares with photographs or depth. The mesh that edits start from, too.
    std::optional<std::filesystem::path> untexturedMeshURL() const;
    /// Whether there is a texture to lose, shown or not.
    bool hasTextureFiles() const;
    std::optional<std::filesystem::path> thumbnailURL() const;
    size_t countFiles(std::string_view prefix, std::string_view suffix) const;
    size_t numDepthImages() const { return countFiles("depth_", ".png"); }
    size_t numFrameImages() const { return countFiles("frame_", ".jpg"); }
    std::vector<std::filesystem::path> frameImageURLs() const;
    /// Whether there is depth all along the walk, so that the whole scan can be fused again. A few lost images don't count.
    bool hasDepthForAllFrames() const;
    /// Whether the saved depth reads too far up close: the setting "useWeirdDepthOffset", except for the front camera.
    bool hasDepthOffset() const;
    /// Whether there are only images: their poses got lost, and with them all that could be made of them.
    bool hasOnlyImages() const;
    std::optional<GeoLocation> location() const;
    std::optional<std::string> gpsCoordinateString() const;  ///< "48.1,11.5"
    std::filesystem::path usdzURL() const;
    /// A file name from the title, or from `defaultName` when there is none or it is forced.
    std::string exportFileName(std::optional<std::string> extension, const std::string& defaultName,
                               bool appendTime = false, bool forceDefault = false) const;

    /// Makes sure that titles and notes can be kept: a scan without a record gets one, a damaged one is a failure.
    Result<void> prepareRecord();

    // Going back (MeshEdit.cpp). Counts and states of the record then fit the remaining model. Each is a run of its
    // own (ScanRun.h) and refuses when no mesh would remain.
    /// To the mesh as captured: textured and refined ones go.
    Result<void> revertToOriginalMesh();
    Result<void> deleteTexturedMesh();
    Result<void> deleteRefinedMesh();

    /// The records of the frames in order, with the poses in use (see `posesInUse`), or as they stand in
    /// `folder` when given: `url` has the recorded ones. Colour images are found in the scan folder too.
    std::vector<CameraFrame> loadCameraFrames(const std::filesystem::path& folder = {}, bool requireImages = false) const;

    /// Writes the best model as a point cloud in the format that the extension names, one point for every `voxelSize` metres.
    Result<void> exportPointCloud(const std::filesystem::path& output, float voxelSize) const;

    /// Moves the whole scan in its world: models, cloud, poses and what the record says of them, all or nothing.
    /// Its place in a project stays as it looks. Only rigid moves: depth images can't be scaled.
    Result<void> applyTransform(const Eigen::Matrix4f& transform);

private:
    friend class ScanRun;
    /// Writes the record into `file`, merged with the one on disk, and returns what `lastRecord_` becomes
    /// once that file is the scan's record. The caller holds the scan's lock.
    Result<std::string> writeRecord(const std::filesystem::path& file) const;

    bool textureFits() const;

    Scan(std::filesystem::path folder, Date created) : url(std::move(folder)), creationDate(created) {}

    std::string lastRecord_;  ///< the record as last read or written here
    bool cleaned_ = false;    ///< of half-written files
};

/// A free name for a new scan folder; nothing when all names of this second are taken.
std::optional<std::filesystem::path> uniqueNewScanURL(const std::filesystem::path& parent = {});

/// Stands for a scan without a thumbnail.
const Pixels8& emptyThumbnailImage();
