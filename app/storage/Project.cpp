#include "app/storage/Project.h"

#include "app/storage/FileExchange.h"
#include "app/storage/FolderCopy.h"
#include "app/storage/JournalState.h"
#include "app/storage/RecordMerge.h"
#include "app/storage/Scan.h"
#include "app/storage/ScanRun.h"
#include "core/base/Fence.h"
#include "core/base/FileName.h"
#include "core/base/Json.h"
#include "core/base/Uuid.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/geometry/MatrixCoding.h"
#include "core/geometry/PlyFile.h"
#include "platform/ar/WorldMap.h"
#include "platform/preferences/Folders.h"

#include <Eigen/LU>
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <set>

namespace fs = std::filesystem;
using nlohmann::json;
using Location = ScanReference::ScanLocation;
using Type = ScanReference::ScanType;

namespace {
constexpr const char *recordName = "project.json", *sceneName = "scene.json", *referenceName = "reference_scan";
constexpr double epoch = 978307200;   // seconds from 1970 to 2001, where stored dates begin

bool present(const fs::path& path) {
    std::error_code error;
    return fs::exists(path, error);
}

json toJson(const ProjectInfo& info) {
    json references = json::array();
    for (const ScanReference& reference : info.scanReferences) references.push_back(toJson(reference));
    json document{
        {"creationDate", std::chrono::duration<double>(info.creationDate.time_since_epoch()).count() - epoch},
        {"uuid", info.uuid}, {"_dataVersion", info._dataVersion}, {"scanReferences", references}, {"isFavorite", info.isFavorite},
    };
    if (info.cameraPose) document["cameraPose"] = keyedMatrix(*info.cameraPose);
    if (info.cameraScale) document["cameraScale"] = *info.cameraScale;
    if (info.title) document["title"] = *info.title;
    return document;
}

/// Tells which of a project's references lead to a scan that another names: each would be read and shown anew.
/// Of equal ones the first remains, and a scan's own name rather than a link to it.
class Repeats {
public:
    explicit Repeats(const std::vector<ScanReference>& all) {
        std::error_code error;
        for (const ScanReference& reference : all)
            if (const auto folder = reference.folder(); folder && !fs::is_symlink(*folder, error))
                reached_.insert(fs::canonical(*folder, error));
    }

