/*
 * Carries out what the user can do to a project: import a reference scan, add scans of the library
 * and change the title. The menu, the picker and the question hold only the project's path, and
 * the project is opened when the work starts, so it includes what has changed on disk in the
 * meantime. Imports run behind a HUD, while a new title is saved directly.
 */
#include "app/library/ProjectActions.h"

#include "app/library/FileChooser.h"
#include "app/library/ScanPicker.h"
#include "app/shell/Background.h"
#include "app/shell/Text.h"
#include "app/storage/Project.h"
#include "core/base/FileName.h"
#include "platform/preferences/Folders.h"

namespace fs = std::filesystem;

namespace {
void tell(const std::string& problem) { Shell::get().alert("Alert", text(problem)); }

/// The newest first.
std::vector<fs::path> newestClouds(size_t most) {
    std::vector<fs::path> found;
    const auto files = sortedContents(documentsFolder(), FileDateKey::creationDate, /*ascending*/ false);
    // A documents folder that can't be listed counts as empty, which leaves the menu with "Choose
    // File…" and "Cancel".
    for (const fs::path& file : files ? *files : std::vector<fs::path>()) {
        std::error_code error;
        // The files come sorted, so the first `most` matches are the newest. The `error_code` form
        // makes a file that vanishes meanwhile fail the test instead of throwing.
        if (extensionOf(file) == ".ply" && fs::is_regular_file(file, error) && found.size() < most) found.push_back(file);
    }
    return found;
}
}

void showImportReferenceScan(const fs::path& project, QObject* owner, std::function<void()> done) {
    QList<Action> actions;
    for (const fs::path& file : newestClouds(6))
        actions << Action{.text = text(file.filename().string()), .run = [=] { importReferenceScan(file, project, owner, done); }, .icon = "graph"};
    actions << Action{.text = "Choose File…", .run = [=] {
        FileChooser::get().ask("Reference Scan", documentsFolder(), "Point clouds (*.ply *.PLY)", owner,
                               [=](const fs::path& file) { importReferenceScan(file, project, owner, done); });
    }, .icon = "folder-open"};
    actions << Action{.text = "Cancel", .role = Action::Cancel, .icon = "x"};
    Shell::get().menu({-1, -1}, actions, "Select File");
}

void importReferenceScan(const fs::path& file, const fs::path& project, QObject* owner, std::function<void()> done) {
    runWithHud("Importing", [=](const Job& job) -> Result<void> {
        auto opened = Project::init(project);
        if (!opened) return opened.failure();
        return (*opened)->importReferenceScan(file, job);
    }, [guard = QPointer<QObject>(owner), done = std::move(done)](const Result<void>& imported) {
        // A cancel isn't told as a problem, but `done` still runs after it.
        if (!imported && !imported.cancelled()) tell(imported.reason());
        if (guard) done();
    });
}

void importMobileScans(const fs::path& project, QObject* owner, std::function<void()> done) {
    // The guard is made before the picker opens, so it notices if `owner` goes while the user is
    // still choosing.
    Shell::get().present(new ScanPicker([=, guard = QPointer<QObject>(owner)](std::vector<std::shared_ptr<Scan>> scans) {
        runWithHud("Importing", [=](const Job&) -> Result<void> {
            auto opened = Project::init(project);
            if (!opened) return opened.failure();
            // The first failure ends the loop: if the second of three scans fails, the third isn't
            // tried, and nothing here takes the first out again. That is why `done` has to follow
            // a failure too.
            for (const auto& scan : scans)
                if (auto added = (*opened)->addScan(*scan); !added) return added;
            return {};
        }, [=](const Result<void>& added) {
            if (!added) tell("There was an error importing those scans\n" + added.reason());
            // This work can't be cancelled, so a failure needs no test for a cancel as in
            // `importReferenceScan`.
            if (guard) done();
        }, /*cancellable*/ false);
    }));
}

void editProjectTitle(const fs::path& project, const QString& now, QObject* owner, std::function<void()> done) {
    Shell::get().ask("Enter Project Title", "", now, "OK", [=, guard = QPointer<QObject>(owner)](const QString& given) {
        // The text is cleaned before the test, so input of which nothing remains counts as empty;
        // the title then stays as it was and `done` isn't called.
        const std::string title = collapsedWhitespace(sanitizedFileName(given.toStdString()));
        if (title.empty()) return;
        auto opened = Project::init(project);
        if (opened) (*opened)->projectInfo.title = title;
        // A project that can't be opened gives the same kind of result as one that can't be saved,
        // so both are told in one place.
        const Result<void> saved = opened ? (*opened)->save() : Result<void>(opened.failure());
        if (!saved) tell(saved.reason());
        if (guard) done();
    });
}
