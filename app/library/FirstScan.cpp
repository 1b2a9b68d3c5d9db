/*
 * Puts a simulated scan into a library that has none. `make` builds it in a temporary folder: it
 * writes the sample, titles it, processes it with the preset chosen for its size and renames the
 * finished folder to its final place, so a half-made scan doesn't show up there. `makeFirstScan`
 * starts this in the background, shows the progress in the library screen and reloads the list
 * afterwards, also after a failure.
 */
#include "app/library/FirstScan.h"

#include "app/library/ScansViewController.h"
#include "app/recording/SampleScan.h"
#include "app/refine/ScanProcess.h"
#include "app/shell/Background.h"
#include "core/base/OutputFile.h"
#include "platform/preferences/Folders.h"

namespace fs = std::filesystem;

static Result<void> make(const Job& job) {
    try {
        fs::create_directories(documentsFolder());
        const TemporaryFolder work(documentsFolder());
        const fs::path folder = work.path() / "scan";
        // Writing gets the part of the progress from 0 to 0.4, processing the part from 0.4 to 1.
        if (auto written = SampleScan().write(folder, job.part(0, 0.4f)); !written) return written;
        const auto scan = Scan::init(folder);
        if (!scan || !scan->scanInfo) return Failure{"The sample scan can't be read"};
        scan->scanInfo->title = "Sample Room";
        const ScanSize size = ScanSize::of(*scan);
        if (auto made = ScanProcessing::preset(ScanProcessing::firstChoice(size), size)->run(*scan, job.part(0.4f, 1)); !made) return made.failure();
        const auto place = uniqueNewScanURL();
        if (!place) return Failure{"There is no place for the sample scan"};
        fs::rename(folder, *place);
        return {};
    } catch (const fs::filesystem_error& error) {
        return Failure{error.code().message()};
    }
}

void makeFirstScan() {
    auto* library = qobject_cast<ScansViewController*>(Shell::get().top());
    if (!library || !Scan::loadAllScans().empty()) return;
    auto show = [library](float fraction) {
        library->setPreparing(QString("A simulated room is being scanned for you.\n%1%").arg(int(fraction * 100)));
    };
    const Job job([library = QPointer(library), show](float fraction) {
        // Progress is reported from the worker, so the text is set through a queued call on the
        // application's thread; the library may be gone by the time it runs.
        QMetaObject::invokeMethod(qApp, [=] { if (library) show(fraction); }, Qt::QueuedConnection);
    });
    QObject::connect(qApp, &QCoreApplication::aboutToQuit, &Shell::get(), [job] { job.cancel(); });
    show(0);
    inBackground(library, [job] { return make(job); }, [library](const Result<void>& made) {
        if (!made) Shell::get().showBanner("No sample scan: " + QString::fromStdString(made.reason()));
        library->setPreparing("");
        library->reloadScans();
    });
}