    /// Ask once for each, in their order.
    bool has(const ScanReference& reference) {
        if (!met_.insert(toJson(reference)).second) return true;
        std::error_code error;
        const auto folder = reference.folder();
        if (!folder || !fs::is_symlink(*folder, error)) return false;
        const fs::path scan = fs::canonical(*folder, error);
        return !error && !reached_.insert(scan).second;   // its disk may be away just now
    }

private:
    std::set<json> met_;
    std::set<fs::path> reached_;
};

/// Strict: nothing of a record that isn't whole.
std::optional<ProjectInfo> projectInfoFromJson(const json& document, const fs::path& folder) try {
    ProjectInfo info;
    const auto created = std::chrono::duration<double>(document.at("creationDate").get<double>() + epoch);
    const json& version = document.at("_dataVersion");
    if (!document.at("creationDate").is_number() || !(std::abs(created.count()) < 9e9) || !jsonInteger(version)) return {};
    info.creationDate = Date(std::chrono::duration_cast<Date::duration>(created));
    info._dataVersion = *jsonInteger(version);
    info.uuid = document.at("uuid").get<std::string>();
    if (!isUuid(info.uuid) || !document.at("scanReferences").is_array()) return {};
    std::vector<ScanReference> listed;
    for (const json& stored : document.at("scanReferences")) {
        auto reference = scanReferenceFromJson(stored);
        if (!reference) return {};
        reference->project = folder;
        listed.push_back(std::move(*reference));
    }
    Repeats repeats(listed);
    for (const ScanReference& reference : listed) if (!repeats.has(reference)) info.scanReferences.push_back(reference);
    info.isFavorite = document.at("isFavorite").get<bool>();
    if (const json* title = jsonMember(document, "title"); title && !title->is_null()) info.title = title->get<std::string>();
    if (const json* pose = jsonMember(document, "cameraPose"); pose && !pose->is_null()) {
        info.cameraPose = matrixFromKeyed(*pose);
        if (!info.cameraPose) return {};
    }
    if (const json* scale = jsonMember(document, "cameraScale"); scale && scale->is_number() && scale->get<float>() > 0) info.cameraScale = scale->get<float>();
    return info;
} catch (const json::exception&) {
    return {};
}

/// Takes what others did to the tree on disk since `before` into the one that is about to be saved.
void takeOver(SceneItem& scene, const SceneItem& before, const SceneItem& onDisk) {
    const auto wasRemoved = [&](const SceneItemPtr& item) { return item->scanRef && before.item(*item->scanRef) && !onDisk.item(*item->scanRef); };
    const auto removeFrom = [&](SceneItem& parent, const auto& self) -> void {
        std::erase_if(parent.children, wasRemoved);
        for (const SceneItemPtr& child : parent.children) self(*child, self);
    };
    removeFrom(scene, removeFrom);
    for (const SceneItemPtr& item : onDisk.allDescendants()) {
        if (!item->scanRef) continue;
        const SceneItemPtr earlier = before.item(*item->scanRef), ours = scene.item(*item->scanRef);
        if (!earlier && !ours) scene.children.push_back(item);
        if (earlier && ours && ours->opacity == earlier->opacity) ours->opacity = item->opacity;
        if (earlier && ours && ours->sceneFromSession == earlier->sceneFromSession) ours->sceneFromSession = item->sceneFromSession;
    }
}

void setProject(SceneItem& scene, const fs::path& folder) {
    for (const SceneItemPtr& item : scene.allDescendants())
        if (item->scanRef) item->scanRef->project = folder;
}

void dropRepeated(SceneItem& parent, Repeats& repeats) {
    std::erase_if(parent.children, [&](const SceneItemPtr& item) { return item->scanRef && repeats.has(*item->scanRef); });
    for (const SceneItemPtr& child : parent.children) dropRepeated(*child, repeats);
}

Result<SceneItemPtr> readScene(const fs::path& file) {
    auto document = readJson(file);
    if (!document) return document.failure();
    auto scene = sceneItemFromJson(*document);
    if (!scene) return scene;
    setProject(**scene, file.parent_path());
    std::vector<ScanReference> listed;
    for (const SceneItemPtr& item : (*scene)->allDescendants()) if (item->scanRef) listed.push_back(*item->scanRef);
    Repeats repeats(listed);
    dropRepeated(**scene, repeats);
    return scene;
}

/// Whether a link leads into a scan or project beside it. What is captured there would be deleted and exported with that one.
bool leadsIntoNeighbour(const fs::path& link) {
    std::error_code error;
    if (!fs::is_symlink(link, error)) return false;
    fs::path way = fs::canonical(link.parent_path(), error);
    const fs::path between = fs::canonical(link, error).lexically_relative(way).parent_path();
    for (const fs::path& name : between) {
        if (name == "..") return false;
        way /= name;
        if (present(way / recordName) || Scan::init(way)) return true;
    }
    return false;
}

/// A damaged tree stays beside the new one.
void keepDamagedScene(const fs::path& folder) {
    for (int i = 1; i < 100; ++i)
        if (renameToFree(folder / sceneName, folder / ("scene_damaged" + (i > 1 ? "_" + std::to_string(i) : "") + ".json")) != EEXIST) return;
}
}

