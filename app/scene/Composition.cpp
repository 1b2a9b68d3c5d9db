#include "app/scene/Composition.h"

#include "app/recording/ViewController.h"
#include "app/refine/ScanProcess.h"
#include "app/storage/ScanCloud.h"
#include "core/base/Log.h"
#include "core/meshing/AlignSourceCloud.h"

#include <Eigen/LU>
#include <algorithm>
#include <cstdio>
#include <mutex>

namespace fs = std::filesystem;
using Eigen::Matrix4f;
using CloudPtr = std::shared_ptr<const SimpleCloud>;

namespace {
const Failure nothingToAlign{"Something went wrong before ICP"};

Result<CloudPtr> cloudOf(const ScanReference& reference, CloudPtr known, const char* number, const Job& job) {
    if (known) return known;
    const auto scan = reference.scan();
    const auto file = scan ? cloudForAligning(*scan, job) : Result<fs::path>(Failure{"the scan is gone"});
    auto cloud = std::make_shared<SimpleCloud>();
    const auto read = file ? cloud->loadCloud(*file) : Result<void>(file.failure());
    if (!read) return Failure{"Conversion to point cloud failed - " + std::string(number) + "\n" + read.reason()};
    return CloudPtr(cloud);
}

/// Moves the scan's files to where the scan shows. The record keeps the placement until then.
Result<void> burnInto(Scan& scan, const Matrix4f& placement) {
    if (scan.scanInfo) scan.scanInfo->userTransform = placement;
    if (auto moved = scan.applyTransform(placement); !moved) return moved;
    if (scan.scanInfo) scan.scanInfo->userTransform = Matrix4f::Identity();   // so far up to rounding
    return scan.saveScanInfo();
}

/// Whether the capture still has the coordinates that the alignment scan was made in: another sensor brings its own.
bool sessionGoesOn(const Scan& alignment) {
    const auto* controller = capture::CaptureContext::viewController;
    const auto now = controller ? controller->session->currentWorldMap() : std::nullopt;
    const auto then = ar::readWorldMap(alignment.url / "world_map.arkit");
    return now && then && now->place == then->place && now->placeFromWorld.isApprox(then->placeFromWorld, 1e-4f);
}

/// Textures a captured scan.
Result<void> process(Scan& scan, const Job& job) {
    if (!scan.untexturedMeshURL()) return {};   // points alone
    const auto preset = ScanProcessing::preset(ProcessScanPresetType::MediumQuality, ScanSize::of(scan));
    const auto processed = preset->run(scan, job);
    if (processed) return {};
    return Failure{processed.reason() == "Cancelled" ? processed.reason() : "There was an error converting that scan sorry\n" + processed.reason()};
}

/// A new alignment scan gets its cloud and then its place, unless a newer one has that already.
Result<void> finishAlignment(const fs::path& project, const fs::path& waiting, const Job& job) {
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
    if (scan->scanInfo) {
        scan->scanInfo->title = "Alignment Scan";
        // Made in the same place as the earlier one, it lies where that was put.
        if (now && now->scanInfo && now->scanInfo->userTransform) scan->scanInfo->userTransform = (*opened)->placementByWorldMap(*scan, *now->scanInfo->userTransform);
    }
    if (auto saved = scan->saveScanInfo(); !saved) return saved;
    auto placed = (*opened)->takeAlignmentPlace(*scan);
    if (!placed) return placed.failure();
    job.report(1);
    return {};
}

bool differ(const Matrix4f& a, const Matrix4f& b) { return (a - b).cwiseAbs().maxCoeff() > 1e-5f; }

/// The scan, which is to lie at `wanted`. Not if others have moved it since it lay at `known`: perhaps its files, which `wanted` would move once more.
Result<std::shared_ptr<Scan>> scanToPlace(const ScanReference& reference, const Matrix4f& known, const Matrix4f& wanted) {
    auto scan = reference.scan();
    if (!scan) return Failure{"\"" + reference.scanDirName + "\" is gone"};
    const Matrix4f now = scan->scanInfo ? scan->scanInfo->userTransform.value_or(Matrix4f::Identity()) : Matrix4f(Matrix4f::Identity());
    if (differ(now, known) && differ(now, wanted)) return Failure{"\"" + reference.scanDirName + "\" was moved by another program meanwhile. Open the project again"};
    return scan;
}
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

/// The item of a scan whose files are new, with the placement that its record tells.
SceneItemPtr Composition::showScan(const ScanReference& reference) {
    SceneItemPtr item = root()->item(reference);
    if (!item) {
        item = SceneItem::makeScan(reference);
        root()->children.push_back(item);
    }
    const auto scan = reference.scan();
    clouds_.erase(item.get());
    place(item, scan && scan->scanInfo ? scan->scanInfo->userTransform.value_or(Matrix4f::Identity()) : Matrix4f(Matrix4f::Identity()), true);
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

std::vector<Composition::Entry> Composition::actions() const {
    const auto scans = scanItems();
    const auto groups = sceneGroups();
    const bool one = scans.size() == 1, hasReference = referenceItem() && project->referenceScan();
    const auto alignment = project->initialAlignmentScan(), chosen = one ? scans[0]->scanRef->scan() : nullptr;
    std::error_code error;
    const bool hasMap = alignment && fs::exists(alignment->url / "world_map.arkit", error);
    const bool sameSession = alignedInThisSession_ && sessionGoesOn(*alignment);
    using enum Action;
    const std::pair<Entry, bool> all[] = {
        {{captureUnaligned, "Capture Un-aligned Scan"}, true},
        {{alignSelected, "Run ICP - Selected Scans"}, scans.size() > 1},
        {{playScans, "Play Scans"}, std::any_of(groups.begin(), groups.end(), [](const SceneItemPtr& group) { return !group->children.empty(); })},
        {{alignToReference, "Run ICP - Selected to Reference"}, one && hasReference},
        {{alignInitial, "Run ICP - Initial to Reference"}, alignment && hasReference},
        {{captureInitial, "Capture Initial Alignment"}, true},
        {{extend, "Extend Reference Scan"}, alignment && sameSession},
        {{extendBySavedMap, "Extend Reference Scan ( Saved Map )"}, hasMap && !sameSession},
        {{saveAlignScan, "Save - Align Scan Transform"}, alignment != nullptr},
        {{burn, "Burn Selected Transform"}, one},
        {{deleteCloud, "Delete Cached Point Cloud"}, chosen && hasCachedCloud(*chosen)},
        {{saveAll, "Save - All Transforms"}, true},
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
        case Action::saveAll:
            if (auto saved = project->save(); !saved) return Failure{"Error saving project\n" + saved.reason()};
            return savePlacements(root()->allDescendants());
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
    const auto known = [&](const SceneItemPtr& one) { const auto found = clouds_.find(one.get()); return found == clouds_.end() ? nullptr : found->second; };
    SceneTask task{"Running ICP", [=, first = *item->scanRef, second = *target->scanRef, firstCloud = known(item), secondCloud = known(target),
                                   firstPlacement = item->placement, secondPlacement = target->placement](const Job& job) -> Result<void> {
        auto a = cloudOf(first, firstCloud, "1", job.part(0, 0.2f)), b = a ? cloudOf(second, secondCloud, "2", job.part(0.2f, 0.4f)) : a;
        if (job.cancelled()) return Failure{"Cancelled"};
        if (!a) return a.failure();
        if (!b) return b.failure();
        outcome->swapped = smallerMoves && (*a)->numPoints() >= (*b)->numPoints();
        const auto& [source, onto] = outcome->swapped ? std::pair{*b, *a} : std::pair{*a, *b};
        const auto& [from, to] = outcome->swapped ? std::pair{secondPlacement, firstPlacement} : std::pair{firstPlacement, secondPlacement};
        const ICPResult found = alignSourceCloud(*source, *onto, to.inverse() * from, job.part(0.4f, 1));
        if (job.cancelled()) return Failure{"Cancelled"};
        logFormat("ICP done with fitness: %5.2f ", double(found.fitness));
        char message[60];
        std::snprintf(message, sizeof message, "ICP Failed\nFitness: %5.2f ", double(found.fitness));
        if (!found.success) return Failure{message};
        outcome->placement = to * found.transform;
        return {};
    }, {}};
    task.finish = ifAlive([=, this] { place(outcome->swapped ? target : item, outcome->placement, false); });
    return task;
}

Result<SceneTask> Composition::burn(const SceneItemPtr& item) {
    if (!item || !item->scanRef) return Failure{"Only a scan can be burnt in"};
    SceneTask task{"Saving", [reference = *item->scanRef, placement = item->placement, known = savedPlacement(item)](const Job&) -> Result<void> {
        const auto scan = scanToPlace(reference, known, placement);
        return scan ? burnInto(**scan, placement) : Result<void>(scan.failure());
    }, {}, false};
    task.finish = ifAlive([=, this] { showScan(*item->scanRef); });
    return task;
}

SceneTask Composition::savePlacements(const std::vector<SceneItemPtr>& items) {
    std::vector<std::pair<SceneItemPtr, Matrix4f>> wanted;   // what moved
    for (const SceneItemPtr& item : items) {
        if (!item || !item->scanRef || !item->placement.allFinite()) continue;
        if (differ(item->placement, savedPlacement(item))) wanted.emplace_back(item, item->placement);
    }
    struct Record { ScanReference reference; Matrix4f known, placement; };
    std::vector<Record> records;
    for (const auto& [item, placement] : wanted) records.push_back({*item->scanRef, savedPlacement(item), placement});
    return {"Saving", [records](const Job&) -> Result<void> {
        Result<void> outcome;
        for (const auto& [reference, known, placement] : records) {
            const auto scan = scanToPlace(reference, known, placement);
            auto saved = scan ? (*scan)->prepareRecord() : Result<void>(scan.failure());
            if (saved) {
                (*scan)->scanInfo->userTransform = placement;
                saved = (*scan)->saveScanInfo();
            }
            if (!saved && outcome) outcome = Failure{"Not all places are saved: " + saved.reason()};
        }
        return outcome;
    }, ifAlive([this, wanted] { for (const auto& [item, placement] : wanted) saved_[item.get()] = placement; }), false};
}

// ---- to the capture and back

Result<void> Composition::prepareCapture(Action action) {
    capture::ViewController* controller = capture::CaptureContext::viewController;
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
    if (cloud != clouds_.end()) controller->startCaptureAlignedToReference(*alignment, cloud->second, item->placement.inverse() * reference->placement);
    return {};
}

void Composition::begin(SceneTask task) {
    task.isCapture = true;
    if (start) start(std::move(task));
}

void Composition::finishAlignmentScan(const fs::path& waiting, bool inThisSession) {
    begin({"Processing", [folder = project->url, waiting](const Job& job) { return finishAlignment(folder, waiting, job); }, ifAlive([=, this] {
        alignedInThisSession_ = inThisSession;
        showScan(project->initialAlignmentReference())->color = SceneItem::Color::orange;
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
    place(showScan(*reference), *placement, false);
    begin({"Processing", [=](const Job&) -> Result<void> {
        const auto opened = reference->scan();
        return opened ? burnInto(*opened, *placement) : Result<void>(Failure{"The scan is gone"});
    }, ifAlive([=, this] { processCaptured(*reference); }), false});
}
