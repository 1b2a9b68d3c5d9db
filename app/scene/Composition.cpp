#include "app/scene/Composition.h"

#include "app/recording/CaptureController.h"
#include "app/refine/ScanProcess.h"
#include "app/storage/ScanCloud.h"
#include "app/storage/ScanTransform.h"
#include "core/base/Log.h"
#include "core/meshing/AlignSourceCloud.h"

#include <Eigen/LU>
#include <algorithm>
#include <mutex>

namespace fs = std::filesystem;
using Eigen::Matrix4f;
using CloudPtr = std::shared_ptr<const SimpleCloud>;

struct Composition::PlacedCloud {
    SceneItem item;    ///< as the task found it
    CloudPtr cloud;    ///< null until it is read
    Result<void> read(const Job& job);
    std::string name() const;     ///< within a sentence
    std::string advice() const;   ///< a line for the user if it lacks colours
};

namespace {
const Failure nothingToAlign{"The scans can't be aligned"};

/// Whether a session still has the coordinates that the alignment scan was made in: another sensor brings its own.
bool goesOn(const std::optional<ar::WorldMap>& now, const Scan& alignment) {
    const auto then = ar::readWorldMap(alignment.url / "world_map.arkit");
    return now && then && now->place == then->place && now->placeFromWorld.isApprox(then->placeFromWorld, 1e-4f);
}

/// Textures a captured scan.
Result<void> process(Scan& scan, const Job& job) {
    if (!scan.untexturedMeshURL()) return {};   // points alone
    const auto preset = ScanProcessing::preset(ProcessScanPresetType::MediumQuality, ScanSize::of(scan));
    const auto processed = preset->run(scan, job);
    if (processed) return {};
    return Failure{processed.cancelled() ? processed.reason() : "The scan can't be converted\n" + processed.reason()};
}

/// A new alignment scan gets its cloud and then its place, unless a newer one has that already.
/// `scene` is the project's tree then.
Result<void> finishAlignment(const fs::path& project, const fs::path& waiting, SceneItemPtr& scene, const Job& job) {
    static std::mutex one;
    const std::lock_guard lock(one);
    auto scan = Scan::init(waiting);
    if (!scan) return {};   // another program has finished it
    if (auto processed = process(*scan, job.part(0, 0.9f)); !processed) return processed;
    if (auto cloud = cloudForAligning(*scan, job); !cloud) return Failure{"There was an error converting to point cloud\n" + cloud.reason()};
    auto opened = Project::init(project);
    if (!opened) return opened.failure();
    const auto now = (*opened)->initialAlignmentScan();
    if (now && now->creationDate > scan->creationDate) return scan->remove();
    if (scan->scanInfo) scan->scanInfo->title = "Alignment Scan";
    auto placed = (*opened)->takeAlignmentPlace(*scan);
    if (!placed) return placed.failure();
    scene = (*opened)->projectInfo.scene;
    job.report(1);
    return {};
}

bool differ(const Matrix4f& a, const Matrix4f& b) { return (a - b).cwiseAbs().maxCoeff() > 1e-5f; }
}

Result<void> Composition::PlacedCloud::read(const Job& job) {
    if (cloud) return {};
    const auto scan = item.scanRef->scan();
    const auto file = scan ? cloudForAligning(*scan, job) : Result<fs::path>(Failure{"the scan is gone"});
    auto points = std::make_shared<SimpleCloud>();
    const auto read = file ? points->loadCloud(*file) : Result<void>(file.failure());
    if (!read) return Failure{"The points of " + name() + " can't be read\n" + read.reason()};
    if (scan->scanInfo) item.readFiles(*scan->scanInfo);
    cloud = std::move(points);
    return {};
}

std::string Composition::PlacedCloud::name() const {
    if (item.scanRef->scanType == ScanReference::ScanType::referenceScan) return "the reference";
    const auto scan = item.scanRef->scan();
    const std::string title = scan && scan->scanInfo ? scan->scanInfo->title.value_or("") : "";
    return "\"" + (title.empty() ? item.scanRef->scanDirName : title) + "\"";
}