std::vector<std::string> distinctNames(const std::vector<std::shared_ptr<Scan>>& scans) {
    std::vector<std::string> names;
    std::vector<size_t> order;
    for (const auto& scan : scans) order.push_back(names.size()), names.push_back(scan->shownName());
    std::stable_sort(order.begin(), order.end(), [&](size_t a, size_t b) { return scans[a]->creationDate < scans[b]->creationDate; });
    std::set<std::string> taken(names.begin(), names.end()), met;
    for (const size_t i : order) {
        if (met.insert(names[i]).second) continue;
        const std::string name = names[i];
        for (int number = 2; !taken.insert(names[i] = name + " " + std::to_string(number)).second;) ++number;
    }
    return names;
}

// ---- opening and saving

Result<std::shared_ptr<Project>> Project::init(const fs::path& existing) {
    if (isThereOrReplaced(existing, recordName)) settleExchange(existing);
    std::error_code error;
    fs::path folder = fs::absolute(existing, error).lexically_normal();
    if (!folder.has_filename()) folder = folder.parent_path();
    if (leadsIntoNeighbour(folder)) return Failure{"\"" + folder.string() + "\" is a link into another scan or project"};
    if (present(folder / recordName))
        if (auto fenced = fence(folder); !fenced) return fenced.failure();
    auto document = readJson(folder / recordName);
    if (!document) return document.failure();
    auto info = projectInfoFromJson(*document, folder);
    if (!info) return Failure{"\"" + (folder / recordName).string() + "\" isn't the record of a project"};
    std::shared_ptr<Project> project(new Project(folder));
    project->projectInfo = std::move(*info);
    project->lastRecord_ = toJson(project->projectInfo).dump();
    return project;
}

Result<std::shared_ptr<Project>> Project::createNew(const std::string& title) try {
    const fs::path documents = documentsFolder();
    fs::create_directories(documents);
    ProjectInfo info;
    info.creationDate = std::chrono::system_clock::now();
    info.uuid = newUuid();
    if (!title.empty()) info.title = title;
    // It is listed once it is whole.
    const TemporaryFolder aside(documents);
    const fs::path made = aside.path() / "project";
    fs::create_directory(made);
    if (auto written = writeJson(made / recordName, toJson(info)); !written) return written.failure();
    if (const int error = renameToFree(made, documents / info.uuid)) throw fs::filesystem_error("rename", made, {error, std::generic_category()});
    return init(documents / info.uuid);
} catch (const fs::filesystem_error& error) {
    return Failure{"Can't make a project: " + error.code().message()};
}

std::vector<std::shared_ptr<Project>> Project::loadAllProjects(std::vector<std::string>* unreadable) {
    auto folders = sortedContents(documentsFolder(), FileDateKey::creationDate, false);
    if (!folders) return {};
    std::erase_if(*folders, [](const fs::path& folder) { return !present(folder / recordName); });
    std::vector<std::shared_ptr<Project>> projects(folders->size());
    std::vector<std::string> reasons(folders->size());
    parallelFor(projects.size(), [&](size_t i) {
        Result<std::shared_ptr<Project>> project = Failure{};
        try {
            project = init((*folders)[i]);
        } catch (const std::exception& error) {
            project = Failure{"\"" + (*folders)[i].string() + "\": " + error.what()};
        }
        if (project) projects[i] = std::move(*project);
        else reasons[i] = "A project can't be opened: " + project.reason();
    }, 8);
    std::erase(projects, nullptr);
    std::erase(reasons, std::string());
    if (unreadable) *unreadable = std::move(reasons);
    return projects;
}

std::vector<std::shared_ptr<Project>> Project::showing(const std::vector<fs::path>& scans) {
    auto projects = loadAllProjects();
    std::erase_if(projects, [&](const auto& project) { return std::all_of(scans.begin(), scans.end(), [&](const fs::path& scan) { return project->referencesTo(scan).empty(); }); });
    return projects;
}

Result<void> Project::save() { return saveWith({}); }

