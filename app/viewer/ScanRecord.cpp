#include "app/viewer/ScanRecord.h"

#include "app/viewer/ScanNotesViewController.h"
#include "app/shell/Shell.h"

static bool takesChanges(Scan& scan) {
    const auto prepared = scan.prepareRecord();
    if (!prepared) Shell::get().alert("Alert", "Title and notes can't be kept. " + QString::fromStdString(prepared.reason()));
    return bool(prepared);
}

void renameScan(const std::shared_ptr<Scan>& scan, QObject* owner, std::function<void()> done) {
    if (!takesChanges(*scan)) return;
    Shell::get().ask("Enter Title", "", QString::fromStdString(scan->scanInfo->title.value_or("")), "OK", [scan, guard = QPointer<QObject>(owner), done = std::move(done)](const QString& given) {
        std::string title = collapsedWhitespace(sanitizedFileName(given.toStdString()));
        if (title.empty()) return;
        scan->scanInfo->title = title;
        if (auto saved = scan->saveScanInfo(); !saved) Shell::get().alert("Alert", QString::fromStdString(saved.reason()));
        if (guard) done();
    });
}

void openScanNotes(const std::shared_ptr<Scan>& scan) {
    if (takesChanges(*scan)) Shell::get().push(new ScanNotesViewController(scan));
}
