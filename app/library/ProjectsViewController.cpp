#include "app/library/ProjectsViewController.h"

#include "app/shell/CellText.h"
#include "app/library/ProjectActions.h"
#include "app/library/ProjectDetailScreen.h"
#include "app/library/ScansViewController.h"
#include "app/maps/MapScreen.h"
#include "app/shell/Background.h"
#include "app/shell/Events.h"
#include "app/shell/Text.h"
#include "app/storage/AppSettings.h"
#include "app/storage/DateText.h"
#include "core/base/Parallel.h"

namespace fs = std::filesystem;

const LibraryScreen::Kind ProjectsViewController::kind{
    projects, "Projects", "project", "stack", "No Projects.\nTap '+' to create a new project.", load, entry,
    [](const void* project) { return static_cast<const Project*>(project)->remove(); },
    [](const std::vector<ItemPtr>& projects) {
        qsizetype count = 0;
        for (const ItemPtr& project : projects)
            for (const ScanReference& scan : static_cast<const Project*>(project.get())->mobileCaptureReferences())
                count += scan.scanLocation == ScanReference::ScanLocation::projectRelative && scan.scan();
        return !count ? QString() : count == 1 ? "A scan that was captured in it goes with it.\n" : QString::number(count) + " scans that were captured in it go with it.\n";
    },
};

LibraryScreen::Loaded ProjectsViewController::load() {
    std::vector<std::string> unreadable;
    auto all = Project::loadAllProjects(&unreadable);
    Loaded loaded{std::vector<Entry>(all.size()), ""};
    parallelFor(all.size(), [&](size_t i) { loaded.entries[i] = entry(all[i]); });
    for (const std::string& sentence : unreadable) loaded.problem += (loaded.problem.isEmpty() ? "" : "\n") + text(sentence);
    return loaded;
}

LibraryScreen::Entry ProjectsViewController::entry(ItemPtr item) {
    const auto project = std::static_pointer_cast<Project>(item);
    const ProjectInfo& info = project->projectInfo;
    LibraryCell cell;
    cell.id = text(project->url.string());
    cell.version = fileVersion(project->url);
    cell.date = cell.title = text(relativeDate(info.creationDate));
    if (info.title) {
        cell.title = cell.name = text(*info.title);
        if (!AppUI::isPhone()) cell.path = "path: " + text(project->url.filename().string());
    }
    cell.info = QString::number(project->allScans().size()) + " Scans";
    if (project->referenceScan()) cell.tags << "REFERENCE";
    if (!project->mobileCaptureReferences().empty()) cell.tags << "SCANS";
    for (const auto& scan : project->allScans())
        if (scan->location() && !cell.tags.contains("GPS")) cell.tags << "GPS";
    cell.favorite = info.isFavorite;
    cell.thumbnail = thumbnailAddress(project->thumbnailURL().value_or(fs::path()));
    return {std::move(item), cell};
}

void ProjectsViewController::open(const ItemPtr& item) {
    Shell::get().push(new ProjectDetailScreen(std::static_pointer_cast<Project>(item)->url));
}

LibraryScreen* ProjectsViewController::otherPage() const { return new ScansViewController; }

void ProjectsViewController::makeNew() {
    Shell::get().ask("Enter Project Title", "", "", "OK", [this](const QString& given) {
        const auto made = Project::createNew(collapsedWhitespace(sanitizedFileName(given.toStdString())));
        if (!made) return Shell::get().alert("Alert", "Error creating project\n" + text(made.reason()));
        reload();
    });
}

void ProjectsViewController::showProjectsMap() {
    work("map", [projects = items<Project>()] { return ProjectsMapViewController::located(projects); },
         [this](const std::vector<ProjectsMapViewController::Located>& projects) {
        if (projects.empty()) return tellNoPlaces();
        Shell::get().present(new ProjectsMapViewController(projects, openProjectFolder), Layer::FullScreen);
    });
}

void ProjectsViewController::toggleFavorite(const QString& id) {
    logEvent("favorite_project");
    const auto project = this->project(id);
    if (!project) return;
    project->projectInfo.isFavorite = !project->projectInfo.isFavorite;
    if (auto saved = project->save(); !saved) Shell::get().alert("Alert", text(saved.reason()));
    refresh(project);
}

void ProjectsViewController::rename(const QString& id) {
    if (const auto project = this->project(id))
        editProjectTitle(project->url, text(project->projectInfo.title.value_or("")), this, [this] { reload(); });
}

void ProjectsViewController::duplicate(const QString& id) {
    const auto project = this->project(id);
    if (!project) return;
    runWithHud("Duplicating", [project](const Job& job) { return project->duplicate(job); }, [this](const Result<fs::path>& copy) {
        if (!copy && !copy.cancelled()) Shell::get().alert("Alert", "Error duplicating project\n" + text(copy.reason()));
        reload();
    });
}

void ProjectsViewController::showActions(const QString& id, QPointF anchor) {
    const auto project = this->project(id);
    if (!project || selecting()) return;
    auto again = [this] { reload(); };
    Shell::get().menu(anchor, {
        {.text = "Open", .run = [=, this] { tap(id); }, .icon = "stack"},
        {.text = "Edit Title", .run = [=, this] { rename(id); }, .icon = "pencil-simple"},
        {.text = "Import Reference Scan", .run = [=, this] { showImportReferenceScan(project->url, this, again); }, .icon = "graph"},
        {.text = "Import Mobile Scan", .run = [=, this] { importMobileScans(project->url, this, again); }, .icon = "cube"},
        {.text = "Duplicate Project", .run = [=, this] { duplicate(id); }, .icon = "copy"},
        {.text = "Delete Project", .run = [=, this] { showDeleteOptions(id); }, .role = Action::Destructive, .icon = "trash"},
    }, "Select Action:");
}

void ProjectsViewController::showDeleteOptions(const QString& id) {
    beforeDeleting({id}, [=, this](const QString& alsoLost) {
        Shell::get().alert("Delete Project", ("Choose what data to delete\n" + alsoLost).trimmed(),
                           {{.text = "All Data", .run = [=, this] { deleteItems({id}); }, .role = Action::Destructive},
                            {.text = "Cancel", .role = Action::Cancel}});
    });
}