Result<void> Project::saveWith(const fs::path& made) try {
    if (projectInfo.cameraPose && !projectInfo.cameraPose->allFinite()) projectInfo.cameraPose.reset();
    const ScanLock lock(url);
    const TemporaryFolder own(url);
    const fs::path work = made.empty() ? own.path() : made;
    std::vector<std::string> names;
    if (!made.empty()) names.push_back(referenceName);

    auto onDisk = readJson(url / recordName);
    const json record = onDisk ? mergedRecord(json::parse(lastRecord_), toJson(projectInfo), std::move(*onDisk)) : toJson(projectInfo);
    auto merged = projectInfoFromJson(record, url);
    if (!merged) merged = projectInfo;
    merged->scene = projectInfo.scene;
    if (!onDisk || record != json::parse(lastRecord_)) {
        if (auto written = writeJson(work / recordName, record); !written) return written.failure();
        names.push_back(recordName);
    }

    std::string scene;
    bool isDamaged = false;
    if (merged->scene) {
        auto there = readScene(url / sceneName);
        isDamaged = !there && present(url / sceneName);
        if (there && !lastScene_.empty() && toJson(**there).dump() != lastScene_)
            takeOver(*merged->scene, **sceneItemFromJson(json::parse(lastScene_)), **there);
        for (const SceneItemPtr& item : merged->scene->allDescendants()) {
            // The alignment scan's changes with its folder, see `takeAlignmentPlace`.
            if (item->sceneFromSession || !item->scanRef || item->scanRef->namesSameFolder(initialAlignmentReference())) continue;
            if (const auto scan = item->scanRef->scan()) item->sceneFromSession = placementByRecord(*scan);
        }
        scene = toJson(*merged->scene).dump();
        if (!there || scene != toJson(**there).dump()) {
            if (auto written = writeJson(work / sceneName, toJson(*merged->scene)); !written) return written.failure();
            names.push_back(sceneName);
        }
    }
    if (isDamaged) keepDamagedScene(url);
    if (names.size() == 1 && made.empty()) fs::rename(work / names[0], url / names[0]);
    else if (!names.empty()) exchangeFiles(url, work, names, {});
    projectInfo = std::move(*merged);
    lastRecord_ = toJson(projectInfo).dump();
    if (projectInfo.scene) lastScene_ = scene;
    return {};
} catch (const fs::filesystem_error& error) {
    return Failure{"Can't save the project: " + error.code().message()};
} catch (const std::runtime_error& error) {
    return Failure{"Can't save the project: " + std::string(error.what())};
}

void Project::loadScene() {
    SceneItemPtr& scene = projectInfo.scene;
    if (auto read = readScene(url / sceneName)) {
        scene = std::move(*read);
        lastScene_ = toJson(*scene).dump();
    } else if (present(url / sceneName)) {
        logLine("The scene of \"" + url.string() + "\" can't be read: " + read.reason());
    }
    if (!scene) scene = SceneItem::makeGroup(projectInfo.title.value_or("My Project"));
    setProject(*scene, url);

    std::vector<ScanReference> wanted;
    if (auto reference = referenceScanReference()) wanted.push_back(*reference);
    for (const ScanReference& reference : mobileCaptureReferences()) wanted.push_back(reference);
    if (initialAlignmentScan()) wanted.push_back(initialAlignmentReference());
    for (const ScanReference& reference : wanted)
        if (!scene->item(reference)) scene->children.push_back(SceneItem::makeScan(reference));

    for (const SceneItemPtr& item : scene->allDescendants()) {
        if (!item->scanRef) continue;
        const auto scan = item->scanRef->scan();
        if (scan && scan->scanInfo) {
            item->readFiles(*scan->scanInfo);
            if (!item->sceneFromSession) item->placement = placementByRecord(*scan);
        }
        if (item->scanRef->scanType == Type::referenceScan) item->color = SceneItem::Color::green;
        if (item->scanRef->namesSameFolder(initialAlignmentReference())) item->color = SceneItem::Color::orange;
    }
}

// ---- the folder

