/*
 * Finds projects and their scans by what the user typed, and carries out a composition's tasks one
 * after another in the terminal. A folder takes precedence over a title in both searches, and a
 * title shared by several is refused with a list of folders to choose from. TasksInTerminal
 * collects tasks through a callback and runs them when finish is called.
 */
#include "tools/ProjectArgument.h"

#include "app/storage/Scan.h"
#include "platform/preferences/Folders.h"
#include "tools/Command.h"

namespace fs = std::filesystem;

namespace {
bool isProjectFolder(const fs::path& folder) {
    // The error_code form doesn't throw, so a folder that can't be looked into counts as no
    // project.
    std::error_code error;
    return fs::exists(folder / "project.json", error);
}

std::vector<std::shared_ptr<Project>> projectsTitled(const std::string& title) {
    auto projects = Project::loadAllProjects();
    // A project without a title differs from any text, even an empty one, and is dropped.
    std::erase_if(projects, [&](const auto& project) { return project->projectInfo.title != title; });
    return projects;
}

/// Nothing when `name` isn't the folder of a project.
std::optional<fs::path> folderNamed(const std::string& name) {
    const fs::path inDocuments = documentsFolder() / name;
    // A plain name is looked up in the documents folder first, then as a path from the current
    // folder. The test for an empty name matters because joining it would give the documents
    // folder itself.
    if (!name.empty() && name.find('/') == std::string::npos && isProjectFolder(inDocuments)) return inDocuments;
    if (!name.empty() && isProjectFolder(name)) return name;
    return {};
}
}

TasksInTerminal::TasksInTerminal(Composition& composition) {
    // The callback holds this object's address, so the object must stay where it is and live as
    // long as the composition may start tasks.
    composition.start = [this](SceneTask task) { tasks_.push_back(std::move(task)); };
    composition.failed = [](const std::string& message) { throw CommandError(message); };
}

void TasksInTerminal::finish() {
    while (!tasks_.empty()) {   // one may start others
        // Moved out and erased before it runs: a task that starts others makes tasks_ grow, which
        // could invalidate a reference into it.
        const SceneTask task = std::move(tasks_.front());
        tasks_.erase(tasks_.begin());
        orThrow(perform(task, terminalJob(task.title)));
    }
}

void finishWaitingAlignments(const std::shared_ptr<Project>& project) {
    if (project->waitingAlignmentScans().empty()) return;
    Composition composition(project);
    // Has to exist before the alignments are started below, because its constructor sets the
    // callback that catches their tasks.
    TasksInTerminal tasks(composition);
    composition.finishWaitingAlignments();
    tasks.finish();
}

bool namesProject(const std::string& titleOrFolder) { return folderNamed(titleOrFolder) || !projectsTitled(titleOrFolder).empty(); }

std::shared_ptr<Project> openProject(const std::string& titleOrFolder) {
    if (const auto folder = folderNamed(titleOrFolder)) return orThrow(Project::init(*folder));
    const auto projects = projectsTitled(titleOrFolder);
    if (projects.empty()) throw CommandError("There is no project \"" + titleOrFolder + "\" in " + documentsFolder().string());
    if (projects.size() == 1) return projects[0];
    std::string folders;
    for (const auto& project : projects) folders += "\n  " + project->url.string();
    throw CommandError("Several projects are called \"" + titleOrFolder + "\"; name the folder of one:" + folders);
}

SceneItemPtr findItem(const Project& project, const std::string& scan) {
    std::vector<SceneItemPtr> found;
    // A path with a trailing slash has no filename, so the parent's is used: "docs/chair/" gives
    // "chair".
    const std::string folder = fs::path(scan).has_filename() ? fs::path(scan).filename() : fs::path(scan).parent_path().filename();
    for (const SceneItemPtr& item : project.projectInfo.scene->allDescendants()) {
        if (!item->scanRef) continue;
        // A matching folder ends the search at once, even if titles have matched before. Items
        // without a scan were passed over above.
        if (item->scanRef->scanDirName == folder) return item;
        if (item->displayName() == scan) found.push_back(item);
    }
    const std::string title = project.projectInfo.title.value_or(project.url.filename());
    if (found.empty()) throw CommandError("The project \"" + title + "\" has no scan \"" + scan + "\"");
    if (found.size() == 1) return found[0];
    std::string folders;
    for (const SceneItemPtr& item : found) folders += "\n  " + item->scanRef->scanDirName;
    throw CommandError("Several scans of the project are called \"" + scan + "\"; name the folder of one:" + folders);
}
