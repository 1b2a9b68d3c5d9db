#include "app/recording/Recording.h"
#include "app/scene/Composition.h"
#include "app/storage/Scan.h"
#include "platform/preferences/Folders.h"
#include "tools/Command.h"
#include "tools/ProjectArgument.h"
#include "tools/ScanArgument.h"

#include <Eigen/Geometry>
#include <nlohmann/json.hpp>

#include <cstdio>

using nlohmann::json;

namespace {
constexpr auto reference = ScanReference::ScanType::referenceScan;

std::string titleOf(const Project& project) { return oneLine(project.projectInfo.title.value_or("Untitled Project")); }

std::string titleOf(const SceneItem& item) {
    const auto scan = item.scanRef->scan();
    return oneLine(scan && scan->scanInfo ? scan->scanInfo->title.value_or("") : "");
}

json describe(const Project& project, bool withScans) {
    json description{{"path", project.url.string()}, {"title", project.projectInfo.title ? json(*project.projectInfo.title) : json()},
                     {"created", dateText(project.projectInfo.creationDate, "%Y-%m-%dT%H:%M:%S%z")}, {"favorite", project.projectInfo.isFavorite},
                     {"hasReference", project.referenceScan() != nullptr}, {"scans", json::array()}};
    for (const ScanReference& scan : project.projectInfo.scanReferences)
        if (scan.scanType != reference) description["scans"].push_back(scan.scanDirName);
    if (!withScans) return description;
    description["items"] = json::array();
    for (const SceneItemPtr& item : project.projectInfo.scene->allDescendants()) {
        if (!item->scanRef) continue;
        const auto folder = item->scanRef->folder();
        json placement = json::array();
        const Eigen::Matrix4f place = item->sceneFromFile();
        for (int row = 0; row < 4; ++row) placement.push_back({place(row, 0), place(row, 1), place(row, 2), place(row, 3)});
        description["items"].push_back({{"name", titleOf(*item)}, {"path", folder ? folder->string() : ""}, {"reference", item->scanRef->scanType == reference},
                                        {"opacity", item->opacity}, {"placement", placement}});
    }
    return description;
}

std::string placeText(const Eigen::Matrix4f& placement) {
    if (placement.isIdentity(1e-4f)) return "unmoved";
    char text[100];
    std::snprintf(text, sizeof text, "moved by %.3f, %.3f, %.3f m, turned by %.1f degrees", double(placement(0, 3)), double(placement(1, 3)), double(placement(2, 3)),
                  std::atan2(double(placement(0, 2)), double(placement(0, 0))) * 180 / M_PI);
    return text;
}

void show(Project& project) {
    project.loadScene();
    if (wantsJson()) return printJson(describe(project, true));
    std::printf("%s\n%s\n", titleOf(project).c_str(), project.url.c_str());
    const auto items = project.projectInfo.scene->allDescendants();
    std::vector<std::filesystem::path> unfinished;
    for (const auto& folder : capture::interruptedRecordings()) if (folder.parent_path() == project.url) unfinished.push_back(folder);
    if (items.empty() && unfinished.empty()) std::puts("No scans");
    for (const auto& folder : unfinished)
        std::printf("  %-24s  unfinished; \"process %s\" finishes it\n", oneLine(folder.filename()).c_str(), oneLine(folder).c_str());
    for (const SceneItemPtr& item : items) {
        if (!item->scanRef) continue;
        const bool isGone = !item->scanRef->scan();
        std::printf("  %-24s  %-10s  %s  %s\n", oneLine(item->scanRef->scanDirName).c_str(),
                    item->scanRef->scanType == reference ? "reference" : item->scanRef->scanDirName == "initial_align" ? "alignment" : "scan",
                    isGone ? "(gone)" : titleOf(*item).c_str(), isGone ? "" : placeText(item->sceneFromFile()).c_str());
    }
}

void list(const Arguments& arguments) {
    if (!arguments.words.empty()) return show(*openProject(arguments.words[0]));
    std::vector<std::string> unreadable;
    const auto projects = Project::loadAllProjects(&unreadable);
    for (const std::string& sentence : unreadable) std::fprintf(stderr, "%s\n", oneLine(sentence).c_str());
    if (wantsJson()) {
        json all = json::array();
        for (const auto& project : projects) all.push_back(describe(*project, false));
        return printJson(all);
    }
    if (projects.empty()) std::printf("No projects in %s\n", documentsFolder().c_str());
    else std::printf("%-36s  %-16s  %5s  %-9s  %s\n", "PROJECT", "CREATED", "SCANS", "REFERENCE", "TITLE");
    for (const auto& project : projects)
        std::printf("%-36s  %-16s  %5zu  %-9s  %s%s\n", oneLine(project->url.filename()).c_str(), dateText(project->projectInfo.creationDate).c_str(),
                    project->mobileScans().size(), project->referenceScan() ? "yes" : "no", project->projectInfo.isFavorite ? "★ " : "", titleOf(*project).c_str());
}

void make(const Arguments& arguments) {
    const std::string title = collapsedWhitespace(sanitizedFileName(arguments.words[0]));
    if (title.empty()) throw UsageError("The title must not be empty");
    const auto project = orThrow(Project::createNew(title));
    if (wantsJson()) return printJson(describe(*project, false));
    std::puts(project->url.c_str());
}

void add(const Arguments& arguments) {
    const auto project = openProject(arguments.words[0]);
    const std::string file = arguments.text("reference");
    if (arguments.words.size() < 2 && file.empty()) throw UsageError("Name the scans to add, or a cloud by --reference FILE.ply");
    std::vector<std::shared_ptr<Scan>> scans;   // a wrong name adds none
    for (size_t i = 1; i < arguments.words.size(); ++i) scans.push_back(openScan(arguments.words[i]));
    for (const auto& scan : scans) orThrow(project->addScan(*scan));
    if (!file.empty()) orThrow(project->importReferenceScan(file, terminalJob("Importing")));
    show(*project);
}

/// Three numbers, separated by commas.
Eigen::Vector3f offset(const std::string& text) {
    float x = 0, y = 0, z = 0;
    int read = 0;
    if (std::sscanf(text.c_str(), "%f,%f,%f%n", &x, &y, &z, &read) != 3 || read != int(text.size()) || !(Eigen::Vector3f(x, y, z).cwiseAbs().maxCoeff() < 5000))
        throw UsageError("\"--move\" must be like 1.5,0,-2, in meters");
    return {x, y, z};
}

/// The middle of what shows the scan, in the scene.
Eigen::Vector3f middleOf(const SceneItem& item) {
    const auto scan = item.scanRef->scan();
    if (!scan) throw CommandError("The scan is gone");
    Eigen::AlignedBox3f box;
    SimpleObjMesh mesh;
    SimpleCloud cloud;
    const auto file = scan->meshURL();
    if (file && simple_obj_load(file->c_str(), mesh)) {
        for (size_t i = 0; i < mesh.numVertices(); ++i) box.extend(Eigen::Vector3f::Map(&mesh.positions[3 * i]));
    } else {
        orThrow(cloud.loadCloud(scan->url / "points.ply"));
        for (size_t i = 0; i < cloud.numPoints(); ++i) box.extend(cloud.point(i).cast<float>());
    }
    return Eigen::Affine3f(item.sceneFromFile(scan->shownFromCaptured())) * box.center();
}

void finishTask(Result<SceneTask> task) {
    const SceneTask work = orThrow(std::move(task));
    orThrow(perform(work, work.canBeCancelled ? terminalJob(work.title) : Job()));
}

void place(const Arguments& arguments) {
    Composition composition(openProject(arguments.words[0]));
    const SceneItemPtr item = findItem(*composition.project, arguments.words[1]);
    const double degrees = arguments.number("turn", 0, -360, 360);
    Eigen::Affine3f placement(item->placement);
    if (degrees != 0) {
        const Eigen::Vector3f middle = middleOf(*item);
        placement = Eigen::Translation3f(middle) * Eigen::AngleAxisf(float(degrees * M_PI / 180), Eigen::Vector3f::UnitY()) * Eigen::Translation3f(-middle) * placement;
    }
    if (arguments.has("move")) placement.pretranslate(offset(arguments.text("move")));
    item->placement = placement.matrix();
    finishTask(arguments.has("burn") ? composition.burn(item) : composition.task(Composition::Action::saveAll));
    show(*composition.project);
}

void takeOut(const Arguments& arguments) {
    const auto project = openProject(arguments.words[0]);
    project->loadScene();
    const ScanReference scan = *findItem(*project, arguments.words[1])->scanRef;
    orThrow(project->takeOut(scan));
    show(*project);
}

void align(const Arguments& arguments) {
    const bool initial = arguments.has("initial");
    const auto project = openProject(arguments.words[0]);
    if (initial) finishWaitingAlignments(project);
    Composition composition(project);
    if (initial == (arguments.words.size() == 2)) throw UsageError("Name one scan to align, or --initial for the alignment scan");
    const SceneItemPtr item = initial ? composition.alignmentItem() : findItem(*composition.project, arguments.words[1]);
    const SceneItemPtr target = arguments.has("to") ? findItem(*composition.project, arguments.text("to")) : composition.referenceItem();
    if (!item) throw CommandError("The project has no alignment scan");
    if (!target) throw CommandError("The project has no reference; name another scan by --to SCAN");
    if (item == target) throw UsageError("A scan can't be aligned to itself");
    finishTask(composition.align(item, target));
    finishTask(composition.task(Composition::Action::saveAll));
    show(*composition.project);
}
}

extern const Command projectsCommand{"projects", "[PROJECT]", "lists the projects, or the scans of one with their places", {}, list};
extern const Command newProjectCommand{"new-project", "TITLE", "makes a project, which shows several scans in one place", {}, make};
extern const Command addCommand{"add", "PROJECT [SCAN…]", "adds scans to a project, or a reference to align them to",
                                {{"reference", "FILE.ply", "a cloud of points; replaces an earlier one"}}, add};
extern const Command placeCommand{"place", "PROJECT SCAN", "moves a scan within its project",
                                  {{"move", "X,Y,Z", "by meters; y is up"},
                                   {"turn", "DEGREES", "to the left around the upright axis through its middle"},
                                   {"burn", "", "writes the new place into the scan's files"}}, place};
extern const Command removeCommand{"remove", "PROJECT SCAN", "takes a scan out of a project and keeps it in the library", {}, takeOut};
extern const Command alignCommand{"align", "PROJECT [SCAN]", "lays a scan on the project's reference by their surfaces and colors",
                                  {{"to", "SCAN", "on another scan instead"},
                                   {"initial", "", "the alignment scan, by which later captures find their places"}}, align};