Result<fs::path> Project::duplicate(const Job& job) const {
    return duplicateFolder(url, [&](const fs::path& now) {
        std::vector<std::string> files;
        for (const fs::directory_entry& entry : fs::directory_iterator(url)) {
            const std::string name = entry.path().filename();
            if (name[0] == '.') continue;
            if (entry.is_symlink()) fs::copy_symlink(entry.path(), now / name);
            else if (!entry.is_directory()) files.push_back(name);
            else if (journalState(entry.path()) == JournalState::None) {   // a recording remains where it is finished
                fs::create_directory(now / name);
                takeSnapshot(entry.path(), now / name);
            }
        }
        takeSnapshot(url, now, files);
    }, [&](const fs::path& copy, int number) -> Result<void> {
        for (const fs::directory_entry& entry : fs::directory_iterator(copy)) {
            if (entry.is_symlink() || !entry.is_directory()) continue;
            if (auto own = forgetUpload(entry.path()); !own) return own;
        }
        if (!projectInfo.title) return {};
        auto project = init(copy);
        if (!project) return project.failure();
        (*project)->projectInfo.title = *projectInfo.title + " " + std::to_string(number);
        return (*project)->save();
    }, job);
}

Result<void> Project::remove() const {
    std::error_code error;
    for (fs::directory_iterator entry(url, error), end; !error && entry != end; entry.increment(error))
        if (journalState(entry->path()) == JournalState::InUse) return Failure{"A scan of this project is still being recorded or saved"};
    return removeFolder(url);
}

// ---- scans

Result<void> Project::addScan(const Scan& scan, const std::optional<Eigen::Matrix4f>& sceneFromSession) {
    ScanReference reference{scan.url.filename(), Location::projectRelative, Type::mobileCapture, url};
    std::error_code error;
    if (!fs::equivalent(scan.url.parent_path(), url, error)) {
        reference.scanLocation = Location::documents;
        if (!fs::equivalent(scan.url.parent_path(), documentsFolder(), error))
            return Failure{"\"" + scan.url.string() + "\" lies neither in the project nor in the library"};
    }
    if (!projectInfo.scene) loadScene();
    const ProjectInfo before = projectInfo;
    const auto children = before.scene->children;
    auto& references = projectInfo.scanReferences;
    if (std::none_of(references.begin(), references.end(), [&](const ScanReference& other) { return other.namesSameFolder(reference); })) references.push_back(reference);
    if (!projectInfo.scene->item(reference)) {
        auto item = SceneItem::makeScan(reference);
        item->readFiles(scan.scanInfo.value_or(ScanInfo()));
        item->placement = sceneFromSession.value_or(placementByRecord(scan));
        item->sceneFromSession = item->placement;
        projectInfo.scene->children.push_back(item);
    }
    auto saved = save();
    logLine((saved ? " Added scan:  " : " Error adding scan:  ") + reference.scanDirName);
    if (!saved) {
        projectInfo = before;
        before.scene->children = children;
    }
    return saved;
}

Result<void> Project::placeScans(const std::vector<Place>& places) {
    loadScene();
    std::vector<Place> wanted = places;
    const auto isPlaced = [&](const ScanReference& scan) { return std::any_of(places.begin(), places.end(), [&](const Place& place) { return place.scan.namesSameFolder(scan); }); };
    for (const Place& alignment : places) {
        if (!alignment.scan.namesSameFolder(initialAlignmentReference())) continue;
        const SceneItemPtr before = projectInfo.scene->item(alignment.scan);
        for (const SceneItemPtr& item : projectInfo.scene->allDescendants()) {
            const auto scan = before && item->scanRef && !isPlaced(*item->scanRef) ? item->scanRef->scan() : nullptr;
            const auto tied = scan ? placementByWorldMap(*scan, before->placement) : std::nullopt;
            if (!tied || (*tied - item->placement).cwiseAbs().maxCoeff() > 1e-3f) continue;
            wanted.push_back({*item->scanRef, *placementByWorldMap(*scan, alignment.sceneFromSession)});
        }
    }
    for (const Place& place : wanted) {
        const SceneItemPtr item = projectInfo.scene->item(place.scan);
        if (!item) return Failure{"\"" + place.scan.scanDirName + "\" is no longer in the project"};
        item->placement = place.sceneFromSession;
        item->sceneFromSession = place.sceneFromSession;
    }
    if (auto saved = save(); !saved) return saved;
    for (const Place& place : wanted) tellRecord(*projectInfo.scene->item(place.scan));
    return {};
}

