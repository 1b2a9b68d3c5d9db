/*
 * Shows one project with its scans, its map and the actions on them. `refresh` has `read` build a
 * complete `State` on a worker and then takes it over in one go, so rows, references and map come
 * from the same reading. Actions find their scan in that state by id, open the project anew from
 * its folder to change it, and refresh when they end. A watcher on the folder takes the screen
 * away once the project is deleted.
 */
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
    // The watcher reports changes inside the folder as well as its removal, so the slot has to
    // check for itself whether the folder is gone.
    watcher_.addPath(text(project_.string()));
    connect(&watcher_, &QFileSystemWatcher::directoryChanged, this, &ProjectDetailScreen::leaveIfDeleted);
}

void ProjectDetailScreen::leaveIfDeleted() {
    std::error_code error;
    // If the check itself fails, `error` is set and the screen stays, since that doesn't prove a
    // deletion. `deleted_` keeps the message from being told twice.
    if (deleted_ || fs::exists(project_, error) || error || !layer() || !layer()->screens().contains(this)) return;
    // The retry comes every 300 ms until no dialog, HUD or other layer is in front. It runs all
    // the checks above again, so the screen stays if the folder is back by then.
    Shell& shell = Shell::get();
    // Whoever asks a question or shows work may be one of the screens that go.
    if (shell.dialog() || shell.hud() || shell.front() != layer()) return QTimer::singleShot(300, this, &ProjectDetailScreen::leaveIfDeleted);
    deleted_ = true;
    layer()->remove(this);
    shell.alert("Alert", "The project \"" + title() + "\" was deleted.");
}

// A reference whose folder isn't known falls back to its stored name. `read` and `removeScan` both
// use this, so the row of a lost scan can still be matched to its reference.
static QString idOf(const ScanReference& scan) { return text(scan.folder().value_or(scan.scanDirName).string()); }

// Touches no members and returns all it finds, which lets it run on a worker while the screen goes
// on showing the old state.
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
    state.references = project.mobileCaptureReferences();
    state.map = MapView::prepareMap(project, false);
    // The names are matched to the scans by index, so the order of `state.scans` must not change
    // between here and the loop.
    const auto names = distinctNames(state.scans);
    for (size_t i = 0; i < names.size(); ++i) {
        const Scan& scan = *state.scans[i];
        state.rows << ProjectScanRow{text(scan.url.string()), text(names[i]), text(relativeDate(scan.creationDate)), thumbnailAddress(scan.thumbnailURL().value_or(fs::path()))};
    }
    // References without a scan get their rows after the others, so the user can still see them
    // and take them out.
    for (const ScanReference& scan : state.references)
        if (!scan.scan()) state.rows << ProjectScanRow{idOf(scan), text(scan.scanDirName), "No longer there", thumbnailAddress({})};
    return state;
}

void ProjectDetailScreen::refresh() {
    // A deleted project is left to `leaveIfDeleted` instead of being told as a failed reading.
    if (std::error_code error; !fs::exists(project_, error) && !error) return leaveIfDeleted();
    work("", [folder = project_] { return read(folder); }, [this, load = ++loads_](State state) {
        // An older reading that arrives late would bring back rows from before the latest change.
        // After a problem the previous state stays on screen.
        if (load != loads_) return;
        if (!state.problem.isEmpty()) return Shell::get().alert("Alert", state.problem);
        state_ = std::move(state);
        loaded_ = true;
        rows_.assign(state_.rows);
        MapView::fill(map_, state_.map);
    });
}

std::shared_ptr<Scan> ProjectDetailScreen::find(const QString& id) const {
    // Knows only scans that could be read. For the row of a lost one it returns null, which
    // `openScan` ignores and `removeScan` takes as a sign that only the reference is left.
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
    // Without the `::` the name would mean this method, which takes an id, and not the function
    // that shows a scan.
    if (const auto scan = find(id)) ::openScan(scan);
}

void ProjectDetailScreen::removeScan(const QString& id) {
    // Both ways of removing go through this: it finds the reference by id and runs `work` on a
    // freshly opened project behind a HUD. `work` is a plain function pointer, so the lambdas
    // passed for it can't capture and get what they need as arguments.
    const auto change = [=, this](const char* title, Result<void> (*work)(Project&, const ScanReference&)) {
        for (const ScanReference& scan : state_.references)
            if (idOf(scan) == id) runWithHud(title, [=, folder = project_](const Job&) -> Result<void> {
                const auto opened = Project::init(folder);
                return opened ? work(**opened, scan) : Result<void>(opened.failure());
            }, [guard = QPointer(this)](const Result<void>& removed) {
                if (!removed) Shell::get().alert("Alert", "Error removing scan\n" + text(removed.reason()));
                // The refresh follows a failure too, so the rows show what the project holds now;
                // the guard skips it if the screen is gone.
                if (guard) guard->refresh();
            }, /*cancellable*/ false);
    };
    const auto takeOut = [=] { change("Removing", [](Project& project, const ScanReference& scan) { return project.takeOut(scan); }); };
    const auto scan = find(id);
    if (!scan) return takeOut();   // only its row is left
    const auto remove = [=] {
        change("Deleting", [](Project& project, const ScanReference& reference) {
            // The scan is looked up again when the work starts, because it may have vanished while
            // the questions were open; then only the reference is taken out.
            const auto there = reference.scan();
            return there ? project.removeScan(*there) : project.takeOut(reference);
        });
    };
    // Deletion needs this second question, which first finds out on a worker what else would be
    // lost. Taking the scan out of the project goes ahead after the first one.
    const auto ask = [=, this] {
        work("delete", [folder = scan->url, project = project_] { return projectsThatMiss({folder}, project); }, [=](const QString& alsoLost) {
            Shell::get().alert("Delete Scan?", "All scan data will be removed.\n" + alsoLost + "You cannot undo this action.",
                               {{.text = "Cancel", .role = Action::Cancel}, {.text = "Delete", .run = remove, .role = Action::Destructive}});
        });
    };
    Shell::get().alert("Remove Scan?", "Removed from the project, the scan stays in the library.",
                       {{.text = "Remove from Project", .run = takeOut}, {.text = "Delete Scan…", .run = ask, .role = Action::Destructive}, {.text = "Cancel", .role = Action::Cancel}});
}

void openProjectFolder(const fs::path& folder) {
    std::error_code error;
    // Here a check that fails counts as a missing project, unlike in `leaveIfDeleted`, because no
    // screen is open yet that could be closed wrongly.
    if (!fs::exists(folder, error)) return Shell::get().alert("Alert", "This project doesn't exist any more");
    Shell::get().push(new ProjectDetailScreen(folder));
}
