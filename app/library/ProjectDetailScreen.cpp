#include "app/library/ProjectDetailScreen.h"

#include "app/shell/CellText.h"
#include "app/library/Interrupted.h"
#include "app/library/ProjectActions.h"
#include "app/scene/SceneViewController.h"
#include "app/shell/Background.h"
#include "app/shell/Text.h"
#include "app/storage/DateText.h"
#include "app/storage/Project.h"

namespace fs = std::filesystem;

ProjectDetailScreen::ProjectDetailScreen(fs::path project) : project_(std::move(project)) {
    watcher_.addPath(text(project_.string()));
    connect(&watcher_, &QFileSystemWatcher::directoryChanged, this, &ProjectDetailScreen::leaveIfDeleted);
}

void ProjectDetailScreen::leaveIfDeleted() {
    std::error_code error;
    if (deleted_ || fs::exists(project_, error) || error || !layer() || !layer()->screens().contains(this)) return;
    Shell& shell = Shell::get();
    // Whoever asks a question or shows work may be one of the screens that go.
    if (shell.dialog() || shell.hud() || shell.front() != layer()) return QTimer::singleShot(300, this, &ProjectDetailScreen::leaveIfDeleted);
    deleted_ = true;
    layer()->remove(this);
    shell.alert("Alert", "The project \"" + title() + "\" was deleted.");
}

ProjectDetailScreen::State ProjectDetailScreen::read(const fs::path& folder) {
    State state;
    const auto opened = Project::init(folder);
    if (!opened) {
        state.problem = text(opened.reason());
        return state;
    }
    const Project& project = **opened;
    state.title = text(project.projectInfo.title.value_or(""));
    state.thumbnail = thumbnailAddress(project.thumbnailURL().value_or(fs::path()));
    state.hasReference = project.referenceScan() != nullptr;
    state.scans = project.mobileScans();
    state.map = MapView::prepareMap(project, false);
    for (const auto& scan : state.scans) {
        state.rows << ProjectScanRow{text(scan->url.string()), text(scan->shownName()), text(relativeDate(scan->creationDate)),
                                     thumbnailAddress(scan->thumbnailURL().value_or(fs::path()))};
    }
    return state;
}

void ProjectDetailScreen::refresh() {
    if (std::error_code error; !fs::exists(project_, error) && !error) return leaveIfDeleted();
    work("", [folder = project_] { return read(folder); }, [this, load = ++loads_](State state) {
        if (load != loads_) return;
        if (!state.problem.isEmpty()) return Shell::get().alert("Alert", state.problem);
        state_ = std::move(state);
        loaded_ = true;
        rows_.assign(state_.rows);
        MapView::fill(map_, state_.map);
    });
}

std::shared_ptr<Scan> ProjectDetailScreen::find(const QString& id) const {
    for (const auto& scan : state_.scans) if (text(scan->url.string()) == id) return scan;
    return nullptr;
}

void ProjectDetailScreen::open3DViewer() {
    const auto opened = Project::init(project_);
    if (!opened) return Shell::get().alert("Alert", text(opened.reason()));
    layer()->push(new SceneViewController(*opened));
}

void ProjectDetailScreen::addScan(QPointF anchor) {
    auto again = [this] { refresh(); };
    Shell::get().menu(anchor, {
        {.text = "Import Reference Scan", .run = [=, this] { showImportReferenceScan(project_, this, again); }, .icon = "graph"},
        {.text = "Import Mobile Scan", .run = [=, this] { importMobileScans(project_, this, again); }, .icon = "cube"},
        {.text = "Cancel", .role = Action::Cancel, .icon = "x"},
    }, "Select Action:");
}

void ProjectDetailScreen::showMap() { layer()->push(new MapView(project_)); }

void ProjectDetailScreen::editTitle() { editProjectTitle(project_, state_.title, this, [this] { refresh(); }); }

void ProjectDetailScreen::openScan(const QString& id) {
    if (const auto scan = find(id)) ::openScan(scan);
}

void ProjectDetailScreen::deleteScan(const QString& id) {
    const auto scan = find(id);
    if (!scan) return;
    auto remove = [=, this] {
        runWithHud("Deleting", [folder = project_, scan](const Job&) -> Result<void> {
            const auto opened = Project::init(folder);
            if (!opened) return opened.failure();
            return (*opened)->removeScan(*scan);
        }, [guard = QPointer(this)](const Result<void>& removed) {
            if (!removed) Shell::get().alert("Alert", "Error removing scan\n" + text(removed.reason()));
            if (guard) guard->refresh();
        }, /*cancellable*/ false);
    };
    Shell::get().alert("Delete Scan?", "All scan data will be removed.\nYou cannot undo this action.",
                       {{.text = "Cancel", .role = Action::Cancel}, {.text = "Delete", .run = remove, .role = Action::Destructive}});
}

void openProjectFolder(const fs::path& folder) {
    std::error_code error;
    if (!fs::exists(folder, error)) return Shell::get().alert("Alert", "This project doesn't exist any more");
    Shell::get().push(new ProjectDetailScreen(folder));
}