/// Others may read a scan's place from its record.
void Project::tellRecord(SceneItem& item) const {
    const auto scan = item.scanRef->scan();
    if (!scan || !scan->prepareRecord()) return;
    if (item.scanRef->scanLocation == Location::documents)
        for (const auto& other : showing({scan->url})) {   // one without places of its own must not follow
            other->loadScene();
            if (const auto kept = other->save(); !kept) return logLine(kept.reason());
        }
    item.readFiles(*scan->scanInfo);
    scan->scanInfo->userTransform = item.sceneFromFile(scan->shownFromCaptured());
    if (auto saved = scan->saveScanInfo(); !saved) logLine(saved.reason());
}

std::vector<ScanReference> Project::referencesTo(const fs::path& scan) const {
    std::vector<ScanReference> found;
    for (const ScanReference& reference : projectInfo.scanReferences) {
        std::error_code error;
        const auto folder = reference.folder();
        if (folder && (*folder == scan || fs::equivalent(*folder, scan, error))) found.push_back(reference);
    }
    return found;
}

Result<void> Project::removeScan(const Scan& scan) {
    const std::vector<ScanReference> gone = referencesTo(scan.url);
    if (gone.empty()) return Failure{"The project has no scan \"" + scan.url.filename().string() + "\""};
    // A reference without a scan does no harm; a scan that nothing names would be lost.
    if (auto removed = scan.remove(); !removed) return removed;
    return unlist(gone);
}

Result<void> Project::takeOut(const ScanReference& reference) {
    const auto scan = reference.scan();
    if (scan && reference.scanLocation == Location::projectRelative) {
        // In the library a hidden name could be a journal, and a link would lead elsewhere than here.
        if (std::error_code error; reference.scanDirName.starts_with('.') || fs::is_symlink(scan->url, error))
            return Failure{"Can't move the scan to the library: \"" + reference.scanDirName + "\" is hidden or a link"};
        if (auto idle = ScanRun::begin(*scan); !idle) return idle.failure();
        // The folder first: whenever a kill comes, the scan is here or there.
        int failed = EEXIST;
        for (int i = 1; i < 1000 && failed == EEXIST; ++i) failed = renameToFree(scan->url, documentsFolder() / (reference.scanDirName + (i > 1 ? "_" + std::to_string(i) : "")));
        if (failed) return Failure{"Can't move the scan to the library: " + std::string(std::strerror(failed))};
    }
    return unlist({reference});
}

Result<void> Project::unlist(const std::vector<ScanReference>& scans) {
    const auto isMeant = [&](const ScanReference& reference) { return std::any_of(scans.begin(), scans.end(), [&](const ScanReference& other) { return other.namesSameFolder(reference); }); };
    std::erase_if(projectInfo.scanReferences, isMeant);
    if (!projectInfo.scene && present(url / sceneName)) loadScene();
    const auto removeFrom = [&](SceneItem& parent, const auto& self) -> void {
        std::erase_if(parent.children, [&](const SceneItemPtr& item) { return item->scanRef && isMeant(*item->scanRef); });
        for (const SceneItemPtr& child : parent.children) self(*child, self);
    };
    if (projectInfo.scene) removeFrom(*projectInfo.scene, removeFrom);
    return save();
}

