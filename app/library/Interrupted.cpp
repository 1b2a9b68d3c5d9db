/*
 * Finishes recordings that were left unfinished, either one after another in the background or a
 * single one when the user opens it. Both ways go by `journalState`: the background run takes up
 * folders that are `Left`, while `openScan` shows a folder with `None` directly and waits while
 * one is `InUse`. The two can meet at the same folder, so each looks at the state again right
 * before its work. `scansChanged` follows each attempt, successful or not.
 */
#include "app/library/Interrupted.h"

#include "app/recording/Recording.h"
#include "app/shell/Background.h"
#include "app/storage/JournalState.h"
#include "app/viewer/MeshViewController.h"

#include <QDateTime>
#include <QThread>

namespace fs = std::filesystem;

namespace {
QString timeOf(const fs::path& folder) {
    const auto scan = Scan::init(folder);
    // A folder that can't be read as a scan gets the present time, so the messages still have one
    // to name.
    const auto created = scan ? scan->creationDate : std::chrono::system_clock::now();
    return QDateTime::fromSecsSinceEpoch(std::chrono::system_clock::to_time_t(created)).toString("HH:mm");
}

QString sentence(const std::string& notice) { return notice.empty() ? QString() : ". " + QString::fromStdString(notice); }

// Takes one folder from the back of the list, and the callback passes on the rest, so this chain
// finishes one recording at a time. With folders A and B, B is finished first, and A is started
// only when B's result is in.
void finishNext(std::vector<fs::path> folders, const Job& job) {
    if (folders.empty() || job.cancelled()) return;
    const fs::path folder = folders.back();
    folders.pop_back();
    if (journalState(folder) != JournalState::Left) return finishNext(std::move(folders), job);   // opened or deleted meanwhile
    inBackground(&Shell::get(), [folder, job] { return capture::finishRecording(folder, job); },
                 [=, time = timeOf(folder)](const Result<capture::SavedRecording>& finished) {
        if (finished && finished->scan) Shell::get().showBanner("The interrupted recording of " + time + " is saved" + sentence(finished->notice));
        // A failure is told but doesn't end the chain. After a cancel nothing is told, and the
        // next call returns at once.
        if (!finished && !job.cancelled()) Shell::get().showBanner("The interrupted recording of " + time + " isn't saved yet: " + QString::fromStdString(finished.reason()));
        Q_EMIT Shell::get().scansChanged();
        finishNext(folders, job);
    });
}
}

void finishInterruptedRecordings() {
    const Job job;
    QObject::connect(qApp, &QCoreApplication::aboutToQuit, &Shell::get(), [job] { job.cancel(); });
    inBackground(&Shell::get(), [] { return capture::interruptedRecordings(); }, [job](std::vector<fs::path> folders) { finishNext(std::move(folders), job); });
}

void openScan(const std::shared_ptr<Scan>& scan) {
    scan->loadScanInfo();   // another program may have changed it since it was listed
    if (journalState(scan->url) == JournalState::None) return Shell::get().push(new MeshViewController(scan));
    runWithHud("Saving the recording", [folder = scan->url](const Job& job) -> Result<std::shared_ptr<Scan>> {
        // It may be finished in the background already.
        while (journalState(folder) == JournalState::InUse && !job.cancelled()) QThread::msleep(50);
        // The wait also ends on a cancel, when the folder may still be in use, so this has to be
        // tested before the state is trusted.
        if (job.cancelled()) return Failure::cancelled();
        // The background run got there first, and the finished folder only has to be read.
        if (journalState(folder) == JournalState::None) return Scan::init(folder);
        auto finished = capture::finishRecording(folder, job);
        if (!finished) return finished.failure();
        return finished->scan;
    }, [](const Result<std::shared_ptr<Scan>>& finished) {
        Q_EMIT Shell::get().scansChanged();
        if (finished && *finished) return Shell::get().push(new MeshViewController(*finished));
        if (finished) Shell::get().showBanner("The recording was empty");
        else if (!finished.cancelled()) Shell::get().alert("Alert", QString::fromStdString(finished.reason()));
    });
}

void openScanFolder(const fs::path& folder) {
    if (const auto scan = Scan::init(folder)) openScan(scan);
    else Shell::get().alert("Alert", "This scan doesn't exist any more");
}