std::string Composition::PlacedCloud::advice() const {
    if (isPainted(*cloud)) return {};
    const auto scan = item.scanRef->scan();
    const std::string lack = "\nColors would help, and " + name() + " has none";
    if (!scan || !scan->numFrameImages()) return lack + ".";
    // Processing would undo a crop.
    const bool edited = scan->scanInfo && scan->scanInfo->modifiedStatusRefinedModel == ScanInfo::ModifiedStatus::Modified;
    return lack + (edited ? ": \"Texture\"" : ": \"Process\"") + " adds them.";
}

Result<void> perform(const SceneTask& task, const Job& job) {
    auto done = task.run(job);
    if (done && task.finish) task.finish();
    return done;
}

Composition::Composition(std::shared_ptr<Project> opened) : project(std::move(opened)) {
    project->loadScene();
    for (const SceneItemPtr& item : root()->allDescendants()) saved_[item.get()] = item->placement;
}

std::function<void()> Composition::ifAlive(std::function<void()> work) const {
    return [alive = std::weak_ptr(alive_), work = std::move(work)] { if (!alive.expired()) work(); };
}

// ---- the tree

SceneItemPtr Composition::referenceItem() const {
    const auto reference = project->referenceScanReference();
    return reference ? root()->item(*reference) : nullptr;
}

SceneItemPtr Composition::alignmentItem() const { return root()->item(project->initialAlignmentReference()); }

void Composition::place(const SceneItemPtr& item, const Matrix4f& placement, bool isSaved) {
    item->placement = placement;
    if (isSaved) saved_[item.get()] = placement;
    if (moved) moved(item);
}

Matrix4f Composition::savedPlacement(const SceneItemPtr& item) const {
    const auto saved = saved_.find(item.get());
    return saved == saved_.end() ? Matrix4f(Matrix4f::Identity()) : saved->second;
}

bool Composition::hasUnsavedPlacements() const {
    const auto items = root()->allDescendants();
    return std::any_of(items.begin(), items.end(), [&](const SceneItemPtr& item) {
        return item->scanRef && differ(item->placement, savedPlacement(item));
    });
}

/// The item of a scan whose files are new.
SceneItemPtr Composition::showScan(const ScanReference& reference) {
    SceneItemPtr item = root()->item(reference);
    if (!item) {
        item = SceneItem::makeScan(reference);
        root()->children.push_back(item);
    }
    if (const auto scan = reference.scan(); scan && scan->scanInfo) item->readFiles(*scan->scanInfo);
    clouds_.erase(item.get());
    if (changed) changed(item);
    return item;
}

// ---- selection

void Composition::select(const SceneItemPtr& item) {
    if (item->type == SceneItemType::group) {
        item->selected = true;
        for (const SceneItemPtr& child : item->children) select(child);
        return;
    }
    if (item->selected || (item->scanRef && item->scanRef->scanType == ScanReference::ScanType::referenceScan)) return;
    item->selected = true;
    selection_.push_back(item);
}

void Composition::deselect(const SceneItemPtr& item) {
    item->selected = false;
    std::erase(selection_, item);
    if (item->type == SceneItemType::group) for (const SceneItemPtr& child : item->children) deselect(child);
}

void Composition::clearSelection() { deselect(root()); }

std::vector<SceneItemPtr> Composition::scanItems() const {
    std::vector<SceneItemPtr> items;
    for (const SceneItemPtr& item : selection_) if (item->scanRef && item != alignmentItem()) items.push_back(item);
    return items;
}

std::vector<SceneItemPtr> Composition::sceneGroups() const {
    std::vector<SceneItemPtr> groups{root()};
    for (const SceneItemPtr& item : root()->allDescendants()) groups.push_back(item);
    std::erase_if(groups, [](const SceneItemPtr& item) { return item->type != SceneItemType::group || !item->selected; });
    return groups;
}