Result<void> Project::importReferenceScan(const fs::path& file, const Job& job) try {
    if (extensionOf(file) != ".ply") return Failure{"Failed to import scan. Invalid input format"};
    const auto problem = [](const std::string& reason) { return Failure{"There was a problem importing that scan:\n" + reason}; };

    const TemporaryFolder work(url);
    const fs::path made = work.path() / referenceName;
    auto cloud = readPly(file);
    if (!cloud) return problem(cloud.reason());
    cloud->dropNonFinite();
    if (cloud->points.empty()) return problem("\"" + file.filename().string() + "\" holds no points");
    if (!cloud->origin.isZero(0)) {   // places in a project are too coarse for world coordinates
        const auto whole = [&](int axis) { return std::to_string(std::llround(cloud->origin[axis])); };
        job.note("The reference lies far from its origin. In the project it is moved by -(" + whole(0) + ", " + whole(1) + ", " + whole(2) + ") meters");
        cloud->origin.setZero();
    }
    if (!job.report(0.7f)) return Failure::cancelled();
    fs::create_directory(made);
    if (auto written = writePly(made / "points.ply", *cloud); !written) return problem(written.reason());
    auto scan = Scan::create({}, made);
    if (!scan) return problem("its folder can't be made");
    scan->scanInfo->title = whitespaceToUnderscores(sanitizedFileName(file.filename().string()));
    if (auto saved = scan->saveScanInfo(); !saved) return problem(saved.reason());
    if (!job.report(0.95f)) return Failure::cancelled();

    const ScanReference reference{referenceName, Location::projectRelative, Type::referenceScan, url};
    const ProjectInfo before = projectInfo;
    const auto children = before.scene ? before.scene->children : std::vector<SceneItemPtr>();
    // One reference remains, with its item.
    std::erase_if(projectInfo.scanReferences, [&](const ScanReference& other) { return other.scanType == Type::referenceScan; });
    projectInfo.scanReferences.push_back(reference);
    if (!projectInfo.scene) loadScene();
    if (!projectInfo.scene->item(reference)) projectInfo.scene->children.push_back(SceneItem::makeScan(reference));
    // The new one lies as its file does.
    const SceneItemPtr item = projectInfo.scene->item(reference);
    const auto earlierPlace = item->sceneFromSession;
    item->sceneFromSession = Eigen::Matrix4f::Identity();
    if (auto saved = saveWith(work.path()); !saved) {
        item->sceneFromSession = earlierPlace;
        projectInfo = before;
        if (before.scene) before.scene->children = children;
        return problem(saved.reason());
    }
    item->placement = Eigen::Matrix4f::Identity();
    item->readFiles(*scan->scanInfo);
    logLine(" Successfully copied ply into new scan ");
    job.report(1);
    return {};
} catch (const fs::filesystem_error& error) {
    return Failure{"There was a problem importing that scan:\n" + error.code().message()};
}

std::vector<ScanReference> Project::mobileCaptureReferences() const {
    std::vector<ScanReference> found;
    for (const ScanReference& reference : projectInfo.scanReferences) if (reference.scanType == Type::mobileCapture) found.push_back(reference);
    return found;
}

std::vector<std::shared_ptr<Scan>> Project::mobileScans() const {
    std::vector<std::shared_ptr<Scan>> scans;
    for (const ScanReference& reference : mobileCaptureReferences()) if (auto scan = reference.scan()) scans.push_back(std::move(scan));
    std::stable_sort(scans.begin(), scans.end(), [](const auto& a, const auto& b) { return a->creationDate > b->creationDate; });
    return scans;
}

std::vector<std::shared_ptr<Scan>> Project::allScans() const {
    std::vector<std::shared_ptr<Scan>> scans;
    for (const ScanReference& reference : projectInfo.scanReferences) if (auto scan = reference.scan()) scans.push_back(std::move(scan));
    return scans;
}

std::optional<ScanReference> Project::referenceScanReference() const {
    for (const ScanReference& reference : projectInfo.scanReferences) if (reference.scanType == Type::referenceScan) return reference;
    return {};
}

std::shared_ptr<Scan> Project::referenceScan() const {
    const auto reference = referenceScanReference();
    return reference ? reference->scan() : nullptr;
}

