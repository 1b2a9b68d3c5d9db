#pragma once

#include "app/storage/FolderListing.h"
#include "app/storage/SceneItem.h"
#include "core/base/Job.h"

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// The record of a project, "project.json".
struct ProjectInfo {
    Date creationDate;
    std::string uuid;
    int64_t _dataVersion = 1;
    std::vector<ScanReference> scanReferences;    ///< in the order in which they were added
    SceneItemPtr scene;                           ///< root of the tree, kept in "scene.json"; null until `loadScene`
    std::optional<Eigen::Matrix4f> cameraPose;    ///< of the composer: scene from camera
    std::optional<float> cameraScale;             ///< half the height that it shows, metres; only without perspective
    std::optional<std::string> title;
    bool isFavorite = false;
};

/// What people see of each scan in a list: those with equal names get a number, in the order of their capture.
std::vector<std::string> distinctNames(const std::vector<std::shared_ptr<Scan>>& scans);

/// Several scans that are shown together in one place: a folder in the documents folder. Its scans lie in the folder itself
/// or in the library. Several holders may have the same project open: each `save` writes what its holder changed, keeps
/// what others wrote meanwhile, and takes that over. One thread at a time uses a `Project`; work in the background opens its own.
///     auto project = Project::createNew("House");
///     (*project)->addScan(*scan);
class Project {
public:
    const std::filesystem::path url;
    ProjectInfo projectInfo;

    /// Opens a project's folder.
    static Result<std::shared_ptr<Project>> init(const std::filesystem::path& existing);
    static Result<std::shared_ptr<Project>> createNew(const std::string& title = {});
    /// The projects in the documents folder, newest first. `unreadable` gets a sentence for each that can't be opened.
    static std::vector<std::shared_ptr<Project>> loadAllProjects(std::vector<std::string>* unreadable = nullptr);
    /// Those that show a scan in one of these folders.
    static std::vector<std::shared_ptr<Project>> showing(const std::vector<std::filesystem::path>& scans);

    /// Writes the record, and the tree if there is one: both or none.
    Result<void> save();
    /// Reads the tree, or makes one, and completes it: afterwards each scan of the project has an item with its
    /// placement, the alignment scan too.
    void loadScene();

    struct Place {
        ScanReference scan;
        Eigen::Matrix4f sceneFromSession;   ///< as `SceneItem::placement`
    };
    /// Saves where scans lie, all of them or none. With the alignment scan goes what was captured by its map and still lies where
    /// that put it. Other projects don't change.
    Result<void> placeScans(const std::vector<Place>& places);

    /// The folder of the copy, which has a number behind its title. Scans of the library aren't copied.
    Result<std::filesystem::path> duplicate(const Job& job = {}) const;
    /// Deletes the folder with the scans in it. Those of the library stay.
    Result<void> remove() const;

    /// Adds a scan that lies in the project's folder or in the documents folder, and saves. What is listed already stays as it is.
    /// Without a place it lies where its record tells.
    Result<void> addScan(const Scan& scan, const std::optional<Eigen::Matrix4f>& sceneFromSession = {});
    /// Deletes a scan, wherever it lies, and takes it off the project. After a failure the project still lists it.
    Result<void> removeScan(const Scan& scan);
    /// Takes a scan off the project and keeps it: from the project's folder it moves to the library. One that is gone is just taken off.
    Result<void> takeOut(const ScanReference& scan);
    /// Makes a PLY file of points the reference, in place of an earlier one.
    Result<void> importReferenceScan(const std::filesystem::path& file, const Job& job = {});

    std::vector<ScanReference> mobileCaptureReferences() const;
    std::vector<std::shared_ptr<Scan>> mobileScans() const;   ///< newest first
    std::vector<std::shared_ptr<Scan>> allScans() const;      ///< in the order of the record
    std::optional<ScanReference> referenceScanReference() const;
    std::shared_ptr<Scan> referenceScan() const;
    /// The scan that ties the project to a place in the real world, in the folder "initial_align"; null without one.
    std::shared_ptr<Scan> initialAlignmentScan() const;
    ScanReference initialAlignmentReference() const;
    /// New ones, oldest first, each in a folder ".initial_align" of its own until it has its cloud and its place.
    std::vector<std::shared_ptr<Scan>> waitingAlignmentScans() const;
    /// The new alignment scan changes places with the earlier one in one step, which is deleted. Captured in the same place,
    /// it lies where that was put. Returns it as it lies there.
    Result<std::shared_ptr<Scan>> takeAlignmentPlace(Scan& waiting);
    /// Where a scan lies in the scene that was captured in the same place as the alignment scan; both by their sessions, like
    /// `SceneItem::placement`. Nothing unless the world maps of both name one place.
    std::optional<Eigen::Matrix4f> placementByWorldMap(const Scan& captured, const Eigen::Matrix4f& sceneFromAlignment) const;
    /// A small picture of the first scan that has one.
    std::optional<std::filesystem::path> thumbnailURL() const;

private:
    explicit Project(std::filesystem::path folder) : url(std::move(folder)) {}
    /// Saves, and in the same step puts the new reference scan in place that lies in the folder `made`, if one is given.
    Result<void> saveWith(const std::filesystem::path& made);
    std::vector<ScanReference> referencesTo(const std::filesystem::path& scan) const;
    void tellRecord(SceneItem& item) const;
    Result<void> unlist(const std::vector<ScanReference>& scans);

    std::string lastRecord_, lastScene_;   ///< as last read or written here
};