std::vector<SceneItemPtr> Composition::scansToPlay() const {
    for (const SceneItemPtr& group : sceneGroups()) {
        if (group->children.empty()) continue;
        std::vector<std::pair<Date, SceneItemPtr>> dated;
        for (const SceneItemPtr& item : group->children)
            if (const auto scan = item->scanRef ? item->scanRef->scan() : nullptr) dated.emplace_back(scan->creationDate, item);
        std::stable_sort(dated.begin(), dated.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
        std::vector<SceneItemPtr> items;
        for (auto& [date, item] : dated) items.push_back(std::move(item));
        return items;
    }
    return {};
}

// ---- the menu

std::function<std::vector<Composition::Entry>()> Composition::actions() const {
    const auto groups = sceneGroups();
    const bool plays = std::any_of(groups.begin(), groups.end(), [](const SceneItemPtr& group) { return !group->children.empty(); });
    std::vector<ScanReference> scans;
    for (const SceneItemPtr& item : scanItems()) scans.push_back(*item->scanRef);
    const auto* controller = capture::CaptureContext::viewController;
    const auto session = alignedInThisSession_ && controller ? controller->session->currentWorldMap() : std::nullopt;
    return [=, reference = project->referenceScanReference(), initial = project->initialAlignmentReference()] { return entries(scans, plays, reference, initial, session); };
}

std::vector<Composition::Entry> Composition::entries(const std::vector<ScanReference>& scans, bool plays, const std::optional<ScanReference>& reference,
                                                     const ScanReference& initial, const std::optional<ar::WorldMap>& session) {
    const bool one = scans.size() == 1, hasReference = reference && reference->scan();
    const auto alignment = initial.scan(), chosen = one ? scans[0].scan() : nullptr;
    std::error_code error;
    const bool hasMap = alignment && fs::exists(alignment->url / "world_map.arkit", error);
    const bool sameSession = alignment && goesOn(session, *alignment);
    using enum Action;
    const std::pair<Entry, bool> all[] = {
        {{captureUnaligned, "Capture Unaligned Scan"}, true},
        {{alignSelected, "Align Selected Scans"}, scans.size() > 1},
        {{playScans, "Play Scans"}, plays},
        {{alignToReference, "Align Selected to Reference"}, one && hasReference},
        {{alignInitial, "Align Initial to Reference"}, alignment && hasReference},
        {{captureInitial, "Capture Initial Alignment"}, true},
        {{extend, "Extend Reference Scan"}, alignment && sameSession},
        {{extendBySavedMap, "Extend Reference Scan (Saved Map)"}, hasMap && !sameSession},
        {{saveAlignScan, "Save Alignment Scan's Position"}, alignment != nullptr},
        {{burn, "Write Position into Files"}, one},
        {{deleteCloud, "Delete Cached Point Cloud"}, chosen && hasCachedCloud(*chosen)},
        {{saveAll, "Save All Positions"}, true},
    };
    std::vector<Entry> shown;
    for (const auto& [entry, applies] : all) if (applies) shown.push_back(entry);
    return shown;
}

Result<SceneTask> Composition::task(Action action) {
    const auto scans = scanItems();
    const auto needs = [&](size_t count) { return scans.size() >= count; };
    switch (action) {
        case Action::alignSelected: return needs(2) ? align(scans[0], scans[1], true) : nothingToAlign;
        case Action::alignToReference: return needs(1) ? align(scans[0], referenceItem()) : nothingToAlign;
        case Action::alignInitial: return align(alignmentItem(), referenceItem());
        case Action::burn: return needs(1) ? burn(scans[0]) : Result<SceneTask>(Failure{"No scan is selected"});
        case Action::saveAlignScan: return savePlacements({alignmentItem()});
        case Action::saveAll: return savePlacements(root()->allDescendants());
        case Action::deleteCloud:
            if (!needs(1)) return Failure{"No scan is selected"};
            return SceneTask{"Deleting", [reference = *scans[0]->scanRef](const Job&) -> Result<void> {
                const auto scan = reference.scan();
                std::error_code error;
                if (scan && hasCachedCloud(*scan)) fs::remove(scan->url / "points.ply", error);
                if (error) return Failure{"Can't delete the points: " + error.message()};
                return {};
            }, {}};
        default: return Failure{"This isn't done here"};
    }
}

Result<SceneTask> Composition::align(const SceneItemPtr& item, const SceneItemPtr& target, bool smallerMoves) {
    if (!item || !target || item == target || !item->scanRef || !target->scanRef) return nothingToAlign;
    struct Outcome {
        bool swapped = false;
        Matrix4f placement;
    };
    const auto outcome = std::make_shared<Outcome>();
    const auto placed = [&](const SceneItemPtr& one) { const auto found = clouds_.find(one.get()); return PlacedCloud{*one, found == clouds_.end() ? nullptr : found->second}; };
    SceneTask task{"Aligning Scans", [=, first = placed(item), second = placed(target)](const Job& job) mutable -> Result<void> {
        auto read = first.read(job.part(0, 0.2f));
        if (read) read = second.read(job.part(0.2f, 0.4f));
        if (job.cancelled()) return Failure::cancelled();
        if (!read) return read;
        outcome->swapped = smallerMoves && first.cloud->numPoints() >= second.cloud->numPoints();
        PlacedCloud &source = outcome->swapped ? second : first, &onto = outcome->swapped ? first : second;
        const Matrix4f sceneFromTarget = onto.item.sceneFromFile();
        const ICPResult found = alignSourceCloud(*source.cloud, *onto.cloud, sceneFromTarget.inverse() * source.item.sceneFromFile(), job.part(0.4f, 1));
        if (job.cancelled()) return Failure::cancelled();
        logFormat("ICP done with fitness: %5.2f ", double(found.fitness));
        if (!found.success) return Failure{nothingToAlign.reason + "\n" + found.reason + first.advice() + second.advice()};
        source.item.setSceneFromFile(sceneFromTarget * found.transform);
        outcome->placement = source.item.placement;
        return {};
    }, {}};
    task.finish = ifAlive([=, this] { place(outcome->swapped ? target : item, outcome->placement, false); });
    return task;
}

Result<SceneTask> Composition::burn(const SceneItemPtr& item) {
    if (!item || !item->scanRef) return Failure{"Only a scan can be burnt in"};
    SceneTask task = savePlacements({item}, true);
    task.run = [save = task.run, reference = *item->scanRef, place = item->placement](const Job& job) -> Result<void> {
        if (auto saved = save(job); !saved) return saved;
        const auto scan = reference.scan();
        return scan ? burnPlace(*scan, place) : Result<void>(Failure{"\"" + reference.scanDirName + "\" is gone"});
    };
    task.finish = ifAlive([=, this, saved = task.finish] { saved(); showScan(*item->scanRef); });
    return task;
}

SceneTask Composition::savePlacements(const std::vector<SceneItemPtr>& items, bool unmovedToo) {
    std::vector<Project::Place> wanted;
    for (const SceneItemPtr& item : items)
        if (item && item->scanRef && item->placement.allFinite() && (unmovedToo || differ(item->placement, savedPlacement(item)))) wanted.push_back({*item->scanRef, item->placement});
    const auto stored = std::make_shared<SceneItemPtr>();
    return {"Saving", [folder = project->url, wanted, stored](const Job&) -> Result<void> {
        const auto opened = Project::init(folder);   // the composition's own belongs to another thread
        const auto saved = opened ? (*opened)->placeScans(wanted) : Result<void>(opened.failure());
        if (!saved) return Failure{"Error saving project\n" + saved.reason()};
        *stored = (*opened)->projectInfo.scene;
        return {};
    }, ifAlive([this, stored] {
        for (const SceneItemPtr& item : root()->allDescendants()) {
            const SceneItemPtr now = item->scanRef ? (*stored)->item(*item->scanRef) : nullptr;
            if (!now) continue;
            if (differ(item->placement, savedPlacement(item))) saved_[item.get()] = now->placement;   // moved by hand, then or since
            else if (differ(item->placement, now->placement)) place(item, now->placement, true);
        }
    }), false};
}

// ---- to the capture and back

Result<void> Composition::prepareCapture(Action action) {
    capture::CaptureController* controller = capture::CaptureContext::viewController;
    if (!controller) return Failure{"There is no capture screen"};
    using capture::AppCaptureMode;
    controller->endProjectCapture();
    controller->currentProject = project->url;
    if (action == Action::captureUnaligned) controller->appCaptureMode = AppCaptureMode::captureNewProjectScan;
    if (action == Action::captureInitial) controller->appCaptureMode = AppCaptureMode::initialAlignmentToReference;
    if (action != Action::extend && action != Action::extendBySavedMap) return {};

    controller->appCaptureMode = AppCaptureMode::augmentReferenceScan;
    const auto refuse = [&](const Failure& why) { return controller->endProjectCapture(), why; };
    const auto alignment = project->initialAlignmentScan();
    const SceneItemPtr item = alignmentItem(), reference = referenceItem();
    if (!alignment || !alignment->scanInfo || !item) return refuse({"The project has no alignment scan"});
    if (action == Action::extendBySavedMap)
        if (auto merges = controller->setMergeWithScan(alignment); !merges) return refuse(merges.failure());
    const auto cloud = reference ? clouds_.find(reference.get()) : clouds_.end();
    if (cloud != clouds_.end()) controller->startCaptureAlignedToReference(*alignment, cloud->second, item->sceneFromFile().inverse() * reference->sceneFromFile());
    return {};
}

void Composition::begin(SceneTask task) {
    task.isCapture = true;
    if (start) start(std::move(task));
}

void Composition::finishAlignmentScan(const fs::path& waiting, bool inThisSession) {
    const auto scene = std::make_shared<SceneItemPtr>();
    begin({"Processing", [=, folder = project->url](const Job& job) { return finishAlignment(folder, waiting, *scene, job); }, ifAlive([=, this] {
        alignedInThisSession_ = inThisSession;
        const SceneItemPtr item = showScan(project->initialAlignmentReference()), placed = *scene ? (*scene)->item(*item->scanRef) : nullptr;
        item->color = SceneItem::Color::orange;
        if (placed) place(item, placed->placement, true);
    })});
}

void Composition::finishWaitingAlignments() {
    for (const auto& waiting : project->waitingAlignmentScans()) finishAlignmentScan(waiting->url, false);
}

void Composition::setInitialAlignmentScan(const std::shared_ptr<Scan>& scan) { finishAlignmentScan(scan->url, true); }

std::optional<ScanReference> Composition::addToProject(const Scan& scan) {
    if (auto added = project->addScan(scan); !added) {
        if (failed) failed("There was an error adding that scan to the project\n" + added.reason());
        return {};
    }
    return ScanReference{scan.url.filename(), ScanReference::ScanLocation::projectRelative, ScanReference::ScanType::mobileCapture, project->url};
}

void Composition::processCaptured(const ScanReference& reference) {
    showScan(reference);   // without texture for now
    begin({"Processing", [reference](const Job& job) -> Result<void> {
        const auto opened = reference.scan();
        return opened ? process(*opened, job) : Result<void>(Failure{"The scan is gone"});
    }, ifAlive([=, this] { showScan(reference); })});
}

void Composition::addCapturedScan(const std::shared_ptr<Scan>& scan) {
    if (const auto reference = addToProject(*scan)) processCaptured(*reference);
}

void Composition::addCapturedAlignedScan(const std::shared_ptr<Scan>& scan) {
    const SceneItemPtr alignment = alignmentItem();
    const auto placement = alignment ? project->placementByWorldMap(*scan, alignment->placement) : std::nullopt;
    const auto reference = addToProject(*scan);
    if (!reference) return;
    if (!placement) return processCaptured(*reference);
    const SceneItemPtr item = showScan(*reference);
    place(item, *placement, false);
    auto task = burn(item);
    task->title = "Processing";
    task->finish = ifAlive([=, this, burnt = task->finish] { burnt(); processCaptured(*reference); });
    begin(*task);
}