ScanReference Project::initialAlignmentReference() const { return {"initial_align", Location::projectRelative, Type::mobileCapture, url}; }
std::shared_ptr<Scan> Project::initialAlignmentScan() const { return initialAlignmentReference().scan(); }

std::vector<std::shared_ptr<Scan>> Project::waitingAlignmentScans() const {
    std::vector<std::shared_ptr<Scan>> waiting;
    std::error_code error;
    for (fs::directory_iterator entry(url, error), end; !error && entry != end; entry.increment(error)) {
        // A link may lead to the alignment scan itself, which would then go as the earlier one.
        if (std::error_code ignored; entry->is_symlink(ignored)) continue;
        if (entry->path().filename().string().starts_with(".initial_align") && journalState(entry->path()) == JournalState::None)
            if (auto scan = Scan::init(entry->path())) waiting.push_back(std::move(scan));
    }
    std::sort(waiting.begin(), waiting.end(), [](const auto& a, const auto& b) { return a->creationDate < b->creationDate; });
    return waiting;
}

Result<std::shared_ptr<Scan>> Project::takeAlignmentPlace(Scan& waiting) {
    // Meanwhile each record tells where its own scan lies: whichever is there after a kill has the right place.
    loadScene();
    const fs::path place = url / initialAlignmentReference().scanDirName;
    const SceneItemPtr item = projectInfo.scene->item(initialAlignmentReference());
    if (const auto now = initialAlignmentScan(); now && now->scanInfo) {
        now->scanInfo->userTransform = item->sceneFromFile(now->shownFromCaptured());
        if (auto saved = now->saveScanInfo(); !saved) return saved.failure();
        if (const auto tied = waiting.scanInfo ? placementByWorldMap(waiting, item->placement) : std::nullopt) {
            item->placement = *tied;
            item->readFiles(*waiting.scanInfo);
            waiting.scanInfo->userTransform = item->sceneFromFile(waiting.shownFromCaptured());
        }
    }
    if (item && item->sceneFromSession) {
        item->sceneFromSession.reset();
        if (auto saved = save(); !saved) return saved.failure();
    }
    if (auto saved = waiting.saveScanInfo(); !saved) return saved.failure();
    auto rename = [&](unsigned how) { return renameat2(AT_FDCWD, waiting.url.c_str(), AT_FDCWD, place.c_str(), how) == 0; };
    if (!rename(RENAME_EXCHANGE) && !(errno == ENOENT && rename(0)))
        return Failure{"Can't replace \"" + place.string() + "\": " + std::strerror(errno)};
    std::error_code ignored;
    fs::remove_all(waiting.url, ignored);   // the earlier one, if there was one
    auto scan = Scan::init(place);
    if (!scan) return Failure{"\"" + place.string() + "\" isn't a scan"};
    loadScene();
    const SceneItemPtr placed = projectInfo.scene->item(initialAlignmentReference());
    placed->sceneFromSession = placed->placement;
    if (auto saved = save(); !saved) logLine(saved.reason());
    return scan;
}

std::optional<Eigen::Matrix4f> Project::placementByWorldMap(const Scan& captured, const Eigen::Matrix4f& sceneFromAlignment) const {
    const auto alignment = initialAlignmentScan();
    if (!alignment) return {};
    const auto earlier = ar::readWorldMap(alignment->url / "world_map.arkit"), now = ar::readWorldMap(captured.url / "world_map.arkit");
    if (!earlier || !now || earlier->place != now->place) return {};
    const Eigen::Matrix4f placement = sceneFromAlignment * earlier->placeFromWorld.inverse() * now->placeFromWorld;
    if (!placement.allFinite()) return {};
    return placement;
}

std::optional<fs::path> Project::thumbnailURL() const {
    for (const ScanReference& reference : projectInfo.scanReferences)
        if (auto scan = reference.scan())
            if (auto thumbnail = scan->thumbnailURL()) return thumbnail;
    return {};
}
