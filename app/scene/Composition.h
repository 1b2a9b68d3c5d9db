#pragma once

#include "app/recording/CaptureContext.h"
#include "app/storage/Project.h"
#include "app/storage/Scan.h"
#include "core/geometry/SimpleCloud.h"
#include "platform/ar/WorldMap.h"

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

/// A piece of work of a composition that takes its time. It keeps what it needs: the composition may change meanwhile, or go.
struct SceneTask {
    std::string title;                              ///< "Aligning Scans"
    std::function<Result<void>(const Job&)> run;    ///< on any thread; a failure is a message for the user
    std::function<void()> finish;                   ///< on the main thread, after a success, as long as the composition lives
    bool canBeCancelled = true;                     ///< else it is finished in any case, also when the user leaves
    bool isCapture = false;                         ///< processes a new scan, beside whatever else runs; the others run one at a time
};

/// The scans of a project in one place: what the composer's menus and the commands do with them. It has no window. The
/// composer keeps the nodes in step with it:
///     composition->moved = [](const SceneItemPtr& item) { item->node.lock()->setTransform(item->sceneFromFile()); };
/// Where a function returns a task, nothing has happened yet: run it on a worker, then call its `finish`, or call `perform`.
class Composition : public capture::CaptureReceiver {
public:
    /// Reads the scene's tree.
    explicit Composition(std::shared_ptr<Project> project);
    const std::shared_ptr<Project> project;
    const SceneItemPtr& root() const { return project->projectInfo.scene; }

    // What the composition tells. All may be empty.
    std::function<void(const SceneItemPtr&)> moved;     ///< the item's `placement` is another one
    std::function<void(const SceneItemPtr&)> changed;   ///< the item is new, or its scan has other files: show it anew
    std::function<void(SceneTask)> start;               ///< a captured scan is to be processed
    std::function<void(const std::string&)> failed;     ///< a message for the user

    // Selection. What was selected first comes first.
    void select(const SceneItemPtr& item);              ///< a group is selected with all scans below it; the reference never is
    void deselect(const SceneItemPtr& item);            ///< likewise
    void clearSelection();
    const std::vector<SceneItemPtr>& selection() const { return selection_; }   ///< without the groups
    std::vector<SceneItemPtr> scanItems() const;        ///< the selected captures, without the alignment scan
    std::vector<SceneItemPtr> sceneGroups() const;      ///< the selected groups
    /// What "Play Scans" shows in turn, oldest first: the scans of the first selected group that has any.
    std::vector<SceneItemPtr> scansToPlay() const;

    SceneItemPtr referenceItem() const;                 ///< null without a reference
    SceneItemPtr alignmentItem() const;                 ///< null without an alignment scan
    /// Spares reading the points again that the scene shows.
    void setCloud(const SceneItemPtr& item, std::shared_ptr<const SimpleCloud> cloud) { clouds_[item.get()] = std::move(cloud); }

    enum class Action {
        captureUnaligned, alignSelected, playScans, alignToReference, alignInitial, captureInitial, extend, extendBySavedMap,
        saveAlignScan, burn, deleteCloud, saveAll
    };
    struct Entry {
        Action action;
        const char* title;
    };
    /// Finds the entries of the menu "Actions" at this moment. Call what it returns on any thread: it reads the disk.
    std::function<std::vector<Entry>()> actions() const;

    /// What an entry does. Not for those that capture, and not for `playScans`, which the screen shows.
    Result<SceneTask> task(Action action);
    /// Moves an item onto another. With `smallerMoves` the scan with fewer points moves, whichever it is.
    Result<SceneTask> align(const SceneItemPtr& item, const SceneItemPtr& target, bool smallerMoves = false);
    /// Writes the item's placement into the scan's files: all of them or none.
    Result<SceneTask> burn(const SceneItemPtr& item);

    /// Whether a placement would be lost on leaving.
    bool hasUnsavedPlacements() const;

    /// Prepares the capture screen for an entry that captures. After a success put the library away; the composition must
    /// be the `CaptureContext::receiver` by then.
    Result<void> prepareCapture(Action action);
    /// Goes on with alignment scans that a program left before they were in place. Call it once `start` is set.
    void finishWaitingAlignments();

    // Captured scans, from the capture screen.
    const std::filesystem::path& projectFolder() const override { return project->url; }
    void setInitialAlignmentScan(const std::shared_ptr<Scan>& scan) override;
    void addCapturedAlignedScan(const std::shared_ptr<Scan>& scan) override;
    void addCapturedScan(const std::shared_ptr<Scan>& scan) override;

private:
    struct PlacedCloud;
    void place(const SceneItemPtr& item, const Eigen::Matrix4f& placement, bool isSaved);
    Eigen::Matrix4f savedPlacement(const SceneItemPtr& item) const;
    static std::vector<Entry> entries(const std::vector<ScanReference>& scans, bool plays, const std::optional<ScanReference>& reference,
                                      const ScanReference& initial, const std::optional<ar::WorldMap>& session);
    /// Of those that moved, unless the others are to be saved too.
    SceneTask savePlacements(const std::vector<SceneItemPtr>& items, bool unmovedToo = false);
    SceneItemPtr showScan(const ScanReference& reference);
    /// `work`, as long as the composition lives.
    std::function<void()> ifAlive(std::function<void()> work) const;
    void begin(SceneTask task);
    void finishAlignmentScan(const std::filesystem::path& waiting, bool inThisSession);
    std::optional<ScanReference> addToProject(const Scan& scan);
    void processCaptured(const ScanReference& reference);

    std::vector<SceneItemPtr> selection_;
    std::map<const SceneItem*, Eigen::Matrix4f> saved_;                        ///< placements as they are on disk
    std::map<const SceneItem*, std::shared_ptr<const SimpleCloud>> clouds_;
    bool alignedInThisSession_ = false;
    std::shared_ptr<bool> alive_ = std::make_shared<bool>(true);
};

/// Runs a task to its end on the calling thread.
Result<void> perform(const SceneTask& task, const Job& job = {});
